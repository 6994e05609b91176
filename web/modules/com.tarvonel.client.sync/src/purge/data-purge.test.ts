/*
 * Runs the whole purge on a test device and reads its tables and files afterwards to see what is
 * left. Before each test the device gets empty tables and a purge window of seven days, and each
 * test adds rows that give a reason to keep or to delete something. The `purge` helper stands in
 * for the steps that run before, by handing over the ids that the server still lists and whether a
 * sync has failed. Expectations compare whole lists, so that a record deleted by mistake fails a
 * test just as one left behind does.
 */
import { afterAll, beforeAll, beforeEach, describe, expect, it, onTestFinished, vi } from "vitest";
import { DeclaredInterface, InterfaceDefinition } from "#lib/core";
import { KLOR } from "#lib/utils";
import { ask } from "#modules/com.tarvonel.client.mvc/src/testing/ask";
import { AttachFile } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import { emptyDevice } from "#modules/com.tarvonel.client.offline.sal.model/src/testing/empty-device";
import { Draft } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/draft";
import { SetupTableInDBExtension } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/object-maps";
import { insertInto, update } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { type Org, startOrg } from "#org/org";
import type { RunState, StepParent } from "../api.ts";
import { SyncDevice } from "../testing/sync-device.ts";
import { DataPurge } from "./data-purge.ts";

const OLD = "2020-01-01 08:00:00";
/**
 * Cut to the form in which SQLite writes times, in GMT and without a zone:
 * "2024-05-01T10:20:30.123Z" becomes "2024-05-01 10:20:30".
 */
const YOUNG = new Date().toISOString().slice(0, 19).replace("T", " ");
const account = (name: string) => `001${name}`;

/**
 * One org serves all tests, but each test gets its own device, so that rows of one test don't
 * reach the next.
 */
let org: Org;
let device: SyncDevice;

beforeAll(async () => {
  org = await startOrg();
});
afterAll(() => org.stop());

beforeEach(async () => {
  device = await SyncDevice.start(org);
  for (const statement of emptyDevice()) device.run(statement);
  device.run("CREATE TABLE Attachment (Id TEXT, ParentId TEXT, CreatedDate TEXT)");
  device.run("CREATE TABLE Document (Id TEXT, DeveloperName TEXT, Type TEXT)");
  // The purge cuts this to 7 whole days.
  device.run(insertInto("MobileDeviceSettings", { setting_id: "PURGE_REC_OLDER_THAN", value: "7.9" }));
  // Vitest calls the returned function after each test.
  return () => device.stop();
});

/** Runs the purge on the device; `kept` are the accounts that the server still lists, and `Attachment` its files. */
function purge(kept: string[] = [], Attachment: Record<string, true> = {}, FAILED = false): Promise<void> {
  const Account = Object.fromEntries(kept.map((name) => [account(name), true as const]));
  const state: RunState = { DO_NOT_PURGE_IDS: { Account, Attachment }, FAILED };
  const getState = (key?: keyof RunState) => (key ? state[key] : state);
  // Settles only when the step reports that it has completed. A part that fails doesn't prevent
  // this, since the step logs the error and goes on.
  return new Promise((onCompleted) => {
    const step = new DataPurge({ onCompleted: () => onCompleted() }, "DataPurge", { getState } as StepParent);
    step.trigger();
    step.complete();
  });
}

/** Declares the extensions, as the modules' manifests do. */
function declareExtensions(): void {
  const [module, type, event] = [
    undefined as never,
    "com.tarvonel.client.extension",
    "com.tarvonel.client.sync.extensions",
  ];
  KLOR.getClient().registerDeclaration(new DeclaredInterface(module, type));
  KLOR.getClient().registerDefinition(new InterfaceDefinition(module, type, "", { event }));
}

function addAccounts(times: Record<string, string>): void {
  for (const [name, LastModifiedDate] of Object.entries(times)) {
    device.run(insertInto("Account", { Id: account(name), Name: name, LastModifiedDate }));
  }
}

const accounts = () => device.read<{ Name: string }>("SELECT Name FROM Account ORDER BY Name").map(({ Name }) => Name);

it("leaves everything where a sync has failed before it, and nobody knows what the server still lists", async () => {
  addAccounts({ old: OLD });
  // The step returns before it even reads the window, so that an old account stays although no
  // list names it.
  await purge([], {}, true);
  expect(accounts()).toEqual(["old"]);
});

