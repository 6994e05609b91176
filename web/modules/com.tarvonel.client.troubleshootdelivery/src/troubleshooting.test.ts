/*
 * Runs the delivery engine against a started org and a technician's device, which the tests share
 * from the first to the last. Requests go through the engine, and answers come from the org or
 * from what the device has kept. The tests depend on their order: the first one downloads a
 * document, the second renames it, and the third finds it under its new name before emptying the
 * table. Only the connection, the refusal and the mishaps are reset in between, not the device's
 * rows.
 */
import { afterAll, afterEach, beforeAll, expect, it } from "vitest";
import { type Manifest, Module } from "#lib/core";
import { KLOR } from "#lib/utils";
import { Technician } from "#modules/com.tarvonel.client.dpxdelivery/src/testing/technician";
import { request } from "#modules/com.tarvonel.client.mvc/src/api";
import { FeedInfoParser } from "#modules/com.tarvonel.client.offline.sal.model/src/sfchatterfeedutils";
import type {
  Failure,
  FeedReply,
  ProductDocument,
} from "#modules/com.tarvonel.client.offline.sal.model/src/troubleshootdeliveryoperations";
import { type Org, startOrg } from "#org/org";
import manifest from "../manifest/module.json" with { type: "json" };
import { DeliveryEngineImpl, type NewPost } from "./engine.ts";
import "./module.ts";

const [MACHINE, PUMP] = ["01t000000000001AAA", "01t000000000002AAA"];

let org: Org;
let technician: Technician;
let engine: DeliveryEngineImpl;

beforeAll(async () => {
  org = await startOrg();
  technician = await Technician.start(org);
  new Module(KLOR.getClient(), manifest as Manifest).resolveDefinitions();
  engine = new DeliveryEngineImpl();
  await engine.initAsync({ handler: () => {} });
});
// Runs after a failed test too, so that a lost connection or a leftover mishap can't spoil the
// next one. Rows on the device stay as they are.
afterEach(() => {
  technician.device.isConnected = true;
  technician.device.refused = undefined;
  org.switches.mishaps = [];
});
afterAll(async () => {
  await technician.stop();
  await org.stop();
});

/** The names of the documents, with a star for those on the device. */
function list(parentId = MACHINE, productName = "Filling Machine FM-20"): Promise<unknown> {
  // A failure becomes an empty list here, so an expected `[]` alone doesn't tell whether nothing
  // was found or the request failed.
  return new Promise((tell) => {
    // `online` is a text, not a boolean: "false" marks a document that has been downloaded.
    const callback = (documents: ProductDocument[] | Failure) =>
      tell(Array.isArray(documents) ? documents.map(({ Name, online }) => Name + (online === "false" ? "*" : "")) : []);
    void engine.getTroubleshootDocuments({ productName, parentId, searchText: "Manual", callback });
  });
}

function download(Id: string): Promise<unknown> {
  return new Promise((success, fault) => {
    void engine.downloadDocumentOnDemand({ Id, Name: "", docType: "Document", success, fault });
  });
}

/**
 * Resolves with failures as well, since `callback` is the one listener given. Tests have to look
 * at `isSuccess`.
 */
function read(recordId = MACHINE): Promise<FeedReply> {
  return new Promise((callback) => void engine.getFeedInfo({ recordId, callback }));
}

const textsOf = (feed: FeedReply) => ("data" in feed ? feed.data.feedItems.map(({ message }) => message.text) : []);

it("lists a product's documents, and without an answer those that are known", async () => {
  const all = ["Pressure alarms", "Starting up", "Setup", "Filling Machine FM-20 Manual.pdf"];
  expect(await list()).toEqual(all);
  expect(await request(engine, "TROUBLESHOOTDELIVERY.GET_ALL_DOCUMENTS", { parentId: MACHINE })).toHaveLength(4);
  // The id comes from the device's own table, which the listing above has filled.
  const [alarms] = technician.device.read<{ Id: string }>(
    "SELECT Id FROM Product_Troubleshoot_Documents WHERE Name = 'Pressure alarms'",
  );
  // A download that fails must not mark the document as being on the device: the next list has no
  // star.
  org.switches.mishaps = [{ kind: "foreign network" }];
  await expect(download(alarms!.Id)).rejects.toMatchObject({ isSuccess: false });
  org.switches.mishaps = [];
  expect(await list()).toEqual(all);
  await download(alarms!.Id);
  const marked = ["Pressure alarms*", ...all.slice(1)];
  expect(await list()).toEqual(marked);

  // With a connection but no answer, the four known documents are still listed. Without a
  // connection, the list shrinks to the one that can be opened, the downloaded one.
  org.switches.mishaps.push({ kind: "busy" });
  expect(await list()).toEqual(marked);
  technician.device.isConnected = false;
  expect(await list()).toEqual(["Pressure alarms*"]);
  await expect(download(alarms!.Id)).rejects.toMatchObject({ isConnectivityError: true });
});

