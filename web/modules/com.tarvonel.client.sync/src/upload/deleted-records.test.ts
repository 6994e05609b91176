/*
 * Exercises how a technician's device and an org come to agree when a record is deleted on one
 * side while the other side still has work on it. Most tests prepare work on the device, let the
 * office delete or change the record, sync, and then compare the device's tables, its open
 * questions and its unsent changes. A question is a row of ClientSyncConflict: an empty
 * `override_flag` means undecided, SERVER_OVERRIDE gives up the technician's work, CLIENT_OVERRIDE
 * insists on it. A decision takes effect only in the sync after it, so the order of deletion,
 * sync, decision and sync matters. The device, org and office are shared objects from the testing
 * folder, which the tests change in place.
 */
import { beforeEach, describe, expect, it, vi } from "vitest";
import type { Outcome } from "#lib/utils";
import type { Sql } from "#lib/utils/sql";
import { ask } from "#modules/com.tarvonel.client.mvc/src/testing/ask";
import { AttachFile } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import { DeleteEventData } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxeventdeliveryoperations";
import { Data, SyncData } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { writeTogether } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/writing/write-together";
import { Draft } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/draft";
import { insertInto, update } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { DELETED } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/notices";
import { Crm } from "#org/crm/crm";
import { passSeconds } from "#org/crm/times";
import { Refusal } from "#org/refusal";
import { runSql } from "../sync-step/device-requests.ts";
import { UPLOAD } from "../syncs.ts";
import { atNextCall } from "../testing/at-next-call.ts";
import { Office } from "../testing/office.ts";
import { getDetailedSyncConflicts } from "../utils/conflicts.ts";
import {
  CHECKLIST,
  changeAnswers,
  changeDevice,
  conflicts,
  decide,
  device,
  duringSync,
  KNOWN,
  office,
  ordersAtOrg,
  ordersHere,
  org,
  sendFromOffice,
  typeAndGiveUpDuringSync,
  unsent,
} from "./testing/org-and-device.ts";
import { LINE, ORDER } from "./testing/working-device.ts";

// With `spy: true` the real functions keep running, but their calls can be intercepted. The test
// that saves in the middle of a deletion needs this for `runSql`.
vi.mock(import("../sync-step/device-requests.ts"), { spy: true });
vi.mock(import("../sync-step/user-info.ts"), { spy: true });

// The known appointment has a server id, whereas the new one has only the id that `save` returns.
// In both cases the attached file must disappear together with its parent, so the check puts
// questions, unsent work and files into one list that has to be empty.
it.each(["known", "new"])(
  "gives up a photo with the %s appointment that is deleted before it has gone up",
  async (age) => {
    const Id = age === "known" ? "00U000000000001EAA" : await device.save("Event", { Subject: "Measure" });
    device.device.files.picked = { name: "pump.jpg", content: "x" };
    await ask(AttachFile, { recordId: Id });
    await ask(DeleteEventData, { recordId: Id });
    await device.sync();
    expect([...conflicts(), ...unsent(), ...device.device.files]).toEqual([]);
  },
);