describe("what is old and no longer wanted goes", () => {
  // In alphabetical order, as `accounts` reads them. Each name tells the one reason for which that
  // account stays.
  const stays = [
    ...[
      "answered",
      "atWork",
      "billed",
      "conflict",
      "justSaved",
      "listed",
      "parent",
      "reported",
      "saving",
      "signed",
      "timeless",
    ],
    ...["typedOn", "visited", "young"],
  ];
  // The record's id stands in the middle of the key, and nothing else on the device refers to this
  // account.
  const typedOn = `DRAFT.PAGE_INPUT.${account("typedOn")}.p1`;

  beforeEach(async () => {
    // An empty time makes `datetime` return null. The comparison is then null too, so that
    // "timeless" doesn't count as old.
    addAccounts({ old: OLD, young: YOUNG, timeless: "" });
    // All others are old, so that only their own reason can save them. The two left out have been
    // added above with their own times.
    for (const name of stays) if (!["timeless", "young"].includes(name)) addAccounts({ [name]: OLD });
    const change = { operation: "update", record_type: "master" } as const;
    device.run(insertInto("ClientSyncLog", { Id: account("atWork"), parent_id: "", ...change }));
    device.run(insertInto("ClientSuccSyncLog", { Id: account("justSaved"), change_type: "client", ...change }));
    // The change is to a line, and names the account only as its parent.
    device.run(insertInto("ClientSuccSyncLog", { Id: "a0L1", parent_id: account("parent"), ...change }));
    device.run(insertInto("ClientWriteIntent", { Id: account("saving"), object_name: "Account", operation: "update" }));
    device.run(insertInto("ClientSyncConflict", { Id: account("conflict"), operation: "update" }));
    device.run("CREATE TABLE ZAVAZ__Checklist__c (Id TEXT, ZAVAZ__What_Id__c TEXT)");
    await new SetupTableInDBExtension().perform();
    // A checklist keeps its record only while it is unfinished itself, which the log entry below
    // brings about. Without that entry "answered" would be deleted.
    device.run(`INSERT INTO ZAVAZ__Checklist__c VALUES ('a5C_local_1_1', '${account("answered")}')`);
    device.run(insertInto("ClientSyncLog", { Id: "a5C_local_1_1", record_type: "master", operation: "insert" }));
    device.run(insertInto("DpxWebServiceActionsLog", { Id: account("billed"), event_type: "After Save/Update" }));
    device.run(insertInto("QuillsheetHTML", { Id: "qvt_local_1", record_id: account("reported") }));
    device.run(insertInto("QuillsheetSignature", { Id: "sig_local_1", record_id: account("signed") }));
    // The value has no `writtenAt`, so that its age is unknown and the purge of old input passes
    // it over.
    device.run(insertInto("ClientCache", { key: typedOn, value: "{}" }));
    // The purge looks up which tables and columns exist before it asks them for needed records, so
    // this table counts from here on.
    device.run("CREATE TABLE Event (Id TEXT, WhatId TEXT)");
    device.run(`INSERT INTO Event VALUES ('00U1', '${account("visited")}')`);
  });

  it("and everything else stays", async () => {
    await purge(["listed"]);
    // Fails both when "old" is still there and when one of the others is missing.
    expect(accounts()).toEqual(stays);
  });

  it("also what was typed long ago and never saved", async () => {
    // Only the date is faked. Timers keep running, since the device's answers may depend on them.
    vi.useFakeTimers({ toFake: ["Date"] });
    // Puts the clock back even if the test fails before it does so itself.
    onTestFinished(() => void vi.useRealTimers());
    for (const writtenAt of [OLD, YOUNG]) {
      // The "Z" makes this GMT, as the purge takes stored times to be.
      vi.setSystemTime(`${writtenAt}Z`);
      new Draft(() => writtenAt).writeAtOnce({ description: "Order oil" });
    }
    vi.useRealTimers();
    device.run(insertInto("ClientCache", { key: "DRAFT.POST", value: '{"text":"Pump is dry"}' }));
    await purge();
    const left = device.read("SELECT key FROM ClientCache WHERE key LIKE 'DRAFT.%'");
    // Input goes after 60 days, whatever the window for records is. The draft from 2020 is deleted
    // and the new one stays, as do the two that don't tell when they were written.
    expect(left).toEqual([{ key: `DRAFT.${YOUNG}` }, { key: typedOn }, { key: "DRAFT.POST" }]);
  });

  it("also which new records were deleted, once nothing can name them any more", async () => {
    device.run(insertInto("ClientCache", { key: "DISCARDED_RECORD.a0M_local_1_1", value: "true" }));
    const noted = () => device.read("SELECT key FROM ClientCache WHERE key LIKE 'DISCARDED%'").length;
    await purge();
    // Any unfinished work holds back all such notes, even if it has nothing to do with the deleted
    // record.
    expect(noted()).toBe(1);
    // Empties what counts as unfinished work. The conflict can stay, since the purge checks
    // conflicts apart from that.
    const work = ["ClientSyncLog", "ClientSuccSyncLog", "ClientWriteIntent", "DpxWebServiceActionsLog"];
    for (const table of [...work, "QuillsheetHTML", "QuillsheetSignature"]) device.run(`DELETE FROM ${table}`);
    device.run("DELETE FROM ClientCache WHERE key LIKE 'DRAFT.%'");
    await purge();
    expect(noted()).toBe(0);
  });

  it("also when the power fails in between", async () => {
    // Ten runs, with 2, 5, 8 and so on up to 29 requests, so that the purge breaks off at
    // different points. Each run gets a new old account, to have something to delete.
    for (let requests = 2; requests < 30; requests += 3) {
      addAccounts({ [`old${requests}`]: OLD });
      device.requestsLeft = requests;
      // Not awaited, since a purge whose device stops answering may never complete.
      void purge(["listed"]);
      await new Promise((pass) => setTimeout(pass, 30));
      device.restart();
    }
    // A run without interruption must finish what the others left, and find everything else still
    // in place.
    await purge(["listed"]);
    expect(accounts()).toEqual(stays);
  });

  // The first two give 0, the third -3, and "soon" gives NaN. The step asks for `!(days > 0)`,
  // which also catches NaN, where `days <= 0` would let it through.
  it.each(["", "0", "-3", "soon"])("but nothing with the setting %j", async (value) => {
    device.run(`UPDATE MobileDeviceSettings SET value = '${value}'`);
    await purge();
    expect(accounts()).toContain("old");
  });
});

