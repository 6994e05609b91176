/*
 * Checks what the caches and drafts keep, drop and give back, also when the table is missing or a
 * read fails. Each test starts its own device and gets a pretended sync manager, whose events
 * stand for finished syncs. The named memory caches belong to their module and not to the device,
 * so a name registered in one test is still taken in the next.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { Event, EventDispatcher } from "#lib/api";
import { KLOR } from "#lib/utils";
import { Module } from "../impl/activator.ts";
import { TestDevice } from "../testing/device.ts";
import { Cache, FieldSet, MetaData } from "../utils.ts";
import { Draft } from "./draft.ts";

let device: TestDevice;

/** Only pretends to run syncs. */
const syncManager = Object.assign(new EventDispatcher(), { type: "", getSyncType: () => syncManager.type });

beforeEach(async () => {
  device = await TestDevice.start();
  vi.spyOn(KLOR.getClient(), "getServiceInstance").mockReturnValue(syncManager);
});

afterEach(() => device.stop());

it("keeps in memory what was used last, and lets nobody change it", () => {
  Cache.registerJSCache("small", 2);
  // Must change nothing: with a limit of 9, "second" would still be there at the end.
  Cache.registerJSCache("small", 9);
  const first = { list: [1] };
  Cache.writeToJSCache("small", "first", first);
  Cache.writeToJSCache("small", "second", 2);
  // Changes the list after it was written. The cache holds it as text, so it stays [1].
  first.list.push(2);
  // Changes only the reader's copy. Reading also makes "first" the entry used last, so "third"
  // pushes out "second".
  Cache.readFromJSCache<typeof first>("small", "first")!.list.push(3);
  Cache.writeToJSCache("small", "third", 3);
  expect(["first", "second", "third"].map((key) => Cache.readFromJSCache("small", key))).toEqual([
    { list: [1] },
    undefined,
    3,
  ]);
});

it.each<[unknown, unknown]>([
  [{ text: "it's {{fine}}" }, { text: "it's {{fine}}" }],
  ["plain 'text'", "plain 'text'"],
  [0, ""],
  [undefined, ""],
])("brings %j back from the database as %j", async (value, expected) => {
  await Cache.writeObjectToDBCache("key", value);
  Cache.writeToSynchronousDBCache("settings", "key", value);
  await Cache.initializeSynchronousDbCache();
  expect(await Cache.readObjectFromDBCache("key")).toEqual(expected);
  // For 0 and undefined, only the table cache is checked.
  if (value) expect(Cache.readFromSynchronousDBCache("settings", "key")).toEqual(expected);
});

it("keeps what is written while a sync has the table read anew", async () => {
  Cache.writeToSynchronousDBCache("settings", "key", "old");
  const reading = Cache.initializeSynchronousDbCache();
  // Written after the reading has begun and before it ends, so the "old" value that may be read
  // must not replace it.
  Cache.writeToSynchronousDBCache("settings", "key", "new");
  await reading;
  expect(Cache.readFromSynchronousDBCache("settings", "key")).toBe("new");
});

it("answers reads and writes also when there is no table", async () => {
  device.run("DROP TABLE ClientCache");
  await Cache.writeToDBCache("key", "value");
  expect(await Cache.readFromDBCache("key")).toBeNull();
});

it("forgets the old configuration when a new one has come, and nothing else", async () => {
  new Module().afterInitialize();
  const ORDER = "ZAVAZ__Service_Order__c";
  // Loads the field set before the describe changes. Otherwise the first check would read the new
  // describe and find the field too early.
  await FieldSet.getFieldSet(ORDER);
  // One key has the prefix that marks it for deletion and one doesn't, so only the second may be
  // left at the end.
  for (const key of ["PURGE_ON_CONFIG_SYNC.Layout", "LAST_SYNC_TIME"]) await Cache.writeToDBCache(key, "1");
  const describe = await MetaData.describeObject({ objectName: ORDER });
  describe.fields.push({ ...describe.fields[0]!, name: "New__c" });
  // Goes straight into the table, past the caches, so the new field shows only once they have been
  // emptied.
  device.run(
    `UPDATE SFObjectDescribe SET object_describe = '${JSON.stringify(describe)}' WHERE object_name = '${ORDER}'`,
  );

  const knows = async () => Boolean((await FieldSet.getFieldSet(ORDER)).getField("New__c"));
  const finish = (type: string) => {
    syncManager.type = type;
    syncManager.triggerEvent(new Event("SYNC_COMPLETED", syncManager));
  };
  // A sync of another type must leave the old field set in use.
  finish("ONECALLSYNC");
  expect(await knows()).toBe(false);
  finish("CONFIG");
  expect(await knows()).toBe(true);
  expect(device.read("SELECT key FROM ClientCache")).toEqual([{ key: "LAST_SYNC_TIME" }]);
});

it("gives a draft back although one read fails", async () => {
  await Cache.writeObjectToDBCache("DRAFT.NOTE", { text: "Typed before the power went" });
  // Makes the very next request fail, so the draft comes back only if reading is tried again.
  device.requestsBeforeFailure = 0;
  expect(await new Draft(() => "NOTE").read()).toEqual({ text: "Typed before the power went" });
});

it("writes a draft down also while somebody dictates without a pause", async () => {
  const draft = new Draft<{ text: string }>(() => "NOTE");
  let text = "";
  // Writes every 100 ms, so a draft that waited for a longer pause would never be stored.
  const speaking = setInterval(() => {
    text += "word ";
    draft.write(() => ({ text }));
  }, 100);
  await expect.poll(() => draft.read(), { timeout: 10_000 }).toMatchObject({ text: expect.stringContaining("word") });
  clearInterval(speaking);
  draft.forget();
});