// Each test in this group starts after the first sync has met both the deletion and the
// technician's edit, so a question about the order is already open.
describe("a record that somebody deletes while the technician changes it", () => {
  beforeEach(async () => {
    await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Oslo" });
    await device.save(LINE, { ZAVAZ__Service_Order__c: KNOWN, ZAVAZ__Line_Type__c: "Parts" }, KNOWN);
    await sendFromOffice("PUT_DELETE", { value: KNOWN });
    await device.sync();
  });

  const linesHere = () => device.read(`SELECT Id FROM ${LINE} WHERE ZAVAZ__Service_Order__c = '${KNOWN}'`);

  // Undecided means untouched: the second sync must leave the order, its lines and the single
  // question as they are, even with one more edited line. Only the decision for the server clears
  // them, including the new line that the org has never received.
  it("stays until they have decided, and then goes with all that hangs on it", async () => {
    await device.save(LINE, { Id: "a0L000000000001EAA", ZAVAZ__Work_Description__c: "Bring oil" }, KNOWN);
    await device.sync();
    expect(linesHere().length).toBeGreaterThan(1);
    expect(ordersHere(`Id = '${KNOWN}'`)).toMatchObject([{ city: "Oslo" }]);
    expect(device.read("SELECT error_message FROM ClientSyncConflict")).toEqual([{ error_message: DELETED }]);
    decide("SERVER_OVERRIDE");
    await device.sync();
    expect([...ordersHere(`Id = '${KNOWN}'`), ...linesHere(), ...conflicts(), ...unsent()]).toEqual([]);
  });

  // The decision was made before the edit to "Moss", so it can't cover it. The newer value has to
  // survive, and the question must come back with an empty `override_flag`.
  it("stays, and they are asked again, when they type on while it is being given up", async () => {
    decide("SERVER_OVERRIDE");
    await duringSync(() => device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Moss" }));
    await device.sync(); // the org tells of the deletion only once, and then refuses the edit
    expect(ordersHere(`Id = '${KNOWN}'`)).toMatchObject([{ city: "Moss" }]);
    expect(conflicts()).toMatchObject([{ Id: KNOWN, override_flag: "" }]);
  });

  // The reverse order of the test before: here the decision follows the typing, so it covers that
  // typing as well and nothing may remain.
  it("goes with what they have typed since the sync began, when they give it up after that", async () => {
    await typeAndGiveUpDuringSync();
    expect([...ordersHere(`Id = '${KNOWN}'`), ...conflicts(), ...unsent()]).toEqual([]);
  });

  // Insisting on the edit doesn't restore the order at the org. The question returns undecided, as
  // a refused update.
  it("can't be brought back, and the org says so", async () => {
    decide("CLIENT_OVERRIDE");
    await device.sync();
    expect(conflicts()).toMatchObject([{ Id: KNOWN, operation: "update", override_flag: "" }]);
  });
});

it("has no order left that the office has deleted once the technician has typed back what it has refused for that", async () => {
  // Read before the edit and the deletion, because this is the value that the technician types
  // back later.
  const [{ city } = { city: "" }] = await ordersAtOrg(`Id = '${KNOWN}'`);
  await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Oslo" });
  await sendFromOffice("PUT_DELETE", { value: KNOWN });
  await device.sync();
  passSeconds();
  decide("CLIENT_OVERRIDE");
  await device.sync(); // the server tells of a deletion only once
  const refused = { operation: "update", error_type: "error", error_message: "The record is deleted" } as const;
  // Turns the row into a plain refusal of type "error" with the org's own wording, in place of a
  // question of type "conflict". The sync then has to conclude from this that the order is gone,
  // since the deletion itself isn't told again.
  device.device.run(update("ClientSyncConflict", refused, { Id: KNOWN }));
  // With the original city back in place, the technician no longer wants anything different from
  // what the org had, so the order can go without a further decision.
  await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: city });
  await device.sync();
  expect([...ordersHere(`Id = '${KNOWN}'`), ...conflicts(), ...unsent()]).toEqual([]);
});