describe("files", () => {
  const photo = "{UploadDirectory}/photo.jpg";
  const lost = "{UploadDirectory}/lost.jpg";
  const uploaded = "{UploadDirectory}/uploaded.jpg";

  beforeEach(() => {
    // `photo` and `uploaded` get a row below, but `lost` doesn't. Only `photo` also gets a log
    // entry, which keeps it.
    for (const file of [photo, lost, uploaded]) device.files.set(file, "");
    device.run(insertInto("SFAttachments", { Id: "attach_local_1", file_path: photo }));
    device.run(insertInto("SFAttachments", { Id: "attach_local_2", file_path: uploaded }));
    const change = { operation: "insert", record_type: "attachment", change_type: "client" } as const;
    device.run(insertInto("ClientSuccSyncLog", { Id: "attach_local_1", ...change }));
  });

  // The first statement changes nothing. The second removes a table that not every technician has:
  // if it were read regardless, the query would fail and `lost` would stay.
  it.each(["SELECT 1", "DROP TABLE Document"])("go when nobody needs them any more, also after %s", async (before) => {
    device.run(before);
    await purge();
    expect([...device.files.keys()]).toEqual([photo]);
  });

  it("of manuals go when none lists them any more, as after a reset, but not while they are being downloaded", async () => {
    const [manual, forgotten] = ["0151", "0152"].map((id) => `{TroubleshootDocumentDirectory}/${id}_Manual.pdf`);
    for (const file of [manual!, forgotten!]) device.files.set(file, "");
    // The file's name is made of these three values, "0151_Manual.pdf". Since `online` isn't
    // "false", the purge of product documents leaves the row alone, and the row keeps the file.
    const listed = { Id: "0151", Name: "Manual", Type: "pdf", online: "true" };
    device.run(insertInto<string>("Product_Troubleshoot_Documents", listed));
    await purge();
    expect([...device.files.keys()]).toEqual([photo, manual]);
  });

  it.each([0, 1, 2, 3])("stay while they are being attached, %i steps later", async (steps) => {
    let hasEnded = false;
    const purged = purge().then(() => {
      hasEnded = true;
    });
    // Each turn lets the purge get a little further before the first photo is attached.
    for (let step = 0; step < steps; step++) await new Promise(setImmediate);
    // Attaches one photo after another until the purge has ended, so that files and rows keep
    // appearing while it lists and compares them.
    for (let photos = 0; !hasEnded; photos++) {
      device.files.picked = { name: `${photos}.jpg`, content: "x" };
      await ask(AttachFile, { recordId: "a0W1" });
    }
    await purged;
    const rows = device.read<{ path: string }>("SELECT file_path AS path FROM SFAttachments");
    // Looks for rows whose file is gone. A file without a row would do no harm here.
    expect(rows.filter(({ path }) => !device.files.has(path))).toEqual([]);
  });

  it("stay when the server has them, and has not told of them yet", async () => {
    device.run(`UPDATE SFAttachments SET Id = '00P1' WHERE file_path = '${uploaded}'`);
    // The `Attachment` table is still empty, but the list from the server names the id.
    await purge([], { "00P1": true });
    expect([...device.files.keys()]).toEqual([photo, uploaded]);
  });

  // The last window is cut to 36,525 days, about a hundred years, so that even a file from 2020 is
  // young.
  it.each([
    [YOUNG, "7", [photo, uploaded]],
    [OLD, "7", [photo]],
    [OLD, "99999999", [photo, uploaded]],
  ])("of %s stay for %s days, also when the server never tells of them", async (last_modified_date, value, left) => {
    device.run(update("MobileDeviceSettings", { value }, { setting_id: "PURGE_REC_OLDER_THAN" }));
    device.run(`UPDATE SFAttachments SET Id = '00P1', last_modified_date = '${last_modified_date}'
      WHERE file_path = '${uploaded}'`);
    await purge();
    expect([...device.files.keys()]).toEqual(left);
  });

  it("stay when it cannot be told which of them are needed", async () => {
    device.run("DROP TABLE QuillsheetSignature");
    await purge();
    // `purgeFiles` must know all names before it deletes anything, so it breaks off at the missing
    // table and `lost` stays. `uploaded` has gone in an earlier part.
    expect([...device.files.keys()]).toEqual([photo, lost]);
  });
});

