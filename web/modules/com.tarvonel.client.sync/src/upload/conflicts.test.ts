/*
 * Lets the technician's device and other people change the same records at a shared test org, and
 * checks who wins, when the technician is asked, and that nothing gets overwritten unasked. Most
 * tests follow one path: edits on both sides, a sync that finds the dispute, perhaps a decision,
 * and another sync that carries it out. The outcome is read in three places: the order at the org,
 * the conflicts on the device, and the log of what is still unsent. The order of calls matters,
 * since a decision does nothing at the org until the next sync. A test that starts a second device
 * also has to take up the first one again before it goes on with it.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { Deferred } from "#lib/utils";
import { ask } from "#modules/com.tarvonel.client.mvc/src/testing/ask";
import { UpdateConflict } from "#modules/com.tarvonel.client.offline.sal.model/src/toolspagesoperations";
import { Data, SyncData } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { CHANGED } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/notices";
import { passSeconds } from "#org/crm/times";
import { SYNCS, UPLOAD } from "../syncs.ts";
import { Office } from "../testing/office.ts";
import {
  changeAnswers,
  conflicts,
  decide,
  device,
  duringSync,
  KNOWN,
  office,
  ordersAtOrg,
  ordersHere,
  org,
  typeAndGiveUpDuringSync,
  unsent,
} from "./testing/org-and-device.ts";
import { CUSTOMER, LINE, ORDER, WorkingDevice } from "./testing/working-device.ts";

// With `spy`, vitest keeps the module's real behaviour and only wraps its exports, so that single
// calls can be watched or replaced.
vi.mock(import("../sync-step/user-info.ts"), { spy: true });

// The title text also steers the test: "deleted" makes the technician's change a deletion, and
// "wrong" makes the first sync fail instead of meeting a colleague's change. Rewording a case can
// therefore change what it tests.
it.each(["what was wrong before", "an earlier change of theirs", "an earlier change of what they have deleted"])(
  "asks about others' changes that a sync finds while the technician still looks at %s",
  async (shown) => {
    const other = await Office.open(org);
    if (shown.includes("deleted")) await device.delete(KNOWN);
    else await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Oslo" });
    if (shown.includes("wrong")) org.switches.mishaps.push({ kind: "trigger fails", on: "Oslo", times: 2 });
    else await other.change(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Hamar" });
    await device.sync();
    // This row is read before the second change by others and kept, so it stands for the page that
    // the technician still looks at when the next sync has already found Bergen.
    const [record] = device.read<{ local_id: number; Id: string }>("SELECT * FROM ClientSyncConflict");
    await other.change(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Bergen" });
    await device.sync();
    // The decision is about an outdated row, so the answer is null and nothing is stored. The sync
    // after it proves this: a stored override would have gone up and replaced Bergen.
    expect(await ask(UpdateConflict, { action: "CLIENT_OVERRIDE", record: record! })).toBe(null);
    await device.sync();
    expect(conflicts()).toMatchObject([{ error_type: "conflict", override_flag: "" }]);
    expect(await ordersAtOrg(`Id = '${KNOWN}'`)).toMatchObject([{ city: "Bergen" }]);
  },
);

describe("when two devices have changed the same record", () => {
  let other: WorkingDevice;

  // Both devices edit before either of them uploads, and the other one syncs first. So each test
  // below starts with one open conflict about the city: Oslo here, Bergen at the org. The visit
  // note was typed by the other device alone and is not disputed.
  beforeEach(async () => {
    other = await WorkingDevice.start(org, "phone");
    await other.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Bergen", ZAVAZ__Visit_Note__c: "Use the gate" });
    await device.takeUp();
    await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Oslo" });
    await other.takeUp();
    await other.sync();
    await device.takeUp();
    await device.sync();
  });
  afterEach(() => other.stop());

  // Without a decision both sides keep their city, and conflict and edit both wait. Insisting
  // brings Oslo to the org, giving up brings Bergen to the device, and either one empties both
  // lists. The note has to survive in all three cases, since the technician has not typed one.
  it.each([
    { decision: "", here: "Oslo", there: "Bergen", isOpen: true },
    { decision: "CLIENT_OVERRIDE", here: "Oslo", there: "Oslo", isOpen: false },
    { decision: "SERVER_OVERRIDE", here: "Bergen", there: "Bergen", isOpen: false },
  ])("the technician's word counts: '$decision'", async ({ decision, here, there, isOpen }) => {
    expect(conflicts()).toEqual([{ Id: KNOWN, operation: "update", error_type: "conflict", override_flag: "" }]);
    decide(decision);
    await device.sync();
    expect(ordersHere(`Id = '${KNOWN}'`)).toMatchObject([{ city: here }]);
    expect(await ordersAtOrg(`Id = '${KNOWN}'`)).toMatchObject([{ city: there, note: "Use the gate" }]);
    expect([conflicts().length, unsent().length]).toEqual(isOpen ? [1, 1] : [0, 0]);
  });

  // The open conflict must hold back its own record and no other. The new order and its line go up
  // in the same sync, so the log is left with the disputed order alone.
  it("a new order gets to the server with its lines, also before they have decided", async () => {
    const order = await device.save(ORDER, { ZAVAZ__Company__c: CUSTOMER, ZAVAZ__City__c: "Hamar" });
    await device.save(LINE, { ZAVAZ__Service_Order__c: order, ZAVAZ__Line_Type__c: "Parts" }, order);
    await device.sync();
    expect(unsent()).toEqual([{ Id: KNOWN }]);
  });

  // An override and an ordinary edit of another order share one sync here. Neither may hold up the
  // other, and the sync has to report success.
  it("their word arrives together with other changes", async () => {
    const further = "a0W000000000002EAA";
    await device.save(ORDER, { Id: further, ZAVAZ__City__c: "Moss" });
    decide("CLIENT_OVERRIDE");
    expect(await device.sync()).toBe(true);
    expect(await ordersAtOrg(`Id IN ('${KNOWN}', '${further}')`)).toMatchObject([{ city: "Oslo" }, { city: "Moss" }]);
    expect([...conflicts(), ...unsent()]).toEqual([]);
  });

  // The technician insisted while the city alone was in dispute. Then the office types Ring where
  // the device has Knock, so the word no longer covers everything. Not even Oslo goes up: the
  // record is asked about again with an empty flag, and the second word sends both fields.
  it("a word is about what they have seen: what others type after it is asked about, too", async () => {
    await device.save(ORDER, { Id: KNOWN, ZAVAZ__Visit_Note__c: "Knock" });
    decide("CLIENT_OVERRIDE");
    await (await Office.open(org)).change(ORDER, { Id: KNOWN, ZAVAZ__Visit_Note__c: "Ring" });
    await device.sync();
    expect(await ordersAtOrg(`Id = '${KNOWN}'`)).toMatchObject([{ city: "Bergen", note: "Ring" }]);
    expect(conflicts()).toMatchObject([{ error_type: "conflict", override_flag: "" }]);
    decide("CLIENT_OVERRIDE");
    await device.sync();
    expect(await ordersAtOrg(`Id = '${KNOWN}'`)).toMatchObject([{ city: "Oslo", note: "Knock" }]);
  });

  it("nobody has to decide any more once others have typed the same", async () => {
    device.set("IPAD018_SET016", "true"); // otherwise the org would object to the whole record again
    await (await Office.open(org)).change(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Oslo" });
    await device.sync();
    expect([...conflicts(), ...unsent()]).toEqual([]);
  });

  // There is no decision in this test. Once the technician types Bergen too, nothing is left to
  // dispute, and the sync has to clear both the conflict and the log entry.
  it("nobody has to decide any more once the technician has typed what the others have", async () => {
    passSeconds(5);
    await device.sync();
    await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Bergen" });
    await device.sync();
    expect([...conflicts(), ...unsent()]).toEqual([]);
  });

  // The conflict is about the city, where both now say Bergen. The new note differs from the org's
  // "Use the gate", but it is an ordinary edit made after the dispute was found: it goes up and
  // must not keep the question open.
  it("nobody has to decide any more once both agree on the disputed field, whatever else the technician has typed", async () => {
    device.set("IPAD018_SET016", "true");
    await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Bergen", ZAVAZ__Visit_Note__c: "Knock" });
    passSeconds(5);
    await device.sync();
    expect(await ordersAtOrg(`Id = '${KNOWN}'`)).toMatchObject([{ city: "Bergen", note: "Knock" }]);
    expect([...conflicts(), ...unsent()]).toEqual([]);
  });

  // With `disputed` empty, the device can't tell which fields the question was about. The note
  // first differs (Ring against Knock) and then agrees, but that proves nothing about the city, so
  // the conflict has to stay and Bergen must not be overwritten.
  it("a question about unknown fields stays, even if both agree on another field later", async () => {
    device.device.run("UPDATE ClientSyncConflict SET disputed = ''"); // as an earlier version has stored it
    await (await Office.open(org)).change(ORDER, { Id: KNOWN, ZAVAZ__Visit_Note__c: "Knock" });
    await device.save(ORDER, { Id: KNOWN, ZAVAZ__Visit_Note__c: "Ring" });
    await device.sync();
    await device.save(ORDER, { Id: KNOWN, ZAVAZ__Visit_Note__c: "Knock" });
    await device.sync();
    expect(conflicts()).toMatchObject([{ error_type: "conflict", override_flag: "" }]);
    expect(await ordersAtOrg(`Id = '${KNOWN}'`)).toMatchObject([{ city: "Bergen" }]);
  });

  // Agreeing on the city ends the conflict, but the device's older copy of the order must not
  // travel along: the note Ring, typed by the office in the meantime, has to stand on both sides.
  it("nothing that others have typed meanwhile is lost where the technician agrees with them", async () => {
    await (await Office.open(org)).change(ORDER, { Id: KNOWN, ZAVAZ__Visit_Note__c: "Ring" });
    passSeconds(5);
    await device.sync();
    await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Bergen" });
    await device.sync();
    const agreed = [{ city: "Bergen", note: "Ring" }];
    expect([ordersHere(`Id = '${KNOWN}'`), await ordersAtOrg(`Id = '${KNOWN}'`)]).toMatchObject([agreed, agreed]);
    expect([...conflicts(), ...unsent()]).toEqual([]);
  });

  // The change of mind comes while a sync is already carrying out the first word. It has to be
  // turned down with null, or the technician would believe they had given up although Oslo reaches
  // the org.
  it("a word that comes too late isn't taken for given", async () => {
    decide("CLIENT_OVERRIDE");
    const [record] = device.read<{ local_id: number; Id: string }>("SELECT * FROM ClientSyncConflict");
    const changeMind = () => ask(UpdateConflict, { action: "SERVER_OVERRIDE", record: record! });
    await duringSync(async () => expect(await changeMind()).toBe(null));
    expect(await ordersAtOrg(`Id = '${KNOWN}'`)).toMatchObject([{ city: "Oslo" }]);
  });

  // The org takes Oslo, but the device doesn't learn of it, and then the office types Narvik.
  // Simply repeating the override would wipe out Narvik, which the technician hasn't seen. So
  // Narvik must stay and a new question must come, whether the same sync tries again or a new one
  // does after a restart.
  it.each([
    { repeated: "in the same sync", isRestarted: false },
    { repeated: "after a restart", isRestarted: true },
  ])("a word whose answer got lost counts for what they have seen: repeated $repeated", async ({ isRestarted }) => {
    const { technician } = device.device;
    const { post } = technician;
    const goneOn = new Deferred();
    // The wrapper has to be in place before the sync starts. It changes the city at the very
    // moment the answer fails, before the device can repeat anything, and throws the same error
    // on, so that the sync handles the loss as it would without the wrapper.
    technician.post = async <Body>(...request: Parameters<typeof post>) => {
      try {
        return await post<Body>(...request);
      } catch (lost) {
        await (await Office.open(org)).change(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Narvik" });
        // This stops the running sync from repeating its request before the restart, which would
        // turn this case into the other one.
        if (isRestarted) device.device.requestsLeft = 0;
        goneOn.resolve();
        throw lost;
      }
    };
    decide("CLIENT_OVERRIDE");
    org.switches.mishaps.push({ kind: "answer lost", on: "Oslo", times: 1 });
    // The promise is kept instead of awaited: in the restart case the test goes on as soon as the
    // answer is lost, and leaves this sync behind.
    const sync = device.sync();
    await goneOn;
    if (isRestarted) {
      await device.restart();
      await device.takeUp();
      await device.sync();
    } else await sync;
    expect(await ordersAtOrg(`Id = '${KNOWN}'`)).toMatchObject([{ city: "Narvik" }]);
    expect(conflicts()).toMatchObject([{ error_type: "conflict", override_flag: "" }]);
    decide("CLIENT_OVERRIDE");
    await device.sync();
    expect(await ordersAtOrg(`Id = '${KNOWN}'`)).toMatchObject([{ city: "Oslo", note: "Use the gate" }]);
    expect([...conflicts(), ...unsent()]).toEqual([]);
  });

  // This is the counterpart to the lost answer above: here nobody types anything in between. The
  // device must then not take its own Oslo at the org for somebody else's change and ask a second
  // time.
  it.each(["cut", "answer lost"] as const)("a word is asked for once, though its sync ends early: %s", async (kind) => {
    device.set("IPAD018_SET016", "true"); // otherwise the org would compare only the times of changes
    decide("CLIENT_OVERRIDE");
    org.switches.mishaps.push({ kind, on: "Oslo" });
    void device.sync();
    // The restart has to come after the change is marked as sent and before its outcome is known.
    // The sync may not end by itself, so the test watches the log instead of awaiting it.
    await expect.poll(() => device.read("SELECT Id FROM ClientSyncLog WHERE sent = 'true'")).toHaveLength(1);
    await device.restart();
    // The mishap was set without a number of times, so it is removed before the second sync, which
    // has to run undisturbed.
    org.switches.mishaps.length = 0;
    await device.takeUp();
    await device.sync();
    expect(await ordersAtOrg(`Id = '${KNOWN}'`)).toMatchObject([{ city: "Oslo" }]);
    expect([...conflicts(), ...unsent()]).toEqual([]);
  });

  it("what is typed before a decision to give up goes with it, also while a sync runs", async () => {
    await typeAndGiveUpDuringSync();
    expect(ordersHere(`Id = '${KNOWN}'`)).toMatchObject([{ city: "Bergen" }]);
    expect([...conflicts(), ...unsent()]).toEqual([]);
  });

  // The note was typed after the technician gave up, so that decision doesn't cover it. The record
  // isn't split: the city stays Oslo on the device as well, and the whole question is put again.
  it("what is typed after a decision to give up is not given up with it", async () => {
    decide("SERVER_OVERRIDE");
    await device.save(ORDER, { Id: KNOWN, ZAVAZ__Visit_Note__c: "Ring twice" });
    await device.sync();
    expect(ordersHere(`Id = '${KNOWN}'`)).toMatchObject([{ city: "Oslo", note: "Ring twice" }]);
    expect(conflicts()).toMatchObject([{ error_type: "conflict", override_flag: "" }]);
  });
});

// The technician edits the end alone, while the office moves both times to 2099. Sending only the
// end would leave an appointment that starts in 2099 and ends long before. So the planned start
// has to go up together with the insisted end.
it("an appointment that the office has moved doesn't end before it begins when the technician insists on its end", async () => {
  const Id = "00U000000000004EAA";
  const ends = "StartDateTime, EndDateTime";
  const [planned] = device.read<Record<string, string>>(`SELECT ${ends} FROM Event WHERE Id = '${Id}'`);
  // Only the seconds change, say from 10:00:00 to 10:00:59. That is enough to count as an edit,
  // and the end stays after the planned start.
  const EndDateTime = planned!["EndDateTime"]!.replace(/:..$/, ":59");
  await device.save("Event", { Id, EndDateTime });
  const moved = { StartDateTime: "2099-01-01 08:00:00", EndDateTime: "2099-01-01 09:00:00" };
  await (await Office.open(org)).change("Event", { Id, ...moved });
  await device.sync();
  decide("CLIENT_OVERRIDE");
  await device.sync();
  const [event] = await office.query(`SELECT ${ends} FROM Event WHERE Id = '${Id}'`);
  // The device stores times with a space, the org answers in its own format: "2099-01-01 08:00:00"
  // becomes "2099-01-01T08:00:00.000+0000".
  const [start, end] = [planned!["StartDateTime"]!, EndDateTime].map((time) => `${time.replace(" ", "T")}.000+0000`);
  expect(event).toMatchObject({ StartDateTime: start, EndDateTime: end });
});

// The record is read before the sync, so its old city is outdated when Oslo is written. What
// counts is the value that the technician saw: Bergen typed by others is a dispute, the same Oslo
// is not, and neither is a change of another field.
it.each([
  { theirs: { ZAVAZ__City__c: "Bergen" }, there: { city: "Bergen" }, isAsked: true },
  { theirs: { ZAVAZ__City__c: "Oslo" }, there: { city: "Oslo" }, isAsked: false },
  { theirs: { ZAVAZ__Visit_Note__c: "Ring twice" }, there: { city: "Oslo", note: "Ring twice" }, isAsked: false },
])("asks where a sync brings $theirs before a record read earlier is saved", async (example) => {
  device.set("IPAD018_SET016", "true"); // the org judges by the fields, and not by the time
  const record = await Data.getRecord({ Id: KNOWN });
  await (await Office.open(org)).change(ORDER, { Id: KNOWN, ...example.theirs });
  await device.sync();
  record.setValue("City", "Oslo");
  // There may be no change to write, and then an empty list is handed over.
  const { change } = await record.writeRecord();
  await SyncData.writeSyncRecords({ updateRecords: change ? [change] : [] });
  await device.sync();
  expect(await ordersAtOrg(`Id = '${KNOWN}'`)).toMatchObject([example.there]);
  expect(conflicts()).toHaveLength(example.isAsked ? 1 : 0);
  // In the two cases without a conflict there is nothing to decide, so the same ending fits all
  // three: Oslo at the org, and others' note kept.
  decide("CLIENT_OVERRIDE");
  await device.sync();
  expect(await ordersAtOrg(`Id = '${KNOWN}'`)).toMatchObject([{ ...example.there, city: "Oslo" }]);
  expect([...conflicts(), ...unsent()]).toEqual([]);
});

// The page stays open across a sync and doesn't know of the note that has come. Its second save
// must be compared with what the page showed, not with the fresh row on the device; otherwise "Use
// the gate" would overwrite "Ring twice" unasked.
it.each(["known", "new"])(
  "asks where a colleague's word has come while the technician went on with the page of a %s order",
  async (kind) => {
    device.set("IPAD018_SET016", "true");
    const sync = () => device.sync(undefined, "ONECALLSYNC", { USER_INFO: { UserId: "005000000000001AAA" } });
    const opened = kind === "new" ? await device.save(ORDER, { ZAVAZ__Company__c: CUSTOMER }) : KNOWN;
    SyncData.addOpenRecords("page", [opened]);
    const record = await Data.getRecord({ Id: opened });
    if (kind === "new") await sync();
    // A new order got the server's id in the sync above, while the page still holds the local one.
    // The org has to be asked by the server's id; a known order has no other id and keeps its own.
    const Id = SyncData.getOpenRecordRemoteId(opened) ?? opened;
    const save = async (field: string, value: string) => {
      record.setValue(field, value);
      const { change } = await record.writeRecord();
      await SyncData.writeSyncRecords({ updateRecords: [change!] });
    };
    await save("City", "Oslo");
    await (await Office.open(org)).change(ORDER, { Id, ZAVAZ__Visit_Note__c: "Ring twice" });
    await sync();
    await save("Visit_Note", "Use the gate");
    await device.sync();
    SyncData.removeOpenRecords("page");
    expect(await ordersAtOrg(`Id = '${Id}'`)).toMatchObject([{ city: "Oslo", note: "Ring twice" }]);
    expect([conflicts(), unsent()]).toMatchObject([[{ Id, error_type: "conflict" }], [{ Id }]]);
  },
);

// Here the status on the open page is outdated as well, but the technician's own new line caused
// that. Closing the order must not be treated as a dispute with somebody else.
it.each(["known", "new"])(
  "asks nothing on the page of a %s order to which a new line has given its status",
  async (kind) => {
    device.set("IPAD018_SET016", "true");
    const status = "ZAVAZ__Order_Status__c";
    org.ownCode.push(({ object, record, before, crm }) => {
      // Without `before` the line is new, so later changes of lines leave the order's status
      // alone.
      if (object !== LINE || before) return undefined;
      return () => void crm.update(String(record["ZAVAZ__Service_Order__c"]), { [status]: "In Progress" });
    });
    const order = { ZAVAZ__Company__c: CUSTOMER, [status]: "Open" };
    const opened = kind === "new" ? await device.save(ORDER, order) : KNOWN;
    SyncData.addOpenRecords("page", [opened]);
    const record = await Data.getRecord({ Id: opened });
    await device.save(LINE, { ZAVAZ__Service_Order__c: opened, ZAVAZ__Line_Type__c: "Parts" }, opened);
    passSeconds();
    await device.sync(undefined, "ONECALLSYNC", { USER_INFO: { UserId: "005000000000001AAA" } });
    org.ownCode.pop();
    const Id = SyncData.getOpenRecordRemoteId(opened) ?? opened;
    expect(device.read(`SELECT ${status} AS status FROM ${ORDER} WHERE Id = '${Id}'`)).toEqual([
      { status: "In Progress" },
    ]);
    record.setValue("Order_Status", "Closed");
    const { change } = await record.writeRecord();
    await SyncData.writeSyncRecords({ updateRecords: [change!] });
    SyncData.removeOpenRecords("page");
    // No sync follows the last save, so this checks that writing on the device raises no question
    // by itself.
    expect(conflicts()).toEqual([]);
  },
);

// The order now belongs to a colleague, and the device still holds the copy from before. A
// disputed city has to be asked about; an undisputed note may go up, but the outdated city must
// not go with it, even when whole records are sent.
it.each([
  { sent: "changed fields", field: "ZAVAZ__City__c", there: { city: "Bergen" }, asked: 1 },
  { sent: "whole records", field: "ZAVAZ__Visit_Note__c", there: { city: "Bergen", note: "Oslo" }, asked: 0 },
  { sent: "changed fields", field: "ZAVAZ__City__c", there: { city: "Bergen" }, asked: 1, isLate: true },
])("overwrites nothing in an order of which the server tells no more: $sent, $isLate", async (example) => {
  const { sent, field, there, asked, isLate } = example;
  const Id = "a0W000000000014EAA";
  device.set("IPAD018_SET016", String(sent === "changed fields"));
  const COLLEAGUE = "005000000000003AAA";
  await (await Office.open(org)).change(ORDER, { Id, OwnerId: COLLEAGUE, ZAVAZ__City__c: "Bergen" });
  passSeconds();
  await device.sync();
  const save = () => device.save(ORDER, { Id, [field]: "Oslo" });
  // The late edit is made when the running sync first calls this method, so it falls into a sync
  // that has already begun. The mock replaces one call and then gives way to the real method.
  if (isLate) vi.spyOn(SyncData, "logInterruptedWrites").mockImplementationOnce(() => save() as never);
  else await save();
  // The sync ends with the last step of the upload, so that no later step can hide what the upload
  // did. The clone keeps the shared list of steps unchanged.
  await device.sync(structuredClone(SYNCS.ONECALLSYNC!.slice(0, SYNCS.ONECALLSYNC!.indexOf(UPLOAD.at(-1)!) + 1)));
  // The owner is part of the condition because the old copy still names the previous one: an
  // upload that set it back would find no row here.
  expect(await ordersAtOrg(`Id = '${Id}' AND OwnerId = '${COLLEAGUE}'`)).toMatchObject([there]);
  expect(conflicts()).toHaveLength(asked);
});

// Sending or deleting a line makes the org change the order too, so the order looks freshly
// modified because of the technician's own upload. That must not hide the office's Bergen, which
// came before it.
it.each([
  { sent: "changed fields", field: "ZAVAZ__City__c", there: { city: "Bergen" }, asked: 1 },
  { sent: "whole records", field: "ZAVAZ__Visit_Note__c", there: { city: "Bergen", note: "Oslo" }, asked: 0 },
  { sent: "nothing, since the power goes", field: "ZAVAZ__City__c", there: { city: "Bergen" }, asked: 1 },
  { sent: "a deletion", field: "ZAVAZ__City__c", there: { city: "Bergen" }, asked: 1 },
])(
  "overwrites nothing in an order that the org's own code has changed for one of its lines: $sent",
  async (example) => {
    const { sent, field, there, asked } = example;
    device.set("IPAD018_SET016", String(sent !== "whole records"));
    org.ownCode.push(({ object, crm }) => {
      return object === LINE ? () => void crm.update(KNOWN, { ZAVAZ__Street__c: "Storgata 1" }) : undefined;
    });
    await (await Office.open(org)).change(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Bergen" });
    await device.save(ORDER, { Id: KNOWN, [field]: "Oslo" });
    if (sent === "a deletion") await device.delete("a0L000000000001EAA", KNOWN);
    else await device.save(LINE, { ZAVAZ__Service_Order__c: KNOWN, ZAVAZ__Line_Type__c: "Parts" }, KNOWN);
    if (sent.startsWith("nothing")) {
      device.device.refused = CHANGED; // the order has come, but nobody is asked yet
      await device.sync();
      device.device.refused = undefined;
      await device.restart();
      await device.takeUp();
    }
    await device.sync();
    expect(await ordersAtOrg(`Id = '${KNOWN}'`)).toMatchObject([there]);
    expect(conflicts()).toHaveLength(asked);
  },
);

// With the row gone from the device, a save has nothing there to compare with. Only the typed city
// may go up: the page read the order before the other device's note arrived, and sending all its
// fields would erase that note.
it("sends only what was typed of a record that a purge has removed while it was open", async () => {
  const record = await Data.getRecord({ Id: KNOWN });
  const other = await WorkingDevice.start(org, "phone");
  await other.save(ORDER, { Id: KNOWN, ZAVAZ__Visit_Note__c: "Use the gate" });
  await other.sync();
  other.stop();
  await device.takeUp();
  passSeconds();
  await device.sync();
  device.device.run(`DELETE FROM ${ORDER} WHERE Id = '${KNOWN}'`);
  // Two saves in a row check that the second also works without the row; the last city, Oslo, is
  // the one that counts.
  for (const city of ["Moss", "Oslo"]) {
    record.setValue("City", city);
    const { change } = await record.writeRecord();
    await SyncData.writeSyncRecords({ updateRecords: [change!] });
  }
  await device.sync();
  expect(await ordersAtOrg(`Id = '${KNOWN}'`)).toMatchObject([{ city: "Oslo", note: "Use the gate" }]);
});

// The refresh fetches Bergen after "Mine" has been typed over an older copy. If the device then
// took Bergen for the value that the edit began with, "Mine" would go up unasked.
it("asks where the refresh of an order that has gone to a colleague meets an edit of the same field", async () => {
  const [Id, OwnerId] = ["a0W000000000006EAA", "005000000000003AAA"];
  device.set("IPAD018_SET016", "true");
  await (await Office.open(org)).change(ORDER, { Id, OwnerId, ZAVAZ__City__c: "Bergen" });
  passSeconds();
  await device.sync();
  await device.save(ORDER, { Id, ZAVAZ__City__c: "Mine" });
  await device.device.manager.downloadRecordOnDemand({ data: { recordId: Id, objectName: ORDER } });
  await device.sync();
  expect(await ordersAtOrg(`Id = '${Id}' AND OwnerId = '${OwnerId}'`)).toMatchObject([{ city: "Bergen" }]);
  expect(conflicts()).toMatchObject([{ Id, error_type: "conflict" }]);
});

it("keeps a change that the server disputes twice, though it also names the record among those that it has", async () => {
  device.set("IPAD018_SET016", "true"); // otherwise the device would blame the technician's own change of the whole record
  await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Oslo" });
  // The answer names the order twice, as taken and as disputed. The dispute has to count for more:
  // taking the change for sent would drop it from the log, and the technician's Oslo would be
  // lost. The other parts of the answer pass unchanged.
  changeAnswers((parts) => {
    const reason = { key: "Changed by others", valueMap: [{ key: KNOWN }] };
    const valueMap = [
      { key: ORDER, values: [KNOWN] },
      { key: "CONFLICT", valueMap: [reason] },
    ];
    return parts.map((part) => (part.key === "PUT_UPDATE" ? { ...part, lstInternal_Response: [{ valueMap }] } : part));
  });
  await device.sync();
  expect(unsent()).toEqual([{ Id: KNOWN }]);
});

// The first sync leaves an error, not a conflict, since nobody else has touched the order yet. The
// override answers that error and was given without knowledge of Bergen. So it must not carry Oslo
// over it when the corrected order is tried again.
it("notices what others have done since a change was refused, when it is tried again", async () => {
  await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Oslo", ZAVAZ__Company__c: "" });
  await device.sync();
  expect(conflicts()).toMatchObject([{ error_type: "error" }]);
  const other = await WorkingDevice.start(org, "phone");
  await other.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Bergen" });
  await other.sync();
  await device.takeUp();
  await device.save(ORDER, { Id: KNOWN, ZAVAZ__Company__c: CUSTOMER });
  decide("CLIENT_OVERRIDE");
  await device.sync();
  expect(conflicts()).toMatchObject([{ error_type: "conflict", override_flag: "" }]);
  expect(await ordersAtOrg(`Id = '${KNOWN}'`)).toMatchObject([{ city: "Bergen" }]);
  other.stop();
});