// The order itself is unedited here and only its new line waits for upload. The question must
// still be about the order, as the line can't exist without it.
describe("an order that somebody deletes while the technician only adds a line", () => {
  beforeEach(async () => {
    await device.save(LINE, { ZAVAZ__Service_Order__c: KNOWN, ZAVAZ__Work_Description__c: "Bring oil" }, KNOWN);
    await sendFromOffice("PUT_DELETE", { value: KNOWN });
    await device.sync();
  });

  it("stays with that line until they have heard of it", () => {
    expect(conflicts()).toMatchObject([{ Id: KNOWN, error_type: "conflict" }]);
    expect(device.read(`SELECT Id FROM ${LINE} WHERE ZAVAZ__Work_Description__c = 'Bring oil'`)).toHaveLength(1);
  });

  // The empty decision stands for a technician who hasn't answered yet. Once the order exists
  // again at the org, the question has lost its subject and must vanish either way.
  it.each(["CLIENT_OVERRIDE", ""])(
    "keeps what both have made of it since the office restored it, and asks no more (%j)",
    async (decision) => {
      device.set("IPAD018_SET016", "true");
      await device.save(ORDER, { Id: KNOWN, ZAVAZ__Visit_Note__c: "Ring twice" });
      // Keeps the real method from before the spy replaces it; calling `Crm.prototype.find` inside
      // the mock would call the mock again without end.
      const { find } = Crm.prototype;
      const restored = vi.spyOn(Crm.prototype, "find").mockImplementation(function (this: Crm, id) {
        // Plays the restoration: the deleted record is looked up as well and handed out as if it
        // weren't deleted, so that the office can change it.
        return { ...find.call(this, id, { withDeleted: true })!, IsDeleted: false };
      });
      await (await Office.open(org)).change(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Bergen" });
      // Put back before the syncs, so that these run against the real lookup.
      restored.mockRestore();
      decide(decision);
      for (const _ of [1, 2]) await device.sync();
      const whole = { city: "Bergen", note: "Ring twice" };
      // The city comes from the office and the note from the device. Both sides must end with
      // "Bergen" and "Ring twice", so neither change may overwrite the other.
      const orders = [await ordersAtOrg(`Id = '${KNOWN}'`), ordersHere(`Id = '${KNOWN}'`), conflicts()];
      expect(orders).toMatchObject([[whole], [whole], []]);
    },
  );
});

it("asks nothing more about a new line once they have read that its order is gone", async () => {
  // Makes the org refuse a line whose order it can't find, so that the line's upload fails for the
  // same reason as the order's.
  org.ownCode.push(({ object, record, crm }) => {
    if (object === LINE && !crm.find(record[ORDER])) throw new Refusal(400, "ENTITY_IS_DELETED");
  });
  await device.save(LINE, { [ORDER]: KNOWN }, KNOWN);
  await sendFromOffice("PUT_DELETE", { value: KNOWN });
  await device.sync();
  // Decides on the order's row alone. If the line had a question of its own, it would stay
  // undecided and show up in the check below.
  device.device.run(`UPDATE ClientSyncConflict SET override_flag = 'SERVER_OVERRIDE' WHERE Id = '${KNOWN}'`);
  await device.sync();
  expect([...ordersHere(`Id = '${KNOWN}'`), ...conflicts(), ...unsent()]).toEqual([]);
});

// Neither kind of work edits the order's own row: one is a draft that hasn't been saved, the other
// a separate checklist record. Both must hold back the removal until the technician has decided.
it.each<[string, () => Promise<unknown>]>([
  ["typed on its page", async () => new Draft(() => `PAGE_INPUT.${KNOWN}.WO_EDIT`).writeAtOnce({ city: "Oslo" })],
  ["answered in its checklist", () => device.save(CHECKLIST, { ZAVAZ__What_Id__c: KNOWN })],
])(
  "keeps an order that somebody deletes until the technician has heard of it, where they have only %s",
  async (_, work) => {
    await changeDevice("tablet", [CHECKLIST]);
    await work();
    await sendFromOffice("PUT_DELETE", { value: KNOWN });
    await device.sync();
    // `[{}]` matches exactly one order, whatever its fields contain.
    expect([ordersHere(`Id = '${KNOWN}'`), conflicts()]).toMatchObject([[{}], [{ Id: KNOWN, error_type: "conflict" }]]);
    decide("SERVER_OVERRIDE");
    await device.sync();
    expect([...ordersHere(`Id = '${KNOWN}'`), ...conflicts(), ...unsent()]).toEqual([]);
  },
);

// No decision is made here. The draft is the only reason for the question, which therefore stays
// open through repeated syncs and is settled by the first sync after the draft has gone. The
// order's lines have to go with it.
it("asks nothing more about a deleted order once the technician has discarded what they had typed there", async () => {
  const input = new Draft(() => `PAGE_INPUT.${KNOWN}.WO_EDIT`);
  input.writeAtOnce({ city: "Oslo" });
  await sendFromOffice("PUT_DELETE", { value: KNOWN });
  await device.sync();
  await device.sync();
  expect(conflicts()).toMatchObject([{ Id: KNOWN, override_flag: "" }]);
  input.forget();
  await device.sync();
  const lines = device.read(`SELECT Id FROM ${LINE} WHERE ${ORDER} = '${KNOWN}'`);
  expect([...ordersHere(`Id = '${KNOWN}'`), ...lines, ...conflicts()]).toEqual([]);
});

// The edit arrives while the sync is already running. Just the edited line may survive, and the
// question is about that line, not about the order, on which nothing is waiting.
it("takes away the lines of an order that somebody has deleted, except where something waits for upload", async () => {
  const lines = () => device.read(`SELECT Id FROM ${LINE} WHERE ZAVAZ__Service_Order__c = '${KNOWN}'`);
  const Id = "a0L000000000001EAA";
  expect(lines().length).toBeGreaterThan(1);
  await sendFromOffice("PUT_DELETE", { value: KNOWN });
  await duringSync(() => device.save(LINE, { Id, ZAVAZ__Work_Description__c: "Bring oil" }));
  expect([lines(), conflicts()]).toMatchObject([[{ Id }], [{ Id, operation: "update", override_flag: "" }]]);
});

// The page loaded its record before the deletion and can still write it after the sync. The
// question has to be there as soon as the save is done, before another sync, and the next sync
// must neither repeat nor change it.
it("says so when somebody has deleted what is open on the screen, and typed on there", async () => {
  const record = await Data.getRecord({ Id: KNOWN });
  await sendFromOffice("PUT_DELETE", { value: KNOWN });
  await device.sync();
  record.setValue("City", "Oslo");
  const { change } = await record.writeRecord();
  await SyncData.writeSyncRecords({ updateRecords: [change!] });
  const asked = [{ Id: KNOWN, operation: "update", error_type: "conflict", override_flag: "" }];
  expect(conflicts()).toEqual(asked);
  await device.sync();
  expect([ordersHere(`Id = '${KNOWN}'`), conflicts()]).toMatchObject([[{ city: "Oslo" }], asked]);
});

it("says so, too, when only a new line was added there, and keeps both until the technician has decided", async () => {
  const data = await Data.getRecord({ Id: KNOWN });
  await sendFromOffice("PUT_DELETE", { value: KNOWN });
  await device.sync();
  const line = { [ORDER]: KNOWN, ZAVAZ__Line_Type__c: "Labour" };
  // The order is passed along unchanged, as loaded before the deletion, and only the line is new.
  // That has to be enough to bring the order back to the device.
  const requests = [
    { type: ORDER, data },
    { type: LINE, data: line, parentId: KNOWN },
  ];
  await SyncData.writeSyncRecords(await writeTogether({ requests }));
  const lines = () => device.read(`SELECT Id FROM ${LINE} WHERE ${ORDER} = '${KNOWN}'`);
  // The first round checks the state right after the save, the second the state after one more
  // sync. One line is expected, because the former lines have gone with the order.
  for (const _ of [1, 2]) {
    expect([ordersHere(`Id = '${KNOWN}'`).length, lines().length, conflicts()]).toEqual([
      1,
      1,
      [{ Id: KNOWN, operation: "update", error_type: "conflict", override_flag: "" }],
    ]);
    await device.sync();
  }
  decide("SERVER_OVERRIDE");
  await device.sync();
  expect([...ordersHere(`Id = '${KNOWN}'`), ...lines(), ...conflicts(), ...unsent()]).toEqual([]);
});

it("says so, too, when that is saved in the very moment in which the sync takes the record away", async () => {
  const record = await Data.getRecord({ Id: KNOWN });
  await sendFromOffice("PUT_DELETE", { value: KNOWN });
  // Recognises the removal by the first statement, whether one statement or a list is run. `\W*`
  // lets quotes stand before the table name, as in DELETE FROM `ZAVAZ__Service_Order__c`.
  const isTaken = (work: Sql | readonly Sql[]) => /^DELETE FROM \W*ZAVAZ__Service_Order__c/.test(`${[work].flat()[0]}`);
  const save = async () => {
    record.setValue("City", "Oslo");
    const { change } = await record.writeRecord();
    await SyncData.writeSyncRecords({ updateRecords: [change!] });
  };
  // Fulfilled when the save in the middle of the sync is through. If no matching deletion ran, it
  // would stay pending and the test would time out instead of passing without having tested
  // anything.
  const saved = new Promise<void>((resolve) => {
    const saveNow = (deletion: () => Outcome<object[]>) => {
      // The deletion runs first, then the save, and only then does the sync get its rows back.
      // This puts the save exactly between the removal and whatever the sync does next.
      const answer = deletion().then((rows) => save().then(() => rows));
      answer.done(() => resolve());
      return answer;
    };
    atNextCall(runSql, "SyncGetDeleteEvents", saveNow as never, isTaken);
  });
  await device.sync();
  await saved;
  await device.sync();
  expect(ordersHere(`Id = '${KNOWN}'`)).toMatchObject([{ city: "Oslo" }]);
  expect(conflicts()).toMatchObject([{ Id: KNOWN, operation: "update" }]);
});

// The appointment is removed behind the sync's back, without any change at the server. Asking only
// for what has changed since the last sync would therefore never bring it back.
it("brings an appointment that the server lists and the device lacks, though it hasn't changed", async () => {
  const where = "WHERE Subject = 'Line rebuild'";
  device.device.run(`DELETE FROM Event ${where}`); // as if it had been too far ahead
  await device.sync();
  expect(device.read(`SELECT Id FROM Event ${where}`)).toHaveLength(1);
});

it.each([LINE, "Contact"])(
  "finds out after a holiday which %s was deleted longer ago than the org can tell",
  async (line) => {
    device.device.run(`INSERT INTO SFProcessComponent (process_id, component_type, object_name, parent_column, layout_id)
    VALUES ('visit', 'TARGET', '${ORDER}', '', ''), ('visit', 'TARGETCHILD', 'Contact', 'AccountId', 'people')`);
    const lines = () => device.read<{ Id: string }>(`SELECT Id FROM ${line}`).map(({ Id }) => Id);
    const [deleted, ...others] = lines();
    await (await Office.open(org)).delete(line, deleted!);
    // Takes the list of deletions out of the answers, so the device has to notice by itself that
    // the record is missing at the org.
    changeAnswers((entries) => entries.filter(({ key }) => key !== "GET_DELETE"));
    device.device.run("UPDATE ClientCache SET value = datetime(value, '-42 days') WHERE key LIKE 'LAST_SYNC_TIME%'");
    // The steps are cloned so that the shared `UPLOAD` list can't be altered by this run.
    await device.sync([...structuredClone(UPLOAD), ["SyncFetchUpdatedRecords"]]);
    // Both directions count: the deleted record must go, and the records that still exist must not
    // be swept away with it.
    expect(lines()).toEqual(expect.arrayContaining(others));
    expect(lines()).not.toContain(deleted);
  },
);

// The same id comes in two shapes: as a plain list in `values`, or inside a JSON text under the
// key "Fields". Both must lead to the same removal.
it.each([
  ["ids", { values: ["003000000000001AAA"], valueMap: null }],
  ["records", { values: [], valueMap: [{ key: "Fields", value: '[{"Id":"003000000000001AAA"}]' }] }],
])("takes away what the download criteria no longer select, listed as %s", async (_, listed) => {
  const contacts = () => device.read<{ Id: string }>("SELECT Id FROM Contact").map(({ Id }) => Id);
  expect(contacts()).toContain("003000000000001AAA");
  const lstInternal_Response = [{ valueMap: [{ key: "Object_Name", value: "Contact", ...listed }] }];
  changeAnswers((entries) => [...entries, { key: "GET_DELETE_DC_OPTIMZED", lstInternal_Response }]);
  expect(await device.sync()).toBe(true);
  expect(contacts()).not.toContain("003000000000001AAA");
});

// No longer being selected differs from being deleted: the order still exists at the org. The
// technician's work can therefore simply be uploaded, and nobody needs to be asked.
it.each<[string, () => Promise<unknown>]>([
  ["types on it", () => device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Oslo" })],
  ["adds a line", () => device.save(LINE, { ZAVAZ__Service_Order__c: KNOWN, ZAVAZ__Line_Type__c: "Parts" }, KNOWN)],
  [
    "hasn't saved what they typed",
    async () => device.device.run(insertInto("ClientCache", { key: `DRAFT.PAGE_INPUT.${KNOWN}.WO_EDIT`, value: "{}" })),
  ],
])("asks nothing when the criteria no longer select an order while the technician %s", async (_, work) => {
  const lines = device.read<{ Id: string }>(`SELECT Id FROM ${LINE} WHERE ${ORDER} = '${KNOWN}'`).map(({ Id }) => Id);
  const objects = Object.entries({ [LINE]: lines, [ORDER]: [KNOWN] });
  const valueMap = objects.map(([value, values]) => ({ key: "Object_Name", value, values, valueMap: null }));
  const removal = [{ key: "GET_DELETE_DC_OPTIMZED", lstInternal_Response: [{ valueMap }] }];
  // `splice(0)` empties `removal`, so only the first answer carries the list. The second sync then
  // runs without it and can upload the work.
  changeAnswers((entries) => [...entries, ...removal.splice(0)]);
  await duringSync(work);
  expect(conflicts()).toEqual([]);
  expect(device.read(`SELECT Id FROM ${LINE} WHERE Id IN ('${lines.join("', '")}')`)).toHaveLength(lines.length);
  await device.sync();
  expect([...conflicts(), ...unsent()]).toEqual([]);
  expect(await ordersAtOrg(`Id = '${KNOWN}'`)).toEqual(ordersHere(`Id = '${KNOWN}'`));
});

// The contact has already left the device's table when the question is shown, so its name is read
// beforehand for comparison.
it("names the record whose deletion the server has refused", async () => {
  const [contact] = device.read<{ Id: string; Name: string }>("SELECT Id, Name FROM Contact LIMIT 1");
  await device.delete(contact!.Id);
  await device.sync();
  expect(await getDetailedSyncConflicts()).toMatchObject([{ operation: "delete", nameValue: contact!.Name }]);
});

// `text` is what the line must say in the end, with undefined for a line that is gone. The last
// column tells whether the technician only deleted the line, or had edited it as well before
// deleting it.
it.each([
  ["SERVER_OVERRIDE", "Bring more oil", "meanwhile"],
  ["CLIENT_OVERRIDE", undefined, "meanwhile"],
  ["SERVER_OVERRIDE", "Bring more oil", "as the technician has, too"],
  ["CLIENT_OVERRIDE", undefined, "as the technician has, too"],
])("asks before it deletes what somebody else has changed: %s, %s, %s", async (decision, text, when) => {
  const Id = "a0L000000000001EAA";
  const sync = () => device.sync(undefined, "ONECALLSYNC", { USER_INFO: { UserId: "005000000000001AAA" } });
  if (when === "meanwhile") await device.delete(Id);
  else await device.save(LINE, { Id, ZAVAZ__Work_Description__c: "Bring wax" });
  await (await Office.open(org)).change(LINE, { Id, ZAVAZ__Work_Description__c: "Bring oil" });
  if (when !== "meanwhile") {
    await sync();
    passSeconds();
    await sync();
    await device.delete(Id);
  }
  // The second sync checks that an unanswered question is neither repeated nor taken for consent.
  for (let times = 0; times < 2; times++) await sync();
  expect(conflicts()).toEqual([{ Id, operation: "delete", error_type: "conflict", override_flag: "" }]);
  const question = () => device.read("SELECT error_message FROM ClientSyncConflict");
  expect(question()).toEqual([{ error_message: expect.stringContaining("WD-00000001") }]);
  const error_message = "Jemand hat WD-00000001 geändert"; // as stored before the technician chose another language
  device.device.run(`UPDATE ClientSyncConflict SET error_message = '${error_message}'`);
  // A sync must leave the stored wording of an open question alone.
  await sync();
  expect(question()).toEqual([{ error_message }]);
  decide("CLIENT_OVERRIDE");
  passSeconds();
  // The technician agreed to delete "Bring oil", not "Bring more oil". A change after the decision
  // makes it void, so the question has to come back with an empty `override_flag`.
  await (await Office.open(org)).change(LINE, { Id, ZAVAZ__Work_Description__c: "Bring more oil" });
  await sync();
  expect(conflicts()).toEqual([{ Id, operation: "delete", error_type: "conflict", override_flag: "" }]);
  decide(decision);
  await sync();
  const { body } = await office.get(`/services/data/v60.0/sobjects/${LINE}/${Id}`);
  // After a deletion the org's answer has no such field, hence undefined. Otherwise the office's
  // latest text stays there, and the device must get the line back with that same text.
  expect(body["ZAVAZ__Work_Description__c"]).toBe(text);
  expect(device.read(`SELECT ZAVAZ__Work_Description__c AS text FROM ${LINE} WHERE Id = '${Id}'`)).toEqual(
    text ? [{ text }] : [],
  );
  expect([...conflicts(), ...unsent()]).toEqual([]);
});

// What counts is whether the device had received the other person's change before the deletion. If
// it had, the technician deleted what they could see, and no question is due.
it.each([
  { theirs: "before the last sync, which didn't tell of it", isTold: false, asked: 1 },
  { theirs: "while the last sync ran, which has brought it", isTold: true, asked: 0 },
])("asks before a deletion about what somebody else has changed $theirs: $asked", async ({ isTold, asked }) => {
  const Id = "a0L000000000001EAA";
  const sync = () => device.sync(undefined, "ONECALLSYNC", { USER_INFO: { UserId: "005000000000001AAA" } });
  await (await Office.open(org)).change(LINE, { Id, ZAVAZ__Work_Description__c: "Bring oil" });
  if (isTold) await sync();
  else device.device.run("UPDATE ClientCache SET value = datetime(value, '+1 day') WHERE key LIKE 'LAST_SYNC_TIME%'");
  await device.delete(Id);
  await sync();
  expect(conflicts()).toHaveLength(asked);
});

// Each text names a statement at which the device's database fails during the check. Without a
// reliable answer, the sync must report failure and leave the record at the org rather than delete
// it unasked.
it.each([
  "SELECT Id, old_values FROM ClientSyncLog WHERE operation = 'delete'",
  "INSERT INTO `ClientSyncConflict`",
  "SELECT * FROM ClientSyncConflict WHERE operation = 'delete'",
])("deletes nothing that somebody else has changed where the device fails at %s", async (refused) => {
  const change = { Id: "a0L000000000001EAA", ZAVAZ__Work_Description__c: "Bring oil" };
  await device.delete(change.Id);
  await (await Office.open(org)).change(LINE, change);
  // Set after the deletion and the office's change, so that the failure hits the sync and not the
  // preparation.
  device.device.refused = refused;
  const hasSucceeded = await device.sync(undefined, "ONECALLSYNC", { USER_INFO: { UserId: "005000000000001AAA" } });
  expect((await office.get(`/services/data/v60.0/sobjects/${LINE}/${change.Id}`)).body).toMatchObject(change);
  expect(hasSucceeded).toBe(false);
});

it("asks nothing about a deletion that the org refuses since somebody else has deleted the record, too", async () => {
  const Id = "a0L000000000001EAA";
  await device.delete(Id);
  await (await Office.open(org)).delete(LINE, Id);
  // Refuses just one removal; later calls reach the real method again. As the record is gone at
  // the org anyway, the refusal means that the technician's wish is already fulfilled.
  vi.spyOn(Crm.prototype, "remove").mockImplementationOnce(() => {
    throw new Refusal(400, "ENTITY_IS_DELETED, entity is deleted");
  });
  await device.sync();
  expect([...conflicts(), ...unsent()]).toEqual([]);
});