it("keeps measurements that wait for upload, also of installed products that are gone", async () => {
  const [history, product] = ["ZAVAZ__SM_IB_Attributes_History__c", "ZAVAZ__SM_Installed_Product_Id__c"];
  device.run(`CREATE TABLE ${history} (Id TEXT, ${product} TEXT)`);
  device.run(`CREATE TABLE ZAVAZ__SM_IB_Attributes_Template_Instance__c (Id TEXT, ${product} TEXT)`);
  // Stays empty, so that both products count as gone.
  device.run("CREATE TABLE ZAVAZ__Installed_Product__c (Id TEXT)");
  device.run(`INSERT INTO ${history} VALUES ('a6H1', 'a0I1'), ('a6H2', 'a0I1'), ('a6H3', 'a0I1'), ('a6H4', 'a0I2')`);
  const change = { operation: "update", record_type: "master" } as const;
  declareExtensions();
  device.run(insertInto("ClientSyncLog", { Id: "a6H1", ...change }));
  device.run(insertInto("ClientSuccSyncLog", { Id: "a6H2", change_type: "client", ...change }));
  await purge();
  // "a6H3" and "a6H4" wait for nothing and go. "a6H1" and "a6H2" stay although they belong to the
  // same product as "a6H3", whose id is handed on for deletion.
  expect(device.read(`SELECT Id FROM ${history}`)).toEqual([{ Id: "a6H1" }, { Id: "a6H2" }]);
});

it("tells the records of attachments by the letter case of their key prefix", async () => {
  const describe = { object_describe: "{}", label: "" };
  // Differs from the prefix of order lines, "a0L", only in its last letter. If case were ignored,
  // the attachment could be looked up in this empty table and seem to have lost its record.
  device.run(insertInto("SFObjectDescribe", { object_name: "Contact2", key_prefix: "a0l", ...describe }));
  device.run("CREATE TABLE Contact2 (Id TEXT, LastModifiedDate TEXT)");
  device.run(insertInto("ZAVAZ__Service_Order_Line__c", { Id: "a0L1", LastModifiedDate: YOUNG }));
  device.run(insertInto("Attachment", { Id: "00P1", ParentId: "a0L1", CreatedDate: YOUNG }));
  await purge();
  expect(device.read("SELECT Id FROM Attachment")).toEqual([{ Id: "00P1" }]);
});
