/*
 * Runs the hooks of transaction pages against a test device whose tables are filled by hand. Each
 * test starts with one order that points to a company, and adds the rows it needs. Launches,
 * recent records and messages are caught at the console, so the tests see what a technician would
 * get without opening anything.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { Deferred, KLOR } from "#lib/utils";
import { TestDevice } from "../testing/device.ts";
import { getConsole, type LaunchOptions, type Message } from "../utils/colleagues.ts";
import { PlatformSpecifics, type TransactionEngine } from "./platform-specifics.ts";

const ORDER = "ZAVAZ__Service_Order__c";
const RECORD = "a0W000000000001AAA";

let device: TestDevice;
let hooks: PlatformSpecifics;

beforeEach(async () => {
  device = await TestDevice.start();
  hooks = new PlatformSpecifics();
  // Gives back the default text, so that messages can be checked by their English words.
  const translations = { getDictionary: () => ({ T: (_tag: string, text = "") => text }) };
  // Any other service is undefined, the calendar's too, which makes the hooks open records
  // themselves.
  vi.spyOn(KLOR.getClient(), "getServiceInstance").mockImplementation((id: string) =>
    id === "com.tarvonel.client.translation" ? translations : undefined,
  );
  device.fill(ORDER, [{ Id: RECORD, ZAVAZ__Company__c: "001000000000001AAA", ZAVAZ__City__c: "Rome" }]);
});

afterEach(() => device.stop());

describe("opening a record", () => {
  it("launches its view, or the one that an office chooses, and files it among the recent ones", async () => {
    // The two rows make up a view: the process has the type, and its component names the object,
    // joined by "P1". What is launched is the unique id, "VIEW_ORDER".
    device.fill("SFProcess", [{ process_id: "P1", process_unique_id: "VIEW_ORDER", process_type: "VIEW RECORD" }]);
    device.fill("SFProcessComponent", [{ process_id: "P1", component_type: "TARGET", object_name: ORDER }]);
    const launched: [string, LaunchOptions][] = [];
    const recents: unknown[] = [];
    Object.assign(getConsole()!, { launchConsoleApp: (...launch: [string, LaunchOptions]) => launched.push(launch) });
    getConsole()!.bind("RECENTS.ADD_RECENTS", ({ data }) => void recents.push(data));
    await hooks.showRecord({ key: RECORD });
    expect(launched).toMatchObject([["dpxdelivery", { KLOR_processId: "VIEW_ORDER", KLOR_recordId: RECORD }]]);
    expect(recents).toMatchObject([
      { request: { recordId: RECORD, objectName: ORDER, nameField: "Name", type: "VIEW" } },
    ]);
    // Stands for an office's own choice. The rows for "VIEW_ORDER" are still there, so the second
    // launch shows that this answer goes first.
    vi.spyOn(hooks, "__getProcessId").mockReturnValue(new Deferred<string | null>().resolve("OWN_VIEW").promise());
    await hooks.showRecord({ key: RECORD });
    expect(launched[1]).toMatchObject(["dpxdelivery", { KLOR_processId: "OWN_VIEW" }]);
  });

  it("works without a calendar too, and lets whoever saved go on", async () => {
    const show = vi.spyOn(hooks, "showRecord").mockReturnValue(Deferred.of(Promise.resolve()).promise());
    // As the engine isn't to be closed, the callback runs before anything of the engine is used;
    // an empty object is enough.
    const isDone = await new Promise((resolve) =>
      hooks.navigateToTargetRecord(RECORD, resolve, {} as TransactionEngine, false),
    );
    expect([isDone, show.mock.calls]).toEqual([true, [[{ key: RECORD }]]]);
  });

  it("says so when there is no view, and fails when that was read or closed by the back key", async () => {
    const shown: string[] = [];
    // Closes each message that has answers for the back key at once, with an empty answer, as that
    // key would.
    const showMessage = ({ text, handler, backAnswers }: Message) => {
      shown.push(text);
      if (backAnswers) handler!("");
    };
    Object.assign(getConsole()!, { getApplicationMessageUIHandler: () => ({ showMessage }) });
    // No process has been filled in for this test, so the search for a view comes back empty.
    await expect(hooks.createNavigation({ recordId: RECORD })).rejects.toThrow("View not configured");
    expect(shown).toEqual([expect.stringContaining("contact your system administrator")]);
  });
});

it("shows a reference by the column that its lookup names, and what isn't here as it was", async () => {
  // The order's company field holds this id, and the name in this row is the text expected for the
  // order.
  device.fill("SFRecordName", [{ Id: "001000000000001AAA", Name: "Acme" }]);
  // Without this prefix the keys of `detail` would not be found, and the reference would come back
  // unchanged.
  KLOR.OrgNamespace = "ACME"; // the prefix of this org's fields in layouts
  const detail = {
    ACME__Named_Search__r: { ACME__Default_Lookup_Column__c: "ZAVAZ__Company__c" },
    ACME__Related_Object_Name__c: ORDER,
  };
  // Makes a new reference for each call, because the method writes the text and the flag into the
  // one it gets.
  const show = (key: string, fieldDetail: object) =>
    hooks
      .getRefDisplayValue(
        null,
        { fieldapiname: "Order", fieldvalue: { key, value: "old" } },
        { fieldDetail: { ...fieldDetail } },
      )
      .then(({ fieldvalue }) => [fieldvalue.value, fieldvalue.isNameSyncData]);
  expect(await show(RECORD, detail)).toEqual(["Acme", false]);
  // No order has this id, so there is no row: the old text stays, and the flag says that the name
  // is missing.
  expect(await show("a0W000000000009AAA", detail)).toEqual(["old", true]);
  // Without a column and a table the method returns before it queries, so the flag is never set.
  expect(await show(RECORD, {})).toEqual(["old", undefined]);
});