it("has a document that helps with two products in both lists, under the name of its file", async () => {
  // Touches just the document that the first test has downloaded. The name on the device then wins
  // even while the server can be asked.
  technician.device.run("UPDATE Product_Troubleshoot_Documents SET Name = 'Old name' WHERE online = 'false'");
  expect(await list(PUMP, "alarms")).toEqual(["Old name*"]);
  technician.device.isConnected = false;
  expect(await list(PUMP, "alarms")).toEqual(["Old name*"]);
  expect(await list()).toEqual(["Old name*"]);
  // Has no WHERE, so each row gets these keywords; being offline still limits the list to the
  // downloaded one. The search has to match "Ö" with "ö" and take `%` and `?` as plain characters.
  technician.device.run("UPDATE Product_Troubleshoot_Documents SET Keywords = 'ölpumpe 100%?, Setup'");
  expect(await list(MACHINE, "Ölpumpe 100%?")).toEqual(["Old name*"]);
});

it("finds nothing for a name that would change the question", async () => {
  // If the quote ended the SQL string, the rest would match any name and bring in documents that
  // don't belong to the pump.
  expect(await list(PUMP, "x' OR Name LIKE '%")).toEqual(["Old name*"]);
  // With the device's table empty, whatever is listed now would have to come from the server, so
  // its query is tested too.
  technician.device.run("DELETE FROM Product_Troubleshoot_Documents");
  expect(await list(PUMP, "x' OR Name LIKE '%")).toEqual([]);
  // In a LIKE pattern `_` matches any one character, so an unescaped "FM_20" would find "FM-20".
  expect(await list(PUMP, "Filling Machine FM_20")).toEqual([]);
});

it("keeps what colleagues have written for when nobody answers", async () => {
  // Holds both kinds of quotes, a line break and one backslash, each of which needs escaping
  // somewhere on the way to the server and back.
  const text = `It's "tight"\nnow \\ here`;
  const post = (more: Partial<NewPost>) => engine.saveFeedInfo({ recordId: MACHINE, type: "feedItem", text, ...more });
  const feed = await new Promise<FeedReply>((callback) => void post({ callback }));
  expect(textsOf(feed)[0]).toBe(text);

  technician.device.isConnected = false;
  // Saving has also stored the feed that it passed to the callback. Nobody has read the pump's
  // feed before, so that one fails without data.
  expect(await read()).toEqual(feed);
  expect(await read(PUMP)).toEqual({ isSuccess: false });

  technician.device.isConnected = true;
  org.switches.mishaps.push({ kind: "feeds off" });
  // The failure still carries the conversation kept on the device. `toMatchObject` compares the
  // length of arrays, so the four empty objects demand exactly four items.
  expect(await read()).toMatchObject({
    isSuccess: false,
    error: { isSuccess: false },
    data: { feedItems: [{}, {}, {}, {}] },
  });
  const refused = await new Promise<Failure>((fault) => void post({ fault }));
  expect(JSON.stringify(refused)).toContain("FUNCTIONALITY_NOT_ENABLED");
});

it("doesn't take a post for delivered of which the server says nothing", async () => {
  org.switches.mishaps = [{ kind: "nothing to say", on: "feedElementType" }];
  const failures: Failure[] = [];
  await engine.saveFeedInfo({ recordId: MACHINE, type: "feedItem", text: "Hello", fault: (why) => failures.push(why) });
  // Exactly one: the fault must be reported, and not twice.
  expect(failures).toHaveLength(1);
});

it("shows a conversation of which the server has left out a lot", () => {
  // Item 1 has no `capabilities` at all, so adding a comment has to create the whole path down to
  // the list; item 2 already has one.
  const raw = { feedItems: [{ id: "1" }, { id: "2", capabilities: { comments: { page: { items: [{ id: "3" }] } } } }] };
  FeedInfoParser.addComment(raw, { id: "4", feedElement: { id: "1" } });
  const feed = FeedInfoParser.parse(raw);
  expect(feed?.feedItems.map(({ id, comments }) => [id, comments.map((comment) => comment.id)])).toEqual([
    ["1", ["4"]],
    ["2", ["3"]],
  ]);
  // Parts that are absent become empty objects, so that whoever draws the comment can read their
  // fields without checking first.
  expect(feed?.feedItems[1]?.comments[0]).toEqual({ id: "3", message: {}, user: {}, timestamps: {} });
  // Parsing must not use up or alter the raw feed, as it may be parsed again.
  expect(FeedInfoParser.parse(raw)).toEqual(feed);
  expect(FeedInfoParser.parse({})).toBeUndefined();
});
