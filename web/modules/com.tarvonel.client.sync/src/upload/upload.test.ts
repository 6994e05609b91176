// takes a minute or more

import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from "vitest";
import { Deferred, KLOR, type Outcome } from "#lib/utils";
import type { Sql } from "#lib/utils/sql";
import { ask } from "#modules/com.tarvonel.client.mvc/src/testing/ask";
import { AttachFile } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import { DeleteEventData } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxeventdeliveryoperations";
import type { AbstractClient } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";
import { UpdateConflict } from "#modules/com.tarvonel.client.offline.sal.model/src/toolspagesoperations";
import { Data, SyncData } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { writeTogether } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/writing/write-together";
import { Draft } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/draft";
import { insertInto, update } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { noteComputedFields } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/computed-fields";
import { CHANGED, DELETED } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/notices";
import { Crm } from "#org/crm/crm";
import { fullId } from "#org/crm/ids";
import { findObject } from "#org/crm/objects";
import { Rights } from "#org/crm/rights";
import { passSeconds } from "#org/crm/times";
import { readData } from "#org/data-files";
import { type Org, startOrg } from "#org/org";
import { Refusal } from "#org/refusal";
import type { Entry } from "#org/service/envelope";
import { allDialects } from "#org/switches/dialects";
import { takeDevice } from "#org/testing/device";
import { signIn, type Visitor } from "#org/testing/visitor";
import { forgetRecentItems, readChanges } from "../sync-step/change-log.ts";
import { runSql } from "../sync-step/device-requests.ts";
import { findConflicts, refreshRecords } from "../sync-step/server-changes.ts";
import { isMergingFields } from "../sync-step/user-info.ts";
import { SYNCS, UPLOAD } from "../syncs.ts";
import { atNextCall } from "../testing/at-next-call.ts";
import { Office } from "../testing/office.ts";
import { speakAnotherLanguage } from "../testing/other-language.ts";
import { USERNAME } from "../testing/sync-device.ts";
import { getDetailedSyncConflicts } from "../utils/conflicts.ts";
import "../upload.ts";
import { SyncPutInsert } from "./put-insert.ts";
import { Visits } from "./testing/visits.ts";
import { CUSTOMER, LINE, ORDER, WorkingDevice } from "./testing/working-device.ts";

// With spy: true Vitest keeps the real functions and wraps the exports in spies, so the modules
// work as usual until a test steps into one call with atNextCall. This holds for calls that come
// from other modules. A test that wants to catch a function of a further module needs a line for
// that module here.
vi.mock(import("../sync-step/change-log.ts"), { spy: true });
vi.mock(import("../sync-step/device-requests.ts"), { spy: true });
vi.mock(import("../sync-step/server-changes.ts"), { spy: true });
vi.mock(import("../sync-step/user-info.ts"), { spy: true });

/**
 * An order that both the org and the device have when a test begins, so edits of it go up as
 * updates. Records made in a test carry a local id, such as a0W_local_1_1, until the server has
 * given them one.
 */
const KNOWN = "a0W000000000001EAA";
/**
 * The devices that most tests use are started without this object. A test about checklists starts
 * a device with it in the list of objects, and otherwise has no table to save to.
 */
const CHECKLIST = "ZAVAZ__Checklist__c";

/**
 * All three are replaced before each test. Helpers such as ordersHere and decide read the variable
 * device when they are called, so a test that puts another device there redirects them as well.
 */
let org: Org;
let office: Visitor;
let device: WorkingDevice;

// The org comes first, since both the visitor and the device sign in to it. A new org for each
// test means that mishaps, own code and changed records that one test leaves there don't reach the
// next.
beforeEach(async () => {
  org = await startOrg();
  office = await signIn(org);
  device = await WorkingDevice.startAtNewOrg(org, "tablet");
});
// The device stops before the org that it talks to. Tests that put another device into the
// variable stop the old one themselves, since this stops just the one that is there at the end.
afterEach(async () => {
  device.stop();
  await org.stop();
});

/**
 * The columns by which tests compare an order here with the same order at the org. Both readers
 * below return this shape, so their results can be held against each other with toEqual.
 */
interface Order {
  Id: string;
  city: string;
  note: string;
}

/**
 * Reads from the device's own database, without a request. The condition goes into the statement
 * as it stands, so texts in it need their quotes, and it may end with ORDER BY or LIMIT as well.
 */
const ordersHere = (where: string) =>
  device.read<Order>(`SELECT Id, ZAVAZ__City__c AS city, ZAVAZ__Visit_Note__c AS note FROM ${ORDER} WHERE ${where}`);

/**
 * Asks the org itself through the office's visitor, so the answer shows what the server has
 * stored, whatever the device believes. The condition is the same kind of text that ordersHere
 * takes.
 */
async function ordersAtOrg(where: string): Promise<Order[]> {
  const q = `SELECT Id, ZAVAZ__City__c, ZAVAZ__Visit_Note__c FROM ${ORDER} WHERE ${where}`;
  const { body } = await office.get<{ records: Record<string, string>[] }>(
    `/services/data/v60.0/query?${new URLSearchParams({ q })}`,
  );
  // An empty field comes as null or not at all, while the device keeps an empty text. Both become
  // "" here, since otherwise an order without a note would differ from its own copy on the device.
  return body.records.map((record) => {
    return { Id: record["Id"]!, city: record["ZAVAZ__City__c"] ?? "", note: record["ZAVAZ__Visit_Note__c"] ?? "" };
  });
}

/**
 * Writes the technician's word straight into the table, for all open questions at once, and past
 * the check in UpdateConflict that may turn a word down. An empty text means that nothing is
 * decided. A test in which just one record is decided has to run its own statement with a
 * condition.
 */
function decide(decision: string): void {
  device.device.run(`UPDATE ClientSyncConflict SET override_flag = '${decision}'`);
}

/** Has somebody work while the upload is on its way, and its answer isn't here yet. */
async function duringSync(work: () => Promise<unknown>): Promise<void> {
  // The function is taken off the technician's connection and put back after the sync, so a
  // wrapper that a test has installed before, such as the one of changeAnswers, stays in effect
  // underneath and sees the request first.
  const { technician } = device.device;
  const { post } = technician;
  let working: Promise<unknown> | undefined;
  // The request goes out first, and the work starts once the org has answered. So the org has
  // already stored the upload when the work begins, while the device still waits for the answer:
  // that is the gap these tests are about.
  technician.post = async (path, body, headers) => {
    const answer = await post<never>(path, body, headers);
    // The assignment with ??= starts the work at the first data sync and not again at later ones.
    // All later requests wait for the same promise, which costs nothing once it is settled.
    // Requests before the first data sync pass without waiting.
    if (String(body).includes('"ONE_CALL_SYNC"')) working ??= work();
    await working;
    return answer;
  };
  await device.sync();
  technician.post = post;
}

/** Has the technician type, and then give the change up, before the sync carries out decisions. */
async function typeAndGiveUpDuringSync(): Promise<void> {
  // The callback stands in for one call of isMergingFields by the step SyncPutUpdate. It doesn't
  // ask the real function, and its false makes the step treat the upload as one of whole records.
  // The edit comes before the decision, so the decision covers it.
  atNextCall(isMergingFields, "SyncPutUpdate", async () => {
    await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Moss" });
    decide("SERVER_OVERRIDE");
    return false;
  });
  await device.sync();
}

/**
 * Four columns and no more, because many tests compare the rows with toEqual. A further column
 * here would break them all. Tests that need the message or the disputed fields read the table
 * themselves.
 */
const conflicts = () => device.read("SELECT Id, operation, error_type, override_flag FROM ClientSyncConflict");
/**
 * Work waits in two tables: ClientSyncLog has what goes up next, and ClientSuccSyncLog what was
 * saved while an earlier change of the record was on its way. UNION ALL keeps duplicates, so a
 * record that stands in both counts twice, and an empty result means that nothing waits anywhere.
 */
const unsent = () => device.read("SELECT Id FROM ClientSyncLog UNION ALL SELECT Id FROM ClientSuccSyncLog");

it("understands the org whatever form its answers have, and however little they hold", async () => {
  org.switches.dialects = allDialects;
  // Two records fit on a page, and the test handles three lines and four orders. So the device has
  // to ask for further pages, and a reader that stops after the first one would lose records.
  org.switches.pageSize = 2;
  const [made, line] = [await device.save(ORDER, { ZAVAZ__Company__c: CUSTOMER, ZAVAZ__City__c: "Moss" }), LINE];
  for (const ZAVAZ__Line_Type__c of ["Parts", "Labor", "Travel"]) {
    await device.save(line, { ZAVAZ__Service_Order__c: made, ZAVAZ__Line_Type__c }, made);
  }
  // The three orders are read from the device, so they are known to the server, too. With the new
  // order that makes four changed orders, while the line deleted below adds a deletion to the same
  // sync.
  const known = ordersHere(`Id <> '${made}' ORDER BY Id LIMIT 3`).map(({ Id }) => Id);
  for (const Id of known) await device.save(ORDER, { Id, ZAVAZ__City__c: "Moss" });
  const [gone] = device.read<Order>(`SELECT Id FROM ${line} ORDER BY Id`);
  await device.delete(gone!.Id);
  expect([await device.sync(), unsent(), conflicts()]).toEqual([true, [], []]);
  // The new order and the three known ones.
  expect(ordersHere("ZAVAZ__City__c = 'Moss'")).toHaveLength(4);
  // Finds the three new lines by way of their order. They appear in this result just if their
  // reference has been changed from the local id to the id under which the order is stored now.
  // Lines of the three known orders are left out, since those have had lines before.
  expect(
    device.read(`SELECT Id FROM ${line} WHERE ZAVAZ__Service_Order__c NOT IN ('${known.join("', '")}')
    AND ZAVAZ__Service_Order__c IN (SELECT Id FROM ${ORDER} WHERE ZAVAZ__City__c = 'Moss')`),
  ).toHaveLength(3);
});

// Two shapes of refusal that don't say which of the sent records is meant. The first blames KNOWN,
// which isn't among the new records at all, and the second has no list. In both cases the device
// has to conclude from its own request what was refused.
it.each([
  ["only names another one", { valueMap: [{ key: "ERROR", valueMap: [{ key: "Locked", values: [KNOWN] }] }] }],
  ["has taken none of them", { success: false, message: "Locked", valueMap: null }],
])("says which new records the org has refused, also when it %s", async (_, refusal) => {
  const { technician } = device.device;
  const { post } = technician;
  technician.post = async (path, body, headers) => {
    const answer = await post<{ valueMap?: Entry[] }>(path, body, headers);
    const inserts = answer.body.valueMap?.find(({ key }) => key === "PUT_INSERT");
    // The org has done its work by now. What is exchanged is just the part of the answer about new
    // records, so the rest of the sync sees an ordinary answer.
    if (inserts) inserts.lstInternal_Response = [refusal as never];
    return answer as never;
  };
  const Id = await device.save(ORDER, { ZAVAZ__Company__c: CUSTOMER });
  await device.save(ORDER, { ZAVAZ__Company__c: CUSTOMER, ZAVAZ__City__c: "Oslo" });
  // the org fails over both together, and is busy when it gets the second one alone
  org.switches.mishaps.push({ kind: "service fails", on: "Oslo", times: 1 }, { kind: "busy", on: "Oslo" });
  await device.sync();
  // The first order, sent by itself, has met with the refusal, and is blamed. About the second the
  // org has said nothing but that it is busy, so no question may stand there for it: the change
  // simply waits for another sync.
  expect(conflicts()).toEqual([{ Id, operation: "insert", error_type: "error", override_flag: "" }]);
});

// In all three cases a row already stands in the table when the next sync finds something new
// about the same record. The row on the screen is then older than the one stored, and a word about
// the old one must not count for the new one.
it.each(["what was wrong before", "an earlier change of theirs", "an earlier change of what they have deleted"])(
  "asks about others' changes that a sync finds while the technician still looks at %s",
  async (shown) => {
    const other = await Office.open(org);
    if (shown.includes("deleted")) await device.delete(KNOWN);
    else await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Oslo" });
    if (shown.includes("wrong")) org.switches.mishaps.push({ kind: "trigger fails", on: "Oslo", times: 2 });
    else await other.change(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Hamar" });
    await device.sync();
    // The row as the screen shows it. It is read before the second sync, and handed to
    // UpdateConflict after it, just as a technician would press a button on a page that hasn't
    // been drawn again.
    const [record] = device.read<{ local_id: number; Id: string }>("SELECT * FROM ClientSyncConflict");
    await other.change(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Bergen" });
    await device.sync();
    // The answer null says that the word hasn't been taken: the question has changed since the row
    // was read. If it were taken, the next sync would overwrite "Bergen", which the technician
    // hasn't seen.
    expect(await ask(UpdateConflict, { action: "CLIENT_OVERRIDE", record: record! })).toBe(null);
    await device.sync();
    expect(conflicts()).toMatchObject([{ error_type: "conflict", override_flag: "" }]);
    expect(await ordersAtOrg(`Id = '${KNOWN}'`)).toMatchObject([{ city: "Bergen" }]);
  },
);

// The failure occurs once, so the second attempt within the same sync goes through. A single
// failure says nothing about the change itself, and hence there is neither a row for the
// technician nor a change left over.
it("blames no single change over which the org stumbles only for a moment", async () => {
  org.switches.mishaps.push({ kind: "service fails", on: "Oslo", times: 1 });
  await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Oslo" });
  expect(await device.sync()).toBe(true);
  expect([...conflicts(), ...unsent()]).toEqual([]);
});

// Without a number of times the mishap goes on for as long as "Oslo" is sent. The correction to
// "Moss" no longer meets it. No decision is set in between: saving the record again is enough for
// another attempt, and the old refusal has to go with it.
it("sends a change that the office has refused by itself once it is corrected", async () => {
  org.switches.mishaps.push({ kind: "trigger fails", on: "Oslo" });
  await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Oslo" });
  await device.sync();
  expect(conflicts()).toMatchObject([{ error_type: "error", override_flag: "" }]);
  await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Moss" });
  await device.sync();
  expect(await ordersAtOrg(`Id = '${KNOWN}'`)).toMatchObject([{ city: "Moss" }]);
  expect([...conflicts(), ...unsent()]).toEqual([]);
});

it.each(["together", "object by object"])(
  "tells of each record that the office has refused, also where several objects have the same reason: listed %s",
  async (how) => {
    // For a new record there is no state before, so this refuses updates and lets inserts pass.
    // Contact and orders get the same reason, which puts records of two objects under one entry of
    // the answer.
    org.ownCode.push(({ before }) => {
      if (before) throw new Refusal(400, "The month is closed");
    });
    if (how === "object by object") changeAnswers((parts) => parts.map(withErrorsApart));
    const [contact] = device.read<{ Id: string }>("SELECT Id FROM Contact");
    await device.save("Contact", { Id: contact!.Id, LastName: "Berg" });
    const orders = [KNOWN, "a0W000000000002EAA"];
    for (const Id of orders) await device.save(ORDER, { Id, ZAVAZ__City__c: "Oslo" });
    await device.sync();
    // toMatchObject compares the length and the order of the two lists as well, so a record
    // without a row, or one with two, fails here. The contact comes first in both forms of the
    // answer.
    expect(conflicts()).toMatchObject([contact!.Id, ...orders].map((Id) => ({ Id, error_type: "error" })));
  },
);

/**
 * Rewrites one part of the answer so that an ERROR entry with the reasons a and b becomes two
 * ERROR entries, one with a and one with b. A reader that takes just the first entry of that name
 * would lose b.
 */
function withErrorsApart(part: Entry & { lstInternal_Response?: Entry[] }): object {
  // Parts without an answer yield undefined here instead of an error, and are returned as they
  // came.
  const { lstInternal_Response: [answer] = [] } = part;
  const apart = (entry: Entry): Entry[] =>
    entry.key === "ERROR" ? entry.valueMap!.map((each) => ({ key: "ERROR", valueMap: [each] })) : [entry];
  return answer ? { ...part, lstInternal_Response: [{ ...answer, valueMap: answer.valueMap?.flatMap(apart) }] } : part;
}

it.each(["known", "new"])(
  "gives up a photo with the %s appointment that is deleted before it has gone up",
  async (age) => {
    // The two ages take different ways: the deletion of a known appointment has to go to the
    // server, while one that was made here has not been there yet. In both cases the photo has
    // lost the record that it belongs to.
    const Id = age === "known" ? "00U000000000001EAA" : await device.save("Event", { Subject: "Measure" });
    device.device.files.picked = { name: "pump.jpg", content: "x" };
    await ask(AttachFile, { recordId: Id });
    await ask(DeleteEventData, { recordId: Id });
    await device.sync();
    // The stored files are part of the comparison. If just the log entry went, the picture itself
    // would stay on the device, with nothing that leads to it.
    expect([...conflicts(), ...unsent(), ...device.device.files]).toEqual([]);
  },
);

describe("when two devices have changed the same record", () => {
  let other: WorkingDevice;

  // Both devices start from the same order. The phone gets to the server first, so when the tablet
  // sends "Oslo", the org already has "Bergen", and the tablet ends up with one open question.
  // Whenever the other device has been at work in between, takeUp comes before the next step.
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

  // Without a word both sides keep their own city, and the row and the change stay. Either word
  // clears both. The note was typed on the phone alone and isn't disputed, so it has to survive in
  // all three cases, also where the tablet wins.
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

  // The open question concerns KNOWN alone. The new order and its line don't refer to it, so they
  // must not be held back with it: afterwards KNOWN is the one record that still waits.
  it("a new order gets to the server with its lines, also before they have decided", async () => {
    const order = await device.save(ORDER, { ZAVAZ__Company__c: CUSTOMER, ZAVAZ__City__c: "Hamar" });
    await device.save(LINE, { ZAVAZ__Service_Order__c: order, ZAVAZ__Line_Type__c: "Parts" }, order);
    await device.sync();
    expect(unsent()).toEqual([{ Id: KNOWN }]);
  });

  // The word and an ordinary edit of another order go up in one sync. Neither may hold up the
  // other, nor may the word be taken to cover the second order.
  it("their word arrives together with other changes", async () => {
    const further = "a0W000000000002EAA";
    await device.save(ORDER, { Id: further, ZAVAZ__City__c: "Moss" });
    decide("CLIENT_OVERRIDE");
    expect(await device.sync()).toBe(true);
    expect(await ordersAtOrg(`Id IN ('${KNOWN}', '${further}')`)).toMatchObject([{ city: "Oslo" }, { city: "Moss" }]);
    expect([...conflicts(), ...unsent()]).toEqual([]);
  });

  // The word is given about "Bergen". Before it goes up, the office writes a note into a field
  // that the technician has changed as well. The whole change is held back, city included, so the
  // org still has "Bergen" and "Ring". The second word has seen both, and then both values go.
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

  // The question was about "Oslo" against "Bergen". When the office writes "Oslo", too, there is
  // nothing left to choose, so the row and the change go without a word from the technician.
  it("nobody has to decide any more once others have typed the same", async () => {
    device.set("IPAD018_SET016", "true"); // otherwise the org would object to the whole record again
    await (await Office.open(org)).change(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Oslo" });
    await device.sync();
    expect([...conflicts(), ...unsent()]).toEqual([]);
  });

  // The same agreement from the other side: here the technician adopts the office's value. The
  // sync in between runs while the question is still open, and must not spoil what follows.
  it("nobody has to decide any more once the technician has typed what the others have", async () => {
    passSeconds(5);
    await device.sync();
    await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Bergen" });
    await device.sync();
    expect([...conflicts(), ...unsent()]).toEqual([]);
  });

  // City and note are saved together, but the dispute was about the city. With "Bergen" on both
  // sides the question falls away, and the note "Knock" goes up as an ordinary change.
  it("nobody has to decide any more once both agree on the disputed field, whatever else the technician has typed", async () => {
    device.set("IPAD018_SET016", "true");
    await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Bergen", ZAVAZ__Visit_Note__c: "Knock" });
    passSeconds(5);
    await device.sync();
    expect(await ordersAtOrg(`Id = '${KNOWN}'`)).toMatchObject([{ city: "Bergen", note: "Knock" }]);
    expect([...conflicts(), ...unsent()]).toEqual([]);
  });

  // With an empty list of disputed fields nobody can tell what the row asks about. The two sides
  // first differ in the note and then agree on it. That settles the note, but proves nothing about
  // the city, so the row has to stay and "Oslo" must not go up.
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

  // The office's "Ring" has reached the device before the technician types "Bergen". When the
  // question is dropped, the old change must not go up with the note as it was before, and the
  // device must keep "Ring" as well.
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

  // The request with CLIENT_OVERRIDE has already been stored by the org when the technician
  // chooses the opposite. UpdateConflict has to answer null, since accepting the new word would
  // promise something that this sync no longer does.
  it("a word that comes too late isn't taken for given", async () => {
    decide("CLIENT_OVERRIDE");
    const [record] = device.read<{ local_id: number; Id: string }>("SELECT * FROM ClientSyncConflict");
    const changeMind = () => ask(UpdateConflict, { action: "SERVER_OVERRIDE", record: record! });
    await duringSync(async () => expect(await changeMind()).toBe(null));
    expect(await ordersAtOrg(`Id = '${KNOWN}'`)).toMatchObject([{ city: "Oslo" }]);
  });

  // The org has stored "Oslo", but the device doesn't learn of it, and then the office writes
  // "Narvik". When the device repeats the request, its word still concerns "Bergen". Sent blindly,
  // it would overwrite a value that the technician has not seen.
  it.each([
    { repeated: "in the same sync", isRestarted: false },
    { repeated: "after a restart", isRestarted: true },
  ])("a word whose answer got lost counts for what they have seen: repeated $repeated", async ({ isRestarted }) => {
    const { technician } = device.device;
    const { post } = technician;
    // Marks the moment in which the answer is lost and the office has gone on. The test waits for
    // it rather than for the sync, which in the case with a restart doesn't come to a regular end.
    const goneOn = new Deferred();
    technician.post = async <Body>(...request: Parameters<typeof post>) => {
      try {
        return await post<Body>(...request);
      } catch (lost) {
        // The office writes before the error is passed on. So "Narvik" is at the org before the
        // device can try again, and the outcome doesn't depend on which of the two is faster.
        await (await Office.open(org)).change(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Narvik" });
        // With no requests left the device is cut off from the server at once, as if it had been
        // switched off. The restart below then begins from what has been written to its database.
        if (isRestarted) device.device.requestsLeft = 0;
        goneOn.resolve();
        throw lost;
      }
    };
    decide("CLIENT_OVERRIDE");
    org.switches.mishaps.push({ kind: "answer lost", on: "Oslo", times: 1 });
    const sync = device.sync();
    await goneOn;
    if (isRestarted) {
      await device.restart();
      await device.takeUp();
      await device.sync();
    } else await sync;
    // The repeated word has been held back, and a fresh question is open. After the second word,
    // which knows of "Narvik", the city is "Oslo", while the phone's note is still there.
    expect(await ordersAtOrg(`Id = '${KNOWN}'`)).toMatchObject([{ city: "Narvik" }]);
    expect(conflicts()).toMatchObject([{ error_type: "conflict", override_flag: "" }]);
    decide("CLIENT_OVERRIDE");
    await device.sync();
    expect(await ordersAtOrg(`Id = '${KNOWN}'`)).toMatchObject([{ city: "Oslo", note: "Use the gate" }]);
    expect([...conflicts(), ...unsent()]).toEqual([]);
  });

  it.each(["cut", "answer lost"] as const)("a word is asked for once, though its sync ends early: %s", async (kind) => {
    device.set("IPAD018_SET016", "true"); // otherwise the org would compare only the times of changes
    decide("CLIENT_OVERRIDE");
    org.switches.mishaps.push({ kind, on: "Oslo" });
    // The sync isn't awaited, since the mishap lasts until the list is emptied below, and keeps it
    // from finishing.
    void device.sync();
    // The mark is written to the log when the change is on its way. Waiting for it makes sure that
    // the restart hits the device between sending and answer, and not before the word was sent at
    // all.
    await expect.poll(() => device.read("SELECT Id FROM ClientSyncLog WHERE sent = 'true'")).toHaveLength(1);
    await device.restart();
    org.switches.mishaps.length = 0;
    await device.takeUp();
    await device.sync();
    expect(await ordersAtOrg(`Id = '${KNOWN}'`)).toMatchObject([{ city: "Oslo" }]);
    // After the restart the device finds a change that is marked as sent and already decided. It
    // has to find out for itself what became of it, and must not put the same question again.
    expect([...conflicts(), ...unsent()]).toEqual([]);
  });

  it("what is typed before a decision to give up goes with it, also while a sync runs", async () => {
    await typeAndGiveUpDuringSync();
    expect(ordersHere(`Id = '${KNOWN}'`)).toMatchObject([{ city: "Bergen" }]);
    expect([...conflicts(), ...unsent()]).toEqual([]);
  });

  // The order of the two steps is the reverse of that in the test before. Saving after the
  // decision withdraws it: "Oslo" is still there beside the new note, and the row is open again,
  // so the technician decides once more about all of it.
  it("what is typed after a decision to give up is not given up with it", async () => {
    decide("SERVER_OVERRIDE");
    await device.save(ORDER, { Id: KNOWN, ZAVAZ__Visit_Note__c: "Ring twice" });
    await device.sync();
    expect(ordersHere(`Id = '${KNOWN}'`)).toMatchObject([{ city: "Oslo", note: "Ring twice" }]);
    expect(conflicts()).toMatchObject([{ error_type: "conflict", override_flag: "" }]);
  });
});

// Start and end belong together. The technician has changed just the end, and the office moves
// both to a far later day. If the end went up alone, the appointment would end long before it
// begins.
it("an appointment that the office has moved doesn't end before it begins when the technician insists on its end", async () => {
  const Id = "00U000000000004EAA";
  const ends = "StartDateTime, EndDateTime";
  const [planned] = device.read<Record<string, string>>(`SELECT ${ends} FROM Event WHERE Id = '${Id}'`);
  // Changes the seconds alone, so 10:00:00 becomes 10:00:59. The end differs from the planned one,
  // and still lies after the planned start.
  const EndDateTime = planned!["EndDateTime"]!.replace(/:..$/, ":59");
  await device.save("Event", { Id, EndDateTime });
  const moved = { StartDateTime: "2099-01-01 08:00:00", EndDateTime: "2099-01-01 09:00:00" };
  await (await Office.open(org)).change("Event", { Id, ...moved });
  await device.sync();
  decide("CLIENT_OVERRIDE");
  await device.sync();
  const [event] = await office.query(`SELECT ${ends} FROM Event WHERE Id = '${Id}'`);
  // The device stores times as "2026-01-05 08:00:00", while the org answers
  // "2026-01-05T08:00:00.000+0000". The expected start is the planned one, although the technician
  // hasn't touched it: it has to go along with the end.
  const [start, end] = [planned!["StartDateTime"]!, EndDateTime].map((time) => `${time.replace(" ", "T")}.000+0000`);
  expect(event).toMatchObject({ StartDateTime: start, EndDateTime: end });
});

// The page has read the record before the sync, so it knows nothing of what the sync brings. The
// same field with another value needs a question, the same field with the same value doesn't, and
// a change to another field is simply joined with the technician's.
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
  const { change } = await record.writeRecord();
  // If the page's value is what the device has by now, writeRecord may find nothing to change and
  // return no change. An empty list is passed on then.
  await SyncData.writeSyncRecords({ updateRecords: change ? [change] : [] });
  await device.sync();
  expect(await ordersAtOrg(`Id = '${KNOWN}'`)).toMatchObject([example.there]);
  expect(conflicts()).toHaveLength(example.isAsked ? 1 : 0);
  decide("CLIENT_OVERRIDE");
  await device.sync();
  // After the decision the city is "Oslo" in all three cases, and a note that the office has
  // written is still there. Where nothing was asked, decide finds no row, and the last sync has
  // nothing to do.
  expect(await ordersAtOrg(`Id = '${KNOWN}'`)).toMatchObject([{ ...example.there, city: "Oslo" }]);
  expect([...conflicts(), ...unsent()]).toEqual([]);
});

// One page object is saved twice, with a sync in between that brings a colleague's note. The page
// still holds the record as it was opened, so its second save would overwrite the note without
// having shown it. For the new order the id changes during this as well.
it.each(["known", "new"])(
  "asks where a colleague's word has come while the technician went on with the page of a %s order",
  async (kind) => {
    device.set("IPAD018_SET016", "true");
    const sync = () => device.sync(undefined, "ONECALLSYNC", { USER_INFO: { UserId: "005000000000001AAA" } });
    const opened = kind === "new" ? await device.save(ORDER, { ZAVAZ__Company__c: CUSTOMER }) : KNOWN;
    // Notes that a page shows this record, which lets the test ask below for the id that the
    // record has got from the server. The entry has to be removed at the end, since it belongs to
    // shared client state and not to the device of this test.
    SyncData.addOpenRecords("page", [opened]);
    const record = await Data.getRecord({ Id: opened });
    if (kind === "new") await sync();
    // For a new order the first sync has replaced the local id, and the colleague knows the new
    // one alone. For KNOWN there is no other id, so the one under which it was opened stays.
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
    // "Oslo" went up before the colleague's note came, and stays. The second save, "Use the gate",
    // meets "Ring twice" and waits for a decision, under the server's id in both cases.
    expect(await ordersAtOrg(`Id = '${Id}'`)).toMatchObject([{ city: "Oslo", note: "Ring twice" }]);
    expect([conflicts(), unsent()]).toMatchObject([[{ Id, error_type: "conflict" }], [{ Id }]]);
  },
);

it.each(["known", "new"])(
  "asks nothing on the page of a %s order to which a new line has given its status",
  async (kind) => {
    device.set("IPAD018_SET016", "true");
    const status = "ZAVAZ__Order_Status__c";
    // Own code as an office may have it: when a new line is stored, the function that it returns
    // gives the order another status. So the order changes at the server because of the
    // technician's own line, and no colleague is involved.
    org.ownCode.push(({ object, record, before, crm }) => {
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
    // The sync has brought the new status to the device while the page still shows the old one.
    // That is the state in which saving could look like a clash with somebody else.
    expect(device.read(`SELECT ${status} AS status FROM ${ORDER} WHERE Id = '${Id}'`)).toEqual([
      { status: "In Progress" },
    ]);
    record.setValue("Order_Status", "Closed");
    const { change } = await record.writeRecord();
    await SyncData.writeSyncRecords({ updateRecords: [change!] });
    SyncData.removeOpenRecords("page");
    // The page goes from its old status to "Closed", while the device has "In Progress" by now.
    // Since this came from the technician's own upload, it must not be put to them as a change by
    // others.
    expect(conflicts()).toEqual([]);
  },
);

// The edit is logged before the restart, and the page opens the order again before the first sync.
// A record that is open on a page must not keep its waiting change from being taken up then.
it("sends what waits for an order that is open again when the first sync after a start comes", async () => {
  await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Oslo" });
  await device.restart();
  await device.takeUp();
  SyncData.addOpenRecords("page", [KNOWN]);
  const hasSucceeded = await device.sync();
  SyncData.removeOpenRecords("page");
  expect([hasSucceeded, ...(await ordersAtOrg(`Id = '${KNOWN}'`))]).toMatchObject([true, { city: "Oslo" }]);
});

/** Changes or deletes a record as somebody at the office does. */
async function sendFromOffice(eventName: "PUT_UPDATE" | "PUT_DELETE", field: Entry): Promise<void> {
  const dispatcher = await takeDevice(org, "dispatch@demo.example", "office");
  // The two events spell this key differently, and the org reads it under the name that belongs to
  // the event. What is passed as field differs, too: a deletion carries the id as value, an update
  // a JSON text under the key CLIENT_OVERRIDE.
  const key = eventName === "PUT_UPDATE" ? "object_name" : "Object_Name";
  const valueMap = [{ key, value: ORDER, valueMap: [{ key: "Fields", valueMap: [field] }] }];
  await dispatcher.sync("ONE_CALL_SYNC", [{ key: eventName, lstInternal_Request: [{ eventName, valueMap }] }]);
}

describe("a record that somebody deletes while the technician changes it", () => {
  // The technician has both changed the order and added a line when the office deletes it. The
  // sync then finds the deletion while work still waits, so the tests begin with an open question
  // and with the order still on the device.
  beforeEach(async () => {
    await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Oslo" });
    await device.save(LINE, { ZAVAZ__Service_Order__c: KNOWN, ZAVAZ__Line_Type__c: "Parts" }, KNOWN);
    await sendFromOffice("PUT_DELETE", { value: KNOWN });
    await device.sync();
  });

  const linesHere = () => device.read(`SELECT Id FROM ${LINE} WHERE ZAVAZ__Service_Order__c = '${KNOWN}'`);

  // The lines are part of the technician's work, so they stay for as long as the question is open.
  // Giving up then takes away the order, its known lines, the new line and all waiting changes
  // together: a line left behind would refer to an order that no longer exists.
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

  // The word to give up covers what was typed before it. The edit to "Moss" comes while that word
  // is being carried out, so the order must not vanish with it, and the question has to be put
  // again.
  it("stays, and they are asked again, when they type on while it is being given up", async () => {
    decide("SERVER_OVERRIDE");
    await duringSync(() => device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Moss" }));
    await device.sync(); // the org tells of the deletion only once, and then refuses the edit
    expect(ordersHere(`Id = '${KNOWN}'`)).toMatchObject([{ city: "Moss" }]);
    expect(conflicts()).toMatchObject([{ Id: KNOWN, override_flag: "" }]);
  });

  // Here the edit comes first and the decision second, though both fall into a running sync. The
  // decision has seen the edit, so nothing of the order may be left.
  it("goes with what they have typed since the sync began, when they give it up after that", async () => {
    await typeAndGiveUpDuringSync();
    expect([...ordersHere(`Id = '${KNOWN}'`), ...conflicts(), ...unsent()]).toEqual([]);
  });

  // Insisting doesn't help where the record no longer exists at the server. The refusal has to
  // come back as an open row, since a row that stayed decided would be sent again and again
  // without the technician hearing of it.
  it("can't be brought back, and the org says so", async () => {
    decide("CLIENT_OVERRIDE");
    await device.sync();
    expect(conflicts()).toMatchObject([{ Id: KNOWN, operation: "update", override_flag: "" }]);
  });
});

it("has no order left that the office has deleted once the technician has typed back what it has refused for that", async () => {
  // The city as the server has it, read before anything is changed. Typing this value back later
  // leaves no difference to send, and that is the special case here: an edit that would bring the
  // deletion to light again doesn't go up.
  const [{ city } = { city: "" }] = await ordersAtOrg(`Id = '${KNOWN}'`);
  await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Oslo" });
  await sendFromOffice("PUT_DELETE", { value: KNOWN });
  await device.sync();
  passSeconds();
  decide("CLIENT_OVERRIDE");
  await device.sync(); // the server tells of a deletion only once
  const refused = { operation: "update", error_type: "error", error_message: "The record is deleted" } as const;
  // Turns the row into a plain refusal that speaks of the deletion in its text alone. The device
  // has been told of the deletion before and won't be told again, so it has to find out in another
  // way that the order is gone.
  device.device.run(update("ClientSyncConflict", refused, { Id: KNOWN }));
  await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: city });
  await device.sync();
  expect([...ordersHere(`Id = '${KNOWN}'`), ...conflicts(), ...unsent()]).toEqual([]);
});

describe("an order that somebody deletes while the technician only adds a line", () => {
  beforeEach(async () => {
    await device.save(LINE, { ZAVAZ__Service_Order__c: KNOWN, ZAVAZ__Work_Description__c: "Bring oil" }, KNOWN);
    await sendFromOffice("PUT_DELETE", { value: KNOWN });
    await device.sync();
  });

  // The question concerns the order, although the technician has changed nothing in it. Without it
  // the line would be lost along with the order, without a word.
  it("stays with that line until they have heard of it", () => {
    expect(conflicts()).toMatchObject([{ Id: KNOWN, error_type: "conflict" }]);
    expect(device.read(`SELECT Id FROM ${LINE} WHERE ZAVAZ__Work_Description__c = 'Bring oil'`)).toHaveLength(1);
  });

  it.each(["CLIENT_OVERRIDE", ""])(
    "keeps what both have made of it since the office restored it, and asks no more (%j)",
    async (decision) => {
      device.set("IPAD018_SET016", "true");
      await device.save(ORDER, { Id: KNOWN, ZAVAZ__Visit_Note__c: "Ring twice" });
      const { find } = Crm.prototype;
      const restored = vi.spyOn(Crm.prototype, "find").mockImplementation(function (this: Crm, id) {
        return { ...find.call(this, id, { withDeleted: true })!, IsDeleted: false };
      });
      // The office's change is written while the order can be found again, so it is stored as that
      // of a living record. After that the spy is removed, and the org goes on with its own
      // function.
      await (await Office.open(org)).change(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Bergen" });
      restored.mockRestore();
      decide(decision);
      // Twice, since the matter has to be settled for good and not come up again in the next sync.
      // With an empty word as well as with CLIENT_OVERRIDE the order ends up with the office's
      // city and the technician's note.
      for (const _ of [1, 2]) await device.sync();
      const whole = { city: "Bergen", note: "Ring twice" };
      const orders = [await ordersAtOrg(`Id = '${KNOWN}'`), ordersHere(`Id = '${KNOWN}'`), conflicts()];
      expect(orders).toMatchObject([[whole], [whole], []]);
    },
  );
});

it("asks nothing more about a new line once they have read that its order is gone", async () => {
  // The org refuses a line when its order can't be found. So there may be two complaints about one
  // event: one about the deleted order, and one about the line that was to be added to it.
  org.ownCode.push(({ object, record, crm }) => {
    if (object === LINE && !crm.find(record[ORDER])) throw new Refusal(400, "ENTITY_IS_DELETED");
  });
  await device.save(LINE, { [ORDER]: KNOWN }, KNOWN);
  await sendFromOffice("PUT_DELETE", { value: KNOWN });
  await device.sync();
  // The word is given for the order alone, unlike in decide, which would cover a row of the line,
  // too. The line has to go with its order, without a word of its own.
  device.device.run(`UPDATE ClientSyncConflict SET override_flag = 'SERVER_OVERRIDE' WHERE Id = '${KNOWN}'`);
  await device.sync();
  expect([...ordersHere(`Id = '${KNOWN}'`), ...conflicts(), ...unsent()]).toEqual([]);
});

// Neither way of working changes the order itself: one leaves a draft of the page's input, the
// other a record that names the order. A device that looks at the order's own log entries alone
// would take the order away, and the work with it.
it.each<[string, () => Promise<unknown>]>([
  ["typed on its page", async () => new Draft(() => `PAGE_INPUT.${KNOWN}.WO_EDIT`).writeAtOnce({ city: "Oslo" })],
  ["answered in its checklist", () => device.save(CHECKLIST, { ZAVAZ__What_Id__c: KNOWN })],
])(
  "keeps an order that somebody deletes until the technician has heard of it, where they have only %s",
  async (_, work) => {
    // The device from beforeEach lacks the checklist's table. The new one takes its place in the
    // shared variable, so that the helpers and the clean-up after the test apply to it.
    device.stop();
    device = await WorkingDevice.start(org, "tablet", [CHECKLIST]);
    await work();
    await sendFromOffice("PUT_DELETE", { value: KNOWN });
    await device.sync();
    // An empty object matches any row, so the first part says that there is exactly one order with
    // this id, whatever its values.
    expect([ordersHere(`Id = '${KNOWN}'`), conflicts()]).toMatchObject([[{}], [{ Id: KNOWN, error_type: "conflict" }]]);
    decide("SERVER_OVERRIDE");
    await device.sync();
    expect([...ordersHere(`Id = '${KNOWN}'`), ...conflicts(), ...unsent()]).toEqual([]);
  },
);

// The draft is the sole reason to keep the order. Two syncs show that the question lasts while the
// draft exists. Once that is discarded, nothing of the technician's is at stake, and the next sync
// clears away the order, its lines and the row without a decision.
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

// A new order that has been completed in the meantime can go up with an earlier status first and
// be completed later. Neither is possible here, since the technician can't change it or no longer
// sees it after the first step. So the last status has to be in the insert.
it.each([
  { rights: "final", count: 1 }, // the technician may make orders, but not change them
  { rights: "private", count: 0 }, // the office gives new orders to others
] as const)("sends a completed new order with its last status where it can't follow: %o", async ({ rights, count }) => {
  // The list of rights is shared data that the org reads, and not a copy. So it is changed in
  // place, and put back in place with splice: a new array would not reach those who hold the old
  // one. onTestFinished does this also when the test fails halfway.
  const list = readData<{ Technician: Record<string, string[]> }>("rights").Technician[rights]!;
  const usual = [...list];
  const endRights = () => void list.splice(0, list.length, ...usual);
  list.push(ORDER);
  onTestFinished(endRights);
  org.ownCode.push(({ object, record, before }) => {
    if (rights === "private" && object === ORDER && !before) record["OwnerId"] = fullId("005#2");
  });
  // The rights have changed since the device of beforeEach was started. A new device takes them up
  // from the start.
  device.stop();
  device = await WorkingDevice.start(org, "tablet");
  const values = { ZAVAZ__Company__c: CUSTOMER, ZAVAZ__Order_Status__c: "Open", ZAVAZ__City__c: "Hamar" };
  const Id = await device.save(ORDER, values);
  if (count > 0) await device.save(LINE, { [ORDER]: Id }, Id);
  await device.save(ORDER, { Id, ZAVAZ__Order_Status__c: "Closed" });
  await device.sync();
  expect([...conflicts(), ...unsent()]).toEqual([]);
  // The rights are given back before the org is asked, so that the answer shows the stored order
  // and isn't narrowed by what this test has withdrawn. Calling it again at the end of the test
  // does no harm, since it restores the same list.
  endRights();
  expect(await ordersAtOrg("ZAVAZ__City__c = 'Hamar' AND ZAVAZ__Order_Status__c = 'Closed'")).toHaveLength(1);
});

// The first attempt sends the order as completed at once, and the office's code refuses just that.
// After the technician insists, the order has to go up with another status and be completed by an
// update, which this code lets pass.
it("completes a new order in a second step where the office has refused to get it completed", async () => {
  org.ownCode.push(({ object, record, before }) => {
    const isCompleted = object === ORDER && !before && record["ZAVAZ__Order_Status__c"] === "Closed";
    if (isCompleted) throw new Refusal(400, "New orders can't be completed");
  });
  const values = { ZAVAZ__Company__c: CUSTOMER, ZAVAZ__Order_Status__c: "Open", ZAVAZ__City__c: "Hamar" };
  const Id = await device.save(ORDER, values);
  await device.save(ORDER, { Id, ZAVAZ__Order_Status__c: "Closed" });
  await device.sync();
  expect(conflicts()).toMatchObject([{ Id, operation: "insert" }]);
  decide("CLIENT_OVERRIDE");
  await device.sync();
  expect([...conflicts(), ...unsent()]).toEqual([]);
  expect(await ordersAtOrg("ZAVAZ__City__c = 'Hamar' AND ZAVAZ__Order_Status__c = 'Closed'")).toHaveLength(1);
});

// The office deletes the order, and the technician edits one of its lines while the answer is on
// its way. The other lines have nothing to lose and go. The edited one stays with a question,
// although the order that it names was deleted.
it("takes away the lines of an order that somebody has deleted, except where something waits for upload", async () => {
  const lines = () => device.read(`SELECT Id FROM ${LINE} WHERE ZAVAZ__Service_Order__c = '${KNOWN}'`);
  const Id = "a0L000000000001EAA";
  expect(lines().length).toBeGreaterThan(1);
  await sendFromOffice("PUT_DELETE", { value: KNOWN });
  await duringSync(() => device.save(LINE, { Id, ZAVAZ__Work_Description__c: "Bring oil" }));
  expect([lines(), conflicts()]).toMatchObject([[{ Id }], [{ Id, operation: "update", override_flag: "" }]]);
});

it.each([
  { name: "that the device doesn't have", target: "a0W000000000092EAA" },
  { name: "that the technician may not see", target: "a0W000000000092EAA", isHidden: true },
  { name: "that has gone to a colleague and is still here", target: "a0W000000000006EAA" },
])("takes a line out of its order when the office has moved it to one $name", async ({ target, isHidden }) => {
  // This name covers the visitor of the outer scope for the length of the test. It can change
  // records as a user at the office, while the other one is used for reading.
  const office = await Office.open(org);
  const lines = `SELECT Id FROM ${LINE} WHERE ${ORDER} = '${KNOWN}'`;
  const [moved, ...others] = device.read<{ Id: string }>(lines);
  await office.change(ORDER, { Id: target, OwnerId: "005000000000003AAA" });
  await office.change(LINE, { Id: moved!.Id, [ORDER]: target });
  const views = vi.spyOn(Rights.prototype, "viewOf");
  onTestFinished(() => views.mockRestore());
  // Hides the target order as well as all records that refer to it. So the moved line disappears
  // from the technician's view altogether, and the device has to conclude from its absence that it
  // no longer belongs to KNOWN.
  if (isHidden) views.mockReturnValue((record) => ![record.Id, record[ORDER]].includes(target));
  const contact = await device.save("Contact", { LastName: "Olsen", AccountId: CUSTOMER });
  await device.save(ORDER, { Id: KNOWN, ZAVAZ__Contact__c: contact }); // goes in a second pass
  const get = vi.spyOn(device.device.technician, "get");
  // Counts the queries about lines by their path. The space is looked for in its encoded form,
  // since that is how the query stands in the address.
  const questions = () => get.mock.calls.filter(([path]) => path.includes(`FROM%20${LINE}`));
  await device.sync();
  expect(questions()).toHaveLength(2);
  if (isHidden) await device.sync(); // until its work has gone up, the order keeps its lines
  expect(device.read(lines)).toEqual(others);
  // The calls so far are forgotten, so that the next count covers one sync alone. With nothing to
  // upload, a single question about the lines has to do: the numbers keep the device from asking
  // more than it needs.
  get.mockClear();
  await device.sync();
  expect(questions()).toHaveLength(1);
});

// Five lines whose sum the device has worked out anew. A value that a formula has made is no work
// of the technician's, so a refusal or a clash over it needs no question. Where something was
// typed, it does.
it("asks nothing about a line that the office has locked or changed, and only a formula has changed here", async () => {
  const [locked, typed, priced] = ["a0L000000000001EAA", "a0L000000000002EAA", "a0L000000000003EAA"] as const;
  const [changed, inHand] = ["a0L000000000004EAA", "a0L000000000005EAA"] as const;
  let refusals = 0;
  const [sum, note] = ["ZAVAZ__Estimated_Line_Total__c", "ZAVAZ__Work_Description__c"] as const;
  org.ownCode.push(({ object, record }) => {
    // The line inHand is refused once: at its first attempt refusals is 0, so the check fails, the
    // counter goes to 1 and the refusal below applies. At the second attempt 1 > 0 holds, and the
    // line is taken.
    if (record.Id === inHand && refusals++ > 0) return;
    if (record.Id !== changed && object === LINE) throw new Refusal(400, "The line has been invoiced");
  });
  // Names the four lines whose sum counts as calculated. The line priced isn't among them, so the
  // same 99 passes there for something that the technician has typed.
  const lines = { [sum]: [locked, typed, changed, inHand] };
  await noteComputedFields({ recordId: KNOWN, processId: "WO_EDIT", values: {}, lines });
  for (const Id of [locked, changed, inHand]) await device.save(LINE, { Id, [sum]: 99 }, KNOWN);
  await device.save(LINE, { Id: typed, [sum]: 99, [note]: "Oil" }, KNOWN);
  await device.save(LINE, { Id: priced, [sum]: 99 }, KNOWN); // in a section whose sums are typed
  await (await Office.open(org)).change(LINE, { Id: changed, [sum]: 400 });
  for (let sync = 0; sync < 2; sync++) {
    await device.sync();
    // Both rows have a typed value behind them: the note in one, the sum in the other. The second
    // round checks that nothing is added or lost when the same lines are refused again.
    expect(conflicts()).toMatchObject([{ Id: typed, override_flag: "" }, { Id: priced }]);
  }
  expect(unsent()).toEqual([{ Id: typed }, { Id: priced }]);
  const sums = `SELECT ${sum} AS sum FROM ${LINE} WHERE Id IN ('${locked}', '${changed}', '${inHand}') ORDER BY Id`;
  // In the order of their ids: the refused line has the server's 37.5 again, the one that the
  // office changed has its 400, and the one that was refused just once has brought its own 99 to
  // the server.
  expect(device.read(sums)).toEqual([{ sum: 37.5 }, { sum: 400 }, { sum: 99 }]);
});

// The page has read the order before the sync removes it. Nothing was waiting at that moment, so
// the order went without a question. Saving afterwards has to bring it back with a row, or the
// text would end in a record that is no longer there.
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
  // Order and line go in one call, as from a page that saves both together. The order comes along
  // unchanged, so the deletion has to be noticed from the new line that names it.
  const requests = [
    { type: ORDER, data },
    { type: LINE, data: line, parentId: KNOWN },
  ];
  await SyncData.writeSyncRecords(await writeTogether({ requests }));
  const lines = () => device.read(`SELECT Id FROM ${LINE} WHERE ${ORDER} = '${KNOWN}'`);
  // The first round looks right after saving, the second after a sync. Both find one order, one
  // line and one question. The order's former lines don't come back, since they went with the
  // deletion.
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
  // Looks at the first statement, whether one or several are passed. It has to be the deletion
  // from the order's table, because the same step also runs other statements, at which the page
  // must not save yet.
  const isTaken = (work: Sql | readonly Sql[]) => /^DELETE FROM \W*ZAVAZ__Service_Order__c/.test(`${[work].flat()[0]}`);
  const save = async () => {
    record.setValue("City", "Oslo");
    const { change } = await record.writeRecord();
    await SyncData.writeSyncRecords({ updateRecords: [change!] });
  };
  const saved = new Promise<void>((resolve) => {
    // Lets the deletion through, and saves before its result is handed back. So the sync still
    // believes that the order is just being removed, while the page has already written it once
    // more.
    const saveNow = (deletion: () => Outcome<object[]>) => {
      const answer = deletion().then((rows) => save().then(() => rows));
      answer.done(() => resolve());
      return answer;
    };
    atNextCall(runSql, "SyncGetDeleteEvents", saveNow as never, isTaken);
  });
  await device.sync();
  // The sync may end without waiting for the page, so the test waits for it before the second
  // sync. What counts is that the edit is neither lost nor left without a question.
  await saved;
  await device.sync();
  expect(ordersHere(`Id = '${KNOWN}'`)).toMatchObject([{ city: "Oslo" }]);
  expect(conflicts()).toMatchObject([{ Id: KNOWN, operation: "update" }]);
});

// A sync that asks for changes since the last time would pass this appointment over, since nothing
// has happened to it. The gap shows just when the server's list is compared with what the device
// has.
it("brings an appointment that the server lists and the device lacks, though it hasn't changed", async () => {
  const where = "WHERE Subject = 'Line rebuild'";
  device.device.run(`DELETE FROM Event ${where}`); // as if it had been too far ahead
  await device.sync();
  expect(device.read(`SELECT Id FROM Event ${where}`)).toHaveLength(1);
});

// The order has gone to a colleague who changed its city, and the device isn't told of it any
// more. An edit of the city has to be asked about. An edit of the note is joined with the
// colleague's city, even though a whole record is sent, whose city is out of date.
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
  // In the late case the edit is saved in place of one call of logInterruptedWrites, so after the
  // sync has begun. A check that was made before that moment would not know of the edit.
  if (isLate) vi.spyOn(SyncData, "logInterruptedWrites").mockImplementationOnce(() => save() as never);
  else await save();
  // The steps of the full sync up to and including the last one of the upload. What comes after
  // might fetch the order again and cover up the result. The steps are cloned, so that the sync
  // works on a list of its own and not on the shared one.
  await device.sync(structuredClone(SYNCS.ONECALLSYNC!.slice(0, SYNCS.ONECALLSYNC!.indexOf(UPLOAD.at(-1)!) + 1)));
  expect(await ordersAtOrg(`Id = '${Id}' AND OwnerId = '${COLLEAGUE}'`)).toMatchObject([there]);
  expect(conflicts()).toHaveLength(asked);
});

// When a line is stored or removed, the org's own code writes the street into the order. That
// happens within the technician's upload, so the order's last change seems to be their own, and
// the colleague's "Bergen" underneath is easily overlooked.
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
      // Statements that contain this message fail, so the question can't be written down. After
      // the restart the device has the colleague's order and its own edit, but no row, and has to
      // notice the clash again.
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

it("keeps what others have written in an order when the power goes before a sync has fetched it", async () => {
  const sync = () => device.sync(undefined, "ONECALLSYNC", { USER_INFO: { UserId: "005000000000001AAA" } });
  const { technician } = device.device;
  const { post } = technician;
  // Cuts the device off at a given point: the change has gone up, and the request that would fetch
  // the order's new state is about to leave. The server then has both sides' values, while the
  // device still has the old city.
  const losePowerInSync = async () => {
    await new Promise<void>((isFetching) => {
      let isSent = false;
      technician.post = async (path, body, headers) => {
        isSent ||= String(body).includes('"PUT_UPDATE"');
        if (isSent && String(body).includes('"TX_FETCH"')) device.device.requestsLeft = 0;
        if (device.device.requestsLeft <= 0) isFetching();
        return post<never>(path, body, headers);
      };
      // This sync doesn't come to an end, so the promise around it settles as soon as no request
      // is left. Then the usual function is put back, and the device starts anew from its
      // database.
      void sync();
    });
    technician.post = post;
    await device.restart();
    await device.takeUp();
  };
  device.set("IPAD018_SET016", "false"); // whole records go up
  await device.save(ORDER, { Id: KNOWN, ZAVAZ__Visit_Note__c: "Ring twice" });
  await (await Office.open(org)).change(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Bergen" });
  await sync();
  decide("CLIENT_OVERRIDE");
  await losePowerInSync();
  // The next edit is of the note alone, but whole records are sent, and the device's copy still
  // has the old city. "Bergen" survives just if the device remembers over the restart that it
  // hasn't fetched the order yet.
  await device.save(ORDER, { Id: KNOWN, ZAVAZ__Visit_Note__c: "Use the gate" });
  await sync();
  expect(await ordersAtOrg(`Id = '${KNOWN}'`)).toMatchObject([{ city: "Bergen", note: "Use the gate" }]);
});

// The third argument makes the order a line of its customer, and it is the parent of a line as
// well. An upload that sends parents and lines apart meets it on both lists, and must not create
// it twice.
it("sends a new order once that was made as a line of its customer and has lines of its own", async () => {
  const order = await device.save(ORDER, { ZAVAZ__Company__c: CUSTOMER, ZAVAZ__City__c: "Selent" }, CUSTOMER);
  await device.save(LINE, { ZAVAZ__Service_Order__c: order, ZAVAZ__Line_Type__c: "Parts" }, order);
  await device.save("Account", { Name: "Old Mill" });
  expect(await device.sync()).toBe(true);
  expect([...conflicts(), ...unsent()]).toEqual([]);
  expect(await ordersAtOrg("ZAVAZ__City__c = 'Selent'")).toHaveLength(1);
});

it("sends what was done on an order before the order itself, which the office may lock once it is completed", async () => {
  const { update } = Crm.prototype;
  const updating = vi.spyOn(Crm.prototype, "update").mockImplementation(function (this: Crm, id, given) {
    // For a line this finds its order. For the order itself the inner lookup yields no reference,
    // so it can still be saved. As soon as the order has the note "Completed", changes to its
    // lines are refused.
    const order = this.find(this.find(id)?.[ORDER]);
    if (order?.["ZAVAZ__Visit_Note__c"] === "Completed") throw new Refusal(400, "The order is completed");
    return update.call(this, id, given);
  });
  // The order is saved first and the line second, so the upload has to turn this sequence around.
  // If the order went first, or were stored before its line, the line would come back as refused.
  await device.save(ORDER, { Id: KNOWN, ZAVAZ__Visit_Note__c: "Completed" });
  await device.save(LINE, { Id: "a0L000000000001EAA", ZAVAZ__Work_Description__c: "Bring oil" }, KNOWN);
  await device.sync();
  updating.mockRestore();
  expect([...conflicts(), ...unsent()]).toEqual([]);
});

it.each([
  { order: "known", isRefused: false, isMerging: true },
  { order: "known", isRefused: false, isMerging: false },
  { order: "known", isRefused: true, isMerging: true },
  { order: "new", isRefused: false, isMerging: true },
  { order: "new", isRefused: false, isMerging: false },
])(
  "completes an order only after all of its lines, and keeps what the org makes of it for them: %o",
  async (example) => {
    const { order, isRefused, isMerging } = example;
    device.set("IPAD018_SET016", String(isMerging));
    const { insert } = Crm.prototype;
    const inserting = vi.spyOn(Crm.prototype, "insert").mockImplementation(function (this: Crm, object, given) {
      if (object !== LINE) return insert.call(this, object, given);
      // Each line that is accepted leaves its trace in the order: the status goes back to "In
      // Progress", and the street gets longer by " and a line". So one can see later how many
      // lines came before the order was completed, and whether the device has overwritten the
      // street.
      const header = this.find(given[ORDER] as string)!;
      if (isRefused || header["ZAVAZ__Order_Status__c"] === "Closed") throw new Refusal(400, "The order is completed");
      const street = `${header["ZAVAZ__Street__c"] ?? ""} and a line`;
      this.update(header.Id, { ZAVAZ__Order_Status__c: "In Progress", ZAVAZ__Street__c: street });
      return insert.call(this, object, given);
    });
    const values = { ZAVAZ__Company__c: CUSTOMER, ZAVAZ__Order_Status__c: "Open", ZAVAZ__City__c: "Hamar" };
    const Id = order === "new" ? await device.save(ORDER, values) : KNOWN;
    const first = await device.save(LINE, { [ORDER]: Id }, Id);
    // The second line refers to the first, and can't go up before that has its id from the server.
    // The order has to wait for both rounds, and not just for the first one.
    await device.save(LINE, { [ORDER]: Id, ZAVAZ__Work_Detail__c: first }); // on a page of its own
    await device.save(ORDER, { Id, ZAVAZ__Order_Status__c: "Closed", ZAVAZ__City__c: "Gjøvik" });
    await device.sync();
    inserting.mockRestore();
    const where = "ZAVAZ__City__c = 'Gjøvik' AND ZAVAZ__Order_Status__c = 'Closed'";
    const [closed] = await office.query(`SELECT ZAVAZ__Street__c FROM ${ORDER} WHERE ${where}`);
    // Splitting a text at a mark gives one piece more than there are marks: with " and a line" in
    // it twice there are three pieces, so 2. For an order that wasn't found the text is empty, and
    // the result 0.
    const lines = String(closed?.["ZAVAZ__Street__c"] ?? "").split(" and a line").length - 1;
    // If the lines are refused, one row is there for the first, while both wait, since the second
    // depends on it. The order is completed nevertheless: a refused line must not hold it up for
    // ever.
    expect([lines, conflicts().length, unsent().length]).toEqual(isRefused ? [0, 1, 2] : [2, 0, 0]);
    expect(closed).toBeDefined();
  },
);

// The page knows the order from before the phone's change, and the purge has taken the row since.
// What the page has read must not serve as a whole record, or its old note would replace "Use the
// gate" at the server.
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
  // Saved twice, because after the first time the log already has an entry. The second city has to
  // take the place of the first there, and still bring no other field along.
  for (const city of ["Moss", "Oslo"]) {
    record.setValue("City", city);
    const { change } = await record.writeRecord();
    await SyncData.writeSyncRecords({ updateRecords: [change!] });
  }
  await device.sync();
  expect(await ordersAtOrg(`Id = '${KNOWN}'`)).toMatchObject([{ city: "Oslo", note: "Use the gate" }]);
});

// The download on demand brings "Bergen" after the technician has typed "Mine". It runs outside
// the upload, so it has to notice the waiting edit, and leave a question instead of letting the
// next sync overwrite the colleague's city.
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

/** Makes the org answer data syncs in another way. */
function changeAnswers(change: (entries: { key: string }[]) => object[]): void {
  // The wrapper stays for the rest of the test. A second one, such as that of duringSync, is put
  // on top of it and gets the changed answer.
  const { technician } = device.device;
  const { post } = technician;
  technician.post = async (path, body, headers) => {
    const answer = await post<{ valueMap: { key: string }[] }>(path, body, headers);
    // Requests other than data syncs pass untouched. The list of parts is replaced as a whole, so
    // a change may add parts, drop them or rewrite them.
    if (String(body).includes('"ONE_CALL_SYNC"')) answer.body.valueMap = change(answer.body.valueMap) as never;
    return answer as never;
  };
}

it.each([LINE, "Contact"])(
  "finds out after a holiday which %s was deleted longer ago than the org can tell",
  async (line) => {
    // Adds contacts to the parts of which an order consists, as a form of the office's might do.
    // So the search has to go by this configuration, and not by a fixed list of objects.
    device.device.run(`INSERT INTO SFProcessComponent (process_id, component_type, object_name, parent_column, layout_id)
    VALUES ('visit', 'TARGET', '${ORDER}', '', ''), ('visit', 'TARGETCHILD', 'Contact', 'AccountId', 'people')`);
    const lines = () => device.read<{ Id: string }>(`SELECT Id FROM ${line}`).map(({ Id }) => Id);
    const [deleted, ...others] = lines();
    await (await Office.open(org)).delete(line, deleted!);
    // Drops what the org says about deletions, while the last sync is set back by 42 days. So the
    // device learns of the deletion neither now nor later, and has to ask about the records that
    // it has.
    changeAnswers((entries) => entries.filter(({ key }) => key !== "GET_DELETE"));
    device.device.run("UPDATE ClientCache SET value = datetime(value, '-42 days') WHERE key LIKE 'LAST_SYNC_TIME%'");
    await device.sync([...structuredClone(UPLOAD), ["SyncFetchUpdatedRecords"]]);
    // Both directions count: the line that was deleted is gone, and none of the others has gone
    // with it.
    expect(lines()).toEqual(expect.arrayContaining(others));
    expect(lines()).not.toContain(deleted);
  },
);

// The org may name the records that are no longer selected by their ids or as a JSON text of
// records. The device has to read both: a form that it overlooked would leave the contact on the
// device.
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

// The criteria drop the order in the same moment in which the technician works on it, by an edit,
// by a new line, or by input that isn't saved yet. The order isn't deleted, so there is nothing to
// ask. It has to stay until the work has gone up.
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
  // splice empties the list, so the first answer that passes here carries the removal, and later
  // ones don't. The work runs after that answer has been made and before the device reads it,
  // since duringSync wraps this function.
  changeAnswers((entries) => [...entries, ...removal.splice(0)]);
  await duringSync(work);
  expect(conflicts()).toEqual([]);
  // The lines were on the list of removals as well, and stay with their order. The second sync
  // then sends the work without a question, and afterwards both sides have the same order.
  expect(device.read(`SELECT Id FROM ${LINE} WHERE Id IN ('${lines.join("', '")}')`)).toHaveLength(lines.length);
  await device.sync();
  expect([...conflicts(), ...unsent()]).toEqual([]);
  expect(await ordersAtOrg(`Id = '${KNOWN}'`)).toEqual(ordersHere(`Id = '${KNOWN}'`));
});

it("sends orders whose record type the office has removed, and leaves the type to the org", async () => {
  const removed = "012000000000099AAA";
  // A request that contains the removed type fails as a whole. So it isn't enough that the device
  // copes with a refusal: the type has to be left out of new and of changed orders alike.
  org.switches.mishaps.push({ kind: "trigger fails", on: removed }); // as the org answers to types that it doesn't know
  await device.save(ORDER, { ZAVAZ__Company__c: CUSTOMER, ZAVAZ__City__c: "Hamar", RecordTypeId: removed });
  await device.save(ORDER, { ZAVAZ__Company__c: CUSTOMER, ZAVAZ__City__c: "Moss", RecordTypeId: "012000000000002AAA" });
  await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Oslo", RecordTypeId: removed });
  await device.sync();
  const types = `SELECT ZAVAZ__City__c AS city, RecordTypeId AS type FROM ${ORDER} WHERE ZAVAZ__City__c IN ('Hamar', 'Moss')`;
  expect([conflicts(), unsent()]).toEqual([[], []]);
  // The order with the removed type has none now, as the org has left it empty. The type that
  // still exists went up unchanged, so the device doesn't simply drop the field everywhere.
  expect(device.read(`${types} ORDER BY city`)).toEqual([
    { city: "Hamar", type: "" },
    { city: "Moss", type: "012000000000002AAA" },
  ]);
  expect(await ordersAtOrg(`Id = '${KNOWN}'`)).toMatchObject([{ city: "Oslo" }]);
});

// "7:45" comes back from the org in another form. After a lost answer the device compares what it
// has sent with what the server has, and must see that both mean the same time. Otherwise it would
// ask the technician about their own entry.
it("takes a time that was typed as 7:45 for the technician's own when the answer got lost", async () => {
  await device.save(ORDER, { Id: KNOWN, ZAVAZ__Access_From__c: "7:45" });
  org.switches.mishaps.push({ kind: "answer lost", on: "ONE_CALL_SYNC" });
  void device.sync();
  const atOrg = () => office.query(`SELECT Id FROM ${ORDER} WHERE Id = '${KNOWN}' AND ZAVAZ__Access_From__c != null`);
  await expect.poll(atOrg).toHaveLength(1);
  await device.restart();
  org.switches.mishaps.length = 0;
  await device.takeUp();
  await device.sync();
  expect([...conflicts(), ...unsent()]).toEqual([]);
});

it("keeps a 0 that was typed, here and at the server", async () => {
  // Once as a text and once as a number, since 0 counts as empty in JavaScript and "0" doesn't. A
  // careless check for empty values would drop the one and keep the other. Both a new and a known
  // order are sent with them.
  const zeros = { ZAVAZ__Visit_Note__c: "0", ZAVAZ__Visit_Count__c: 0 };
  await device.save(ORDER, { ZAVAZ__Company__c: CUSTOMER, ZAVAZ__City__c: "Hamar", ...zeros });
  await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Hamar", ...zeros });
  await device.sync([...structuredClone(UPLOAD), ["SyncFetchUpdatedRecords"]]);
  const where = "ZAVAZ__City__c = 'Hamar'";
  const columns = Object.keys(zeros);
  // An array in a template is joined with commas, so the two names become a list of columns.
  expect(device.read(`SELECT ${columns} FROM ${ORDER} WHERE ${where}`)).toEqual([zeros, zeros]);
  const query = new URLSearchParams({ q: `SELECT ${columns} FROM ${ORDER} WHERE ${where}` });
  const { body } = await office.get<{ records: object[] }>(`/services/data/v60.0/query?${query}`);
  expect(body.records).toMatchObject([zeros, zeros]);
});

// The answer lists KNOWN both among the stored records and under CONFLICT, and says so again when
// the change is repeated. The objection has to outweigh the confirmation: if the change were taken
// for stored, "Oslo" would be lost.
it("keeps a change that the server disputes twice, though it also names the record among those that it has", async () => {
  device.set("IPAD018_SET016", "true"); // otherwise the device would blame the technician's own change of the whole record
  await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Oslo" });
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

it("tells in the technician's language what the office no longer takes, until they have read it, also in another one", async () => {
  const fields = { a0W: [{ name: "ZAVAZ__City__c", label: "City", type: "string" }] };
  // Stored in advance, as if the device had learned that the city can no longer be sent for
  // orders. The key a0W is the beginning of their ids.
  device.device.run(insertInto("ClientCache", { key: "CLOSED_FIELDS", value: JSON.stringify({ fields, unsent: {} }) }));
  await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Oslo" });
  const otherLanguage = speakAnotherLanguage();
  await device.sync();
  const error_message = 'das Amt no longer takes what you have typed in these fields: City "Oslo"';
  expect(await getDetailedSyncConflicts()).toMatchObject([{ error_message }]);
  // The other language has served its purpose. The second half runs in the usual one, and the row
  // has to survive it: a further edit of another field is no sign that the technician has read the
  // message.
  otherLanguage.mockRestore();
  await device.save(ORDER, { Id: KNOWN, ZAVAZ__Visit_Note__c: "Ring twice" });
  await device.sync();
  expect(conflicts()).toEqual([{ Id: KNOWN, operation: "update", error_type: "error", override_flag: "" }]);
});

it("names the record whose deletion the server has refused", async () => {
  const [contact] = device.read<{ Id: string; Name: string }>("SELECT Id, Name FROM Contact LIMIT 1");
  await device.delete(contact!.Id);
  await device.sync();
  // The contact is gone from its table by now, so its name can't be looked up there when the list
  // is shown. The row still has to say which contact the refused deletion concerns.
  expect(await getDetailedSyncConflicts()).toMatchObject([{ operation: "delete", nameValue: contact!.Name }]);
});

// The order is refused first because its customer was emptied. Until the technician has put that
// right, the phone changes the city, which they have changed as well. The second attempt is no
// longer refused, but must now be recognised as a dispute.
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

// Deleting overrides whatever a colleague has written, so it needs a question first. In two cases
// the colleague changes the line after the deletion, in the other two the technician had already
// disputed the same field before they deleted it.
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
  // Two syncs turn the technician's "Bring wax" into an open dispute with "Bring oil", and let the
  // device learn of the latter. The deletion then replaces that question by another one.
  if (when !== "meanwhile") {
    await sync();
    passSeconds();
    await sync();
    await device.delete(Id);
  }
  // The second sync must not add a row, or go ahead with the deletion because the question has
  // been put once already.
  for (let times = 0; times < 2; times++) await sync();
  expect(conflicts()).toEqual([{ Id, operation: "delete", error_type: "conflict", override_flag: "" }]);
  const question = () => device.read("SELECT error_message FROM ClientSyncConflict");
  // The message contains the number of the line, since the line itself no longer stands on the
  // device, and the technician has to know which one is meant.
  expect(question()).toEqual([{ error_message: expect.stringContaining("WD-00000001") }]);
  const error_message = "Jemand hat WD-00000001 geändert"; // as stored before the technician chose another language
  // A sync that finds the same question open must leave its text alone: it is what the technician
  // may be reading just now.
  device.device.run(`UPDATE ClientSyncConflict SET error_message = '${error_message}'`);
  await sync();
  expect(question()).toEqual([{ error_message }]);
  decide("CLIENT_OVERRIDE");
  passSeconds();
  // The word to delete was given about "Bring oil". Before it goes up, the colleague writes "Bring
  // more oil". So the deletion is held back once more, and the flag is empty again.
  await (await Office.open(org)).change(LINE, { Id, ZAVAZ__Work_Description__c: "Bring more oil" });
  await sync();
  expect(conflicts()).toEqual([{ Id, operation: "delete", error_type: "conflict", override_flag: "" }]);
  decide(decision);
  await sync();
  const { body } = await office.get(`/services/data/v60.0/sobjects/${LINE}/${Id}`);
  // With CLIENT_OVERRIDE the org no longer finds the line, and its answer has no such field, hence
  // undefined. With SERVER_OVERRIDE the line comes back to the device with the colleague's last
  // text.
  expect(body["ZAVAZ__Work_Description__c"]).toBe(text);
  expect(device.read(`SELECT ZAVAZ__Work_Description__c AS text FROM ${LINE} WHERE Id = '${Id}'`)).toEqual(
    text ? [{ text }] : [],
  );
  expect([...conflicts(), ...unsent()]).toEqual([]);
});

// What matters is whether the device has seen the colleague's change. If a sync has brought it,
// the technician deletes the line as it is now, and is asked nothing. If not, the device has to
// compare before it deletes.
it.each([
  { theirs: "before the last sync, which didn't tell of it", isTold: false, asked: 1 },
  { theirs: "while the last sync ran, which has brought it", isTold: true, asked: 0 },
])("asks before a deletion about what somebody else has changed $theirs: $asked", async ({ isTold, asked }) => {
  const Id = "a0L000000000001EAA";
  const sync = () => device.sync(undefined, "ONECALLSYNC", { USER_INFO: { UserId: "005000000000001AAA" } });
  await (await Office.open(org)).change(LINE, { Id, ZAVAZ__Work_Description__c: "Bring oil" });
  // Moves the time of the last sync ahead by a day. The colleague's change then seems to lie
  // before it, so a question for what is new since then doesn't return it.
  if (isTold) await sync();
  else device.device.run("UPDATE ClientCache SET value = datetime(value, '+1 day') WHERE key LIKE 'LAST_SYNC_TIME%'");
  await device.delete(Id);
  await sync();
  expect(conflicts()).toHaveLength(asked);
});

// Each of the three statements is needed to find out, to write down or to read back that a
// deletion is disputed. If one fails, the device doesn't know enough. It has to leave the line at
// the server and report the sync as failed, rather than delete.
it.each([
  "SELECT Id, old_values FROM ClientSyncLog WHERE operation = 'delete'",
  "INSERT INTO `ClientSyncConflict`",
  "SELECT * FROM ClientSyncConflict WHERE operation = 'delete'",
])("deletes nothing that somebody else has changed where the device fails at %s", async (refused) => {
  const change = { Id: "a0L000000000001EAA", ZAVAZ__Work_Description__c: "Bring oil" };
  await device.delete(change.Id);
  await (await Office.open(org)).change(LINE, change);
  device.device.refused = refused;
  const hasSucceeded = await device.sync(undefined, "ONECALLSYNC", { USER_INFO: { UserId: "005000000000001AAA" } });
  expect((await office.get(`/services/data/v60.0/sobjects/${LINE}/${change.Id}`)).body).toMatchObject(change);
  expect(hasSucceeded).toBe(false);
});

it.each([
  ["ZAVAZ__Checklist__c", "ZAVAZ__What_Id__c"],
  [LINE, ORDER],
])("goes on where the office has never shown to whom a %s belongs", async (object, hidden) => {
  device.stop();
  device = await WorkingDevice.start(org, "phone", [object]);
  // The column that says to which order a record belongs isn't in the table at all, as for a
  // technician to whom the field isn't shown. Statements that name it would fail, and could take
  // the whole sync with them.
  device.device.run(`ALTER TABLE ${object} DROP COLUMN ${hidden}`);
  await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Moss" });
  // A deleted order makes the device look for all that hangs on it, and that search uses the
  // column. Both the first sync and the one that gives the order up have to get through without
  // it.
  await (await Office.open(org)).delete(ORDER, KNOWN);
  await device.save(ORDER, { ZAVAZ__Company__c: CUSTOMER, ZAVAZ__City__c: "Vardø" });
  expect(await device.sync()).toBe(true);
  decide("SERVER_OVERRIDE");
  expect(await device.sync()).toBe(true);
  const isNew = "ZAVAZ__City__c = 'Vardø'";
  expect([ordersHere(isNew), unsent()]).toEqual([await ordersAtOrg(isNew), []]);
});

it.each(["trigger fails", "service fails"] as const)(
  "sends all others where the org's own code stumbles over one record, and blames none when it stumbles anyway: %s",
  async (kind) => {
    device.set("IPAD018_SET016", "true");
    const [poisoned, changed] = ["a0W000000000002EAA", "a0W000000000003EAA"];
    await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Moss" });
    await device.save(ORDER, { Id: poisoned, ZAVAZ__City__c: "Poison" });
    await device.save(ORDER, { Id: changed, ZAVAZ__City__c: "Moss" });
    await device.save(ORDER, { ZAVAZ__Company__c: CUSTOMER, ZAVAZ__City__c: "Moss" });
    await device.delete("a0L000000000001EAA");
    await (await Office.open(org)).change(ORDER, { Id: changed, ZAVAZ__Visit_Note__c: "Ring twice" });
    // All data syncs fail, whatever is in them. Splitting the request up then leads nowhere, and
    // no record may be blamed for it: the sync reports failure, and the table stays empty.
    org.switches.mishaps = [{ kind, on: "ONE_CALL_SYNC" }];
    expect([await device.sync(), conflicts()]).toEqual([false, []]);

    // Now one record alone causes the failure. The device has to find it by sending the records in
    // smaller groups, and the rest must go through: two known orders and the new one.
    org.switches.mishaps = [{ kind, on: "Poison" }];
    expect(await device.sync()).toBe(true);
    expect(conflicts()).toEqual([{ Id: poisoned, operation: "update", error_type: "error", override_flag: "" }]);
    // The order changed has taken the office's note along the way, and still counts among the
    // three with "Moss". What is left in the log is the poisoned order, and nothing that was just
    // sent in its company.
    expect([unsent(), await ordersAtOrg("ZAVAZ__City__c = 'Moss'")]).toMatchObject([[{ Id: poisoned }], [{}, {}, {}]]);
    await device.save(ORDER, { Id: poisoned, ZAVAZ__City__c: "Moss" });
    decide("CLIENT_OVERRIDE");
    await device.sync();
    expect([...conflicts(), ...unsent()]).toEqual([]);
  },
);

it("sends the rest where the office has hidden work orders, keeps what waits for them, and sends it once they are back", async () => {
  const created = await device.save(ORDER, { ZAVAZ__Company__c: CUSTOMER, ZAVAZ__City__c: "Moss" });
  const line = await device.save(LINE, { ZAVAZ__Service_Order__c: created, ZAVAZ__Line_Type__c: "Parts" }, created);
  await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Moss" });
  await device.save("Account", { Id: CUSTOMER, Phone: "123" });
  // The text is the common beginning of the names of orders and of their lines, so requests for
  // either are refused. The account has nothing to do with them, and has to get through.
  org.switches.mishaps = [{ kind: "forbidden", on: "ZAVAZ__Service_Order" }];
  expect(await device.sync()).toBe(true);
  // The new line has no row of its own: it waits for its order, and would tell the technician
  // nothing new. All three stay in the log, so nothing is lost until the objects are back.
  expect(conflicts()).toMatchObject([{ Id: created }, { Id: KNOWN }]);
  expect(
    unsent()
      .map(({ Id }) => Id)
      .toSorted(),
  ).toEqual([line, KNOWN, created]);
  org.switches.mishaps = [];
  decide("CLIENT_OVERRIDE");
  await device.sync();
  expect([...conflicts(), ...unsent()]).toEqual([]);
  expect(await ordersAtOrg("ZAVAZ__City__c = 'Moss'")).toHaveLength(2);
});

it("keeps the photo of an order that the office has given to others when the technician gives up a change of that order", async () => {
  device.device.files.picked = { name: "pump.jpg", content: "x" };
  await ask(AttachFile, { recordId: KNOWN });
  const viewing = vi.spyOn(Rights.prototype, "viewOf").mockReturnValue(({ Id }) => Id !== KNOWN);
  await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Oslo" });
  await device.sync();
  const undecided = () => conflicts().filter((conflict) => !conflict["override_flag"]);
  await expect.poll(undecided).toHaveLength(2); // the photo goes up after the change, and is refused, too
  // The photo is sent by itself after the sync. The decision is set once everything has come to
  // rest, so that both rows are there to receive it, and the next sync isn't turned away.
  await expect.poll(() => device.device.manager.getIsRunning()).toBe(false);
  decide("SERVER_OVERRIDE");
  await device.sync();
  viewing.mockRestore();
  // The change of the order has been given up, and one entry is left together with the file's
  // content. The photo belongs to an order that still exists at the server, so it must not be
  // thrown away with the change.
  expect([unsent().length, [...device.device.files.values()]]).toEqual([1, ["x"]]);
});

// Three records are concerned: a known order, a new one and a deleted line. With three refusals,
// each fails once and goes through in the same sync. With six, each fails twice, and the rest is
// left to the next sync.
it.each([
  { attempts: 1, left: 0, decisions: [] },
  { attempts: 2, left: 3, decisions: ["CLIENT_OVERRIDE", "CLIENT_OVERRIDE", "CLIENT_OVERRIDE"] },
])(
  "sends again, without a question, what the org can't save just because somebody else is saving there ($attempts)",
  async ({ attempts, left, decisions }) => {
    await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Vadsø" });
    await device.save(ORDER, { ZAVAZ__Company__c: CUSTOMER, ZAVAZ__City__c: "Vadsø" });
    const [line] = device.read<{ Id: string; parent: string }>(
      `SELECT Id, ${ORDER} AS parent FROM ${LINE} WHERE ${ORDER} <> '${KNOWN}'`,
    );
    await device.delete(line!.Id, line!.parent);
    let refusals = 3 * attempts;
    org.ownCode.push(({ object }) => {
      // The counter goes down for orders and lines alone, since the first condition ends the check
      // for other objects. With 3 it refuses at 3, 2 and 1, and lets the fourth attempt pass.
      if (![ORDER, LINE].includes(object) || refusals-- <= 0) return undefined;
      throw new Refusal(400, "UNABLE_TO_LOCK_ROW, unable to obtain exclusive access to this record");
    });
    await device.sync();
    // the technician can read why the change waits
    expect([unsent().length, conflicts().map((row) => row["override_flag"])]).toEqual([left, decisions]);
    await device.sync();
    // The rows that waited already had the flag CLIENT_OVERRIDE, so the next sync sends them
    // without a word from the technician, and clears them away. Two orders with that city show
    // that the new one was created once.
    expect([unsent(), conflicts(), (await ordersAtOrg("ZAVAZ__City__c = 'Vadsø'")).length]).toEqual([[], [], 2]);
  },
);

it("asks nothing about a deletion that the org refuses since somebody else has deleted the record, too", async () => {
  const Id = "a0L000000000001EAA";
  await device.delete(Id);
  await (await Office.open(org)).delete(LINE, Id);
  // The org answers the deletion as if it had lost a race against another one. What the technician
  // wanted has happened anyway, so this refusal counts as success.
  vi.spyOn(Crm.prototype, "remove").mockImplementationOnce(() => {
    throw new Refusal(400, "ENTITY_IS_DELETED, entity is deleted");
  });
  await device.sync();
  expect([...conflicts(), ...unsent()]).toEqual([]);
});

// Both objects keep many answers in one text field: one as plain pairs, the other as a nested list
// of attributes. If the field were compared or sent as a whole, the technician's answer to Q7
// would wipe out what a colleague has written to other questions.
it.each<[string, string, string, string, (given: Record<string, string>) => object]>([
  [
    "their answers in a checklist",
    "ZAVAZ__Checklist__c",
    "a5C000000000001EAA",
    "ZAVAZ__ChecklistJSON__c",
    (given) => given,
  ],
  [
    "what they have measured at a machine",
    "ZAVAZ__SM_IB_Attributes_Template_Instance__c",
    "a6I000000000001EAA",
    "ZAVAZ__SM_Attr_Payload__c",
    (given) => {
      const technicalAttributes = Object.entries(given).map(([label, defaultValue]) => ({ label, defaultValue }));
      return { fields: [{ title: "Operation", technicalAttributes }] };
    },
  ],
])(
  "leaves others %s where the technician insists on one, also where whole records go up",
  async (_, object, Id, field, textOf) => {
    const tablet = await WorkingDevice.start(org, "second", [object]);
    const colleague = await Office.open(org);
    const answers = (given: Record<string, string>) => ({ Id, [field]: JSON.stringify(textOf(given)) });
    const known = { ...answers({ Q7: "Before" }), CreatedDate: "2026-01-05 08:00:00" };
    tablet.device.run(insertInto<string>(object, known));
    await tablet.save(object, answers({ Q7: "Mine" }));
    await colleague.change(object, answers({ Q7: "Theirs" }));
    await tablet.sync();
    tablet.device.run("UPDATE ClientSyncConflict SET override_flag = 'CLIENT_OVERRIDE' WHERE error_type = 'conflict'");
    // Q8 is answered after the technician has made up their mind about Q7. The word covers Q7
    // alone, so Q8 has to be merged in when the field goes up.
    await colleague.change(object, answers({ Q7: "Theirs", Q8: "Later" }));
    // at first the device can't read which changes have to be merged with those of others
    for (const refused of ["WHERE operation = 'update' EXCEPT", undefined]) {
      // In the first round the statement with this text fails, and in the second nothing does. The
      // device must not send the field unmerged in the first round: Q8 would be gone from the
      // server before it could be read.
      tablet.device.refused = refused;
      await tablet.sync();
    }
    const q = `SELECT ${field} FROM ${object} WHERE Id = '${Id}'`;
    const path = `/services/data/v60.0/query?${new URLSearchParams({ q })}`;
    const { records } = (await office.get<{ records: Record<string, string>[] }>(path)).body;
    expect(JSON.parse(records[0]![field]!)).toMatchObject(textOf({ Q7: "Mine", Q8: "Later" }));
    tablet.stop();
  },
);

// Both start with Q7 empty. The technician fills in Q7, the colleague adds Q8. No question has two
// different new answers, so the texts can be joined. It has to work both when single fields go up
// and when whole records do.
it.each([true, false])(
  "brings answers to different questions of a checklist together, and asks nobody about them (field merge: %s)",
  async (isMerging) => {
    const tablet = await WorkingDevice.start(org, "second", [CHECKLIST]);
    onTestFinished(() => tablet.stop());
    tablet.set("IPAD018_SET016", String(isMerging));
    const [Id, field] = ["a5C000000000001EAA", "ZAVAZ__ChecklistJSON__c"];
    const answers = (given: Record<string, string>) => ({ Id, [field]: JSON.stringify(given) });
    tablet.device.run(insertInto<string>(CHECKLIST, { ...answers({ Q7: "" }), CreatedDate: "2026-01-05 08:00:00" }));
    await tablet.save(CHECKLIST, answers({ Q7: "Mine" }));
    await (await Office.open(org)).change(CHECKLIST, answers({ Q7: "", Q8: "Theirs" }));
    await tablet.sync();
    expect(tablet.read("SELECT Id FROM ClientSyncLog UNION SELECT Id FROM ClientSyncConflict")).toEqual([]);
    const [checklist] = await office.query(`SELECT ${field} FROM ${CHECKLIST} WHERE Id = '${Id}'`);
    expect(JSON.parse(String(checklist![field]))).toEqual({ Q7: "Mine", Q8: "Theirs" });
  },
);

// The answer is saved in two steps, reading and writing, and the sync merges the colleague's
// answer exactly in between. The page then writes on the basis of a text that is out of date, and
// the clash over Q7 has to be noticed even so.
it("asks about an answer that is just being saved when a colleague's answer to the same question arrives", async () => {
  const tablet = await WorkingDevice.start(org, "second", [CHECKLIST]);
  onTestFinished(() => tablet.stop());
  const [Id, field] = ["a5C000000000001EAA", "ZAVAZ__ChecklistJSON__c"];
  const answers = (given: Record<string, string>) => ({ Id, [field]: JSON.stringify(given) });
  const known = { ...answers({ Q6: "", Q7: "" }), CreatedDate: "2026-01-05 08:00:00" };
  tablet.device.run(insertInto<string>(CHECKLIST, known));
  await tablet.save(CHECKLIST, answers({ Q6: "Earlier", Q7: "" }));
  await (await Office.open(org)).change(CHECKLIST, answers({ Q6: "", Q7: "Theirs" }));
  const { writeSyncRecords } = Data;
  // Holds the page's write back for longer than the merge below waits. So the page has already
  // worked out its change, but not stored it, when the sync writes the colleague's answer.
  vi.spyOn(Data, "writeSyncRecords").mockImplementationOnce((...changes) => {
    const merging = tablet.device.letPass(5, () => false);
    return merging.then(() => writeSyncRecords.apply(Data, changes)) as never;
  });
  let saving: Promise<unknown> | undefined;
  // The merge is caught just before it starts. The save is begun, gets a moment to read, and then
  // the merge goes on. The promise is kept, since the sync may end before the save does.
  atNextCall(findConflicts, "SyncFetchUntoldChanges", async (merge) => {
    saving = tablet.save(CHECKLIST, answers({ Q6: "Earlier", Q7: "Mine" }));
    await tablet.device.letPass(1, () => false);
    return merge();
  });
  await tablet.sync();
  await saving;
  const [checklist] = tablet.read<Record<string, string>>(`SELECT ${field} FROM ${CHECKLIST} WHERE Id = '${Id}'`);
  // The device shows the technician's answer while the question is open. Q6 was no matter of
  // dispute, and is joined in as usual.
  expect(JSON.parse(checklist![field]!)).toEqual({ Q6: "Earlier", Q7: "Mine" });
  expect(tablet.read("SELECT Id, override_flag FROM ClientSyncConflict")).toEqual([{ Id, override_flag: "" }]);
});

// What counts is the single answer. Q6 with "Theirs" against "Mine" is a dispute, the same answer
// on both sides isn't, and an answer to Q7 concerns another question.
it.each([
  { theirs: { Q6: "Theirs", Q7: "" }, isAsked: true },
  { theirs: { Q6: "Mine", Q7: "" }, isAsked: false },
  { theirs: { Q6: "", Q7: "Theirs" }, isAsked: false },
])("asks about an answer if a sync has brought $theirs since the checklist was opened", async ({ theirs, isAsked }) => {
  const tablet = await WorkingDevice.start(org, "second", [CHECKLIST]);
  onTestFinished(() => tablet.stop());
  const [Id, field] = ["a5C000000000001EAA", "ZAVAZ__ChecklistJSON__c"];
  const before = { Id, [field]: JSON.stringify({ Q6: "", Q7: "" }), LastModifiedDate: "2026-01-05 08:00:00" };
  tablet.device.run(insertInto<string>(CHECKLIST, before));
  const page = await Data.getRecord({ Id });
  const after = { [field]: JSON.stringify(theirs), LastModifiedDate: "2026-01-05 09:00:00" };
  // Writes the colleague's text into the table as a sync would, after the page has been opened.
  // The page still believes that both answers are empty.
  tablet.device.run(update<string>(CHECKLIST, after, { Id }));
  page.setValue("ChecklistJSON", JSON.stringify({ Q6: "Mine", Q7: "" }));
  await page.writeRecord();
  // The disputed value is noted by field and then by question, with the colleague's answer. So the
  // technician can be asked about Q6 alone, and not about the whole text.
  const disputed = JSON.stringify({ [field]: { Q6: "Theirs" } });
  expect(tablet.read("SELECT Id, disputed FROM ClientSyncConflict")).toEqual(isAsked ? [{ Id, disputed }] : []);
  const [{ [field]: text } = {}] = tablet.read<Record<string, string>>(`SELECT ${field} FROM ${CHECKLIST}`);
  // The text has the colleague's answers with the technician's Q6 in it. In the third case that is
  // Q6 "Mine" beside Q7 "Theirs", although the page had saved an empty Q7.
  expect(JSON.parse(text!)).toEqual({ ...theirs, Q6: "Mine" });
});

// The last word concerns Q6. While it goes up, the page saves Q7, for which a colleague has given
// another answer meanwhile. The word must not be stretched to cover Q7 as well.
it("asks about an answer that is saved while the technician's last word on another answer goes up", async () => {
  const tablet = await WorkingDevice.start(org, "second", [CHECKLIST]);
  onTestFinished(() => tablet.stop());
  tablet.set("IPAD018_SET016", "true");
  const colleague = await Office.open(org);
  const [Id, field] = ["a5C000000000001EAA", "ZAVAZ__ChecklistJSON__c"];
  const answers = (given: Record<string, string>) => ({ Id, [field]: JSON.stringify(given) });
  tablet.device.run(
    insertInto<string>(CHECKLIST, { ...answers({ Q6: "", Q7: "" }), CreatedDate: "2026-01-05 08:00:00" }),
  );
  await tablet.save(CHECKLIST, answers({ Q6: "Mine", Q7: "" }));
  await colleague.change(CHECKLIST, answers({ Q6: "Theirs", Q7: "" }));
  await tablet.sync();
  tablet.device.run("UPDATE ClientSyncConflict SET override_flag = 'CLIENT_OVERRIDE'");
  const page = await Data.getRecord({ Id });
  page.setValue("ChecklistJSON", JSON.stringify({ Q6: "Mine", Q7: "Mine" }));
  await colleague.change(CHECKLIST, answers({ Q6: "Theirs", Q7: "Theirs" }));
  const { technician } = tablet.device;
  const { post } = technician;
  let saving: Promise<void> | undefined;
  const save = async () => {
    const { change } = await page.writeRecord();
    await Data.writeSyncRecords([], [change!]);
  };
  technician.post = async (path, body, headers) => {
    // The save is finished before the request leaves, but the body has been put together already.
    // So the server gets the word on Q6 without the new answer, which stays behind in the log.
    if (String(body).includes('"PUT_UPDATE"')) saving ??= save();
    await saving;
    return post<never>(path, body, headers);
  };
  for (const _ of [1, 2]) await tablet.sync();
  const [checklist] = await office.query(`SELECT ${field} FROM ${CHECKLIST} WHERE Id = '${Id}'`);
  // Q6 is the technician's, as they have decided. Q7 is still the colleague's at the server, and
  // one open row asks about it.
  expect(JSON.parse(String(checklist![field]))).toEqual({ Q6: "Mine", Q7: "Theirs" });
  expect(tablet.read("SELECT Id, override_flag FROM ClientSyncConflict")).toEqual([{ Id, override_flag: "" }]);
});

// Both moments lie within the handling of another field, the note, on which the two sides agree.
// The page was opened before "Moss" came, so its "Oslo" needs a question, even when the note's own
// affair is just being closed.
it.each([
  { moment: "just after both sides have agreed on another field", text: "UPDATE `ClientSyncLog` SET `old_values`" },
  { moment: "while another field goes up", text: "PUT_UPDATE" },
])(
  "asks about what is saved $moment, if a colleague's value has arrived since the page was opened",
  async ({ text }) => {
    device.set("IPAD018_SET016", "true"); // otherwise the org would object to the whole record
    const [note, city] = ["ZAVAZ__Visit_Note__c", "ZAVAZ__City__c"];
    await device.save(ORDER, { Id: KNOWN, [note]: "Ring twice" });
    await (await Office.open(org)).change(ORDER, { Id: KNOWN, [note]: "Ring twice", [city]: "Moss" });
    const page = await Data.getRecord({ Id: KNOWN });
    page.setValue("City", "Oslo");
    const client = KLOR.Package("com.tarvonel.client.nativeservice")["Client"] as typeof AbstractClient;
    const { execute } = client;
    let saving: Promise<void> | undefined;
    // All commands to the device pass through here, database statements and requests to the server
    // alike. The real function runs first, and the page saves right after the first command whose
    // parameters contain the text, hence once.
    vi.spyOn(client, "execute").mockImplementation((command) => {
      execute.call(client, command);
      if (JSON.stringify(command.parameters).includes(text)) saving ??= savePage();
    });
    const savePage = async () => {
      const { change } = await page.writeRecord();
      await Data.writeSyncRecords([], [change!]);
    };
    for (const _ of [1, 2]) await device.sync();
    await saving;
    expect(conflicts()).toMatchObject([{ Id: KNOWN, error_type: "conflict", override_flag: "" }]);
    expect([ordersHere(`Id = '${KNOWN}'`), await ordersAtOrg(`Id = '${KNOWN}'`)]).toMatchObject([
      [{ city: "Oslo" }],
      [{ city: "Moss" }],
    ]);
  },
);

it("asks about what is typed into an order while the technician's last word on another field goes up", async () => {
  device.set("IPAD018_SET016", "true");
  const colleague = await Office.open(org);
  await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Oslo" });
  await colleague.change(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Moss" });
  await device.sync();
  decide("CLIENT_OVERRIDE");
  org.switches.objections = 1; // so that the order goes up twice
  const { technician } = device.device;
  const { post } = technician;
  const note = "ZAVAZ__Visit_Note__c";
  // Two steps for two requests: when the order goes up first, the technician types a note, and
  // when it goes up again, the colleague types another one. shift takes one step at a time, and
  // once both are done further requests pass without one.
  const typing = [
    () => device.save(ORDER, { Id: KNOWN, [note]: "Use the gate" }),
    () => colleague.change(ORDER, { Id: KNOWN, [note]: "Ring twice" }),
  ];
  technician.post = async (path, body, headers) => {
    if (String(body).includes('"ONE_CALL_SYNC"')) await typing.shift()?.();
    return post<never>(path, body, headers);
  };
  await device.sync();
  // The word on the city is carried out. The note is not covered by it, so the colleague's stays
  // at the server, the technician's stays here, and a question is open.
  expect(await ordersAtOrg(`Id = '${KNOWN}'`)).toMatchObject([{ city: "Oslo", note: "Ring twice" }]);
  expect([ordersHere(`Id = '${KNOWN}'`), conflicts()]).toMatchObject([
    [{ note: "Use the gate" }],
    [{ override_flag: "" }],
  ]);
});

// The order on which the technician insists has to go up a second time, either because it was
// locked or because the office has changed its street. Just before that a colleague changes the
// note, which the technician has changed, too. The second attempt must not rest on a comparison
// made before the first.
it.each(["somebody is just saving it", "the office has changed something else"])(
  "asks about what others type just as an order on which the technician insists goes up once more: %s",
  async (reason) => {
    const colleague = await Office.open(org);
    const note = "ZAVAZ__Visit_Note__c";
    await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Oslo" });
    await colleague.change(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Moss" });
    await device.sync();
    decide("CLIENT_OVERRIDE");
    await device.save(ORDER, { Id: KNOWN, [note]: "Use the gate" });
    passSeconds(5);
    let isInUse = reason === "somebody is just saving it";
    if (!isInUse) await colleague.change(ORDER, { Id: KNOWN, ZAVAZ__Street__c: "Dock 4" });
    org.ownCode.push(({ object, crm }) => {
      // Refuses the technician's own saves alone, so the colleague can still write while the order
      // counts as in use.
      if (isInUse && object === ORDER && crm.user["Username"] === USERNAME)
        throw new Refusal(400, "UNABLE_TO_LOCK_ROW");
      return undefined;
    });
    const { technician } = device.device;
    const { post } = technician;
    let uploads = 0;
    technician.post = async (path, body, headers) => {
      // At the second upload the lock is lifted and the colleague writes, before the request
      // leaves. A test at the end makes sure that there were two uploads, since otherwise this
      // moment would not have come.
      if (String(body).includes('"PUT_UPDATE"') && ++uploads === 2) {
        isInUse = false;
        await colleague.change(ORDER, { Id: KNOWN, [note]: "Ring twice" });
      }
      return post<never>(path, body, headers);
    };
    await device.sync();
    expect(uploads).toBe(2);
    expect(await ordersAtOrg(`Id = '${KNOWN}'`)).toMatchObject([{ city: "Moss", note: "Ring twice" }]);
    expect(conflicts()).toMatchObject([{ error_type: "conflict", override_flag: "" }]);
  },
);

// A counter isn't overwritten but counted on. If it was 5, the technician makes it 6, and a
// colleague does the same meanwhile, the result has to be 7 and not a question about 6 against 6.
it.each([1, 2])("counts a visit also where others count in the moment of %i uploads", async (times) => {
  const count = "ZAVAZ__Visit_Count__c";
  const colleague = await Office.open(org);
  device.set("IPAD018_SET016", "true");
  const [known] = device.read<{ [count]: number }>(`SELECT ${count} FROM ${ORDER} WHERE Id = '${KNOWN}'`);
  const before = Number(known![count]);
  await new Visits().count(device, KNOWN, "");
  const { technician } = device.device;
  const { post } = technician;
  let others = 0;
  technician.post = async (path, body, headers) => {
    if (String(body).includes('"PUT_UPDATE"') && others < times) {
      // Just before the upload leaves, the colleague's value becomes before + 1, and at the second
      // one before + 2. So what the device has based its count on is out of date when it arrives.
      await colleague.change(ORDER, { Id: KNOWN, [count]: before + ++others });
    }
    return post<never>(path, body, headers);
  };
  await device.sync();
  await device.sync();
  expect([...conflicts(), ...unsent()]).toEqual([]);
  const q = `SELECT ${count} FROM ${ORDER} WHERE Id = '${KNOWN}'`;
  // With two uploads disturbed, the others have counted twice and the technician once, which makes
  // before + 3.
  expect(await office.query(q)).toMatchObject([{ [count]: before + times + 1 }]);
});

it("asks nobody about an order that goes up once more, also where it waits for a line that was saved meanwhile", async () => {
  // This visitor signs in with the technician's own name, so the note seems to be written by the
  // technician, for instance from another place. Such a change needs no question, but has to be
  // kept.
  const service = await Office.open(org, USERNAME);
  const other = "a0W000000000002EAA";
  await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Oslo" });
  await device.save(LINE, { [ORDER]: other, ZAVAZ__Line_Type__c: "Parts" }, other);
  await service.change(ORDER, { Id: KNOWN, ZAVAZ__Visit_Note__c: "Use the gate" });
  // The line is saved after the order has gone up for the first time. The order then waits for it,
  // as orders go after their lines, and this wait must not turn into a question either.
  await duringSync(() => device.save(LINE, { Id: "a0L000000000001EAA", ZAVAZ__Work_Description__c: "Oil" }, KNOWN));
  expect([...conflicts(), ...unsent()]).toEqual([]);
  expect(await ordersAtOrg(`Id = '${KNOWN}'`)).toMatchObject([{ city: "Oslo", note: "Use the gate" }]);
});

describe("a new record", () => {
  it("gets its id from the server, and so does everything that names it", async () => {
    const order = await device.save(ORDER, { ZAVAZ__Company__c: CUSTOMER, ZAVAZ__City__c: "Tromsø" });
    await device.save(LINE, { ZAVAZ__Service_Order__c: order, ZAVAZ__Line_Type__c: "Parts" }, order);
    // Three tables that refer to the order by its local id without being records of their own at
    // the server. Each has to follow when the order gets its id, or the entry would point nowhere.
    device.device.run(insertInto("RecentItems", { RecordId: order, ObjectName: ORDER }));
    device.device.run(insertInto("SFAttachments", { Id: "attach_local_1", parent_id: order }));
    device.device.run(insertInto("SyncDependentLog", { local_id: "a0I_local_1_1", parent_record_id: order }));
    // The draft has the order's id in its key rather than in a column, so replacing references in
    // tables doesn't reach it. It has to be moved under another key.
    const draftOf = (id: string) => new Draft<object>(() => `CHECKLIST_ANSWERS.${id}.stock`);
    draftOf(order).write(() => ({ missing: "Oil" }));
    // A draft is stored a little later than write returns. Without this wait the restart might
    // come first, and the test would look for something that was never written.
    await vi.waitFor(async () => expect(await draftOf(order).read()).not.toBeNull());
    await device.restart();
    await device.takeUp();
    await device.sync();
    const { Id } = (await ordersAtOrg("ZAVAZ__City__c = 'Tromsø'"))[0]!;
    expect(await draftOf(Id).read()).toEqual({ missing: "Oil" });
    expect(ordersHere("ZAVAZ__City__c = 'Tromsø'")).toMatchObject([{ Id }]);
    // The line hangs on the server's id, and has one of its own as well: local ids contain the
    // word "local".
    expect(device.read(`SELECT Id FROM ${LINE} WHERE ZAVAZ__Service_Order__c = '${Id}'`)).toEqual([
      { Id: expect.not.stringContaining("local") },
    ]);
    expect(device.read("SELECT RecordId FROM RecentItems")).toEqual([{ RecordId: Id }]);
    expect(device.read("SELECT parent_id FROM SFAttachments")).toEqual([{ parent_id: Id }]);
    expect(device.read("SELECT parent_record_id FROM SyncDependentLog")).toEqual([{ parent_record_id: Id }]);
  });

  describe("into which somebody else types as soon as it is at the server", () => {
    const isStreet = "ZAVAZ__Street__c = 'Storgata 1'";
    const syncWhile = async (work: () => Promise<unknown>) => {
      // The call to refreshRecords comes when the order has been created at the server and its id
      // has been received, but before the device has read back what the server made of it. A
      // change by the office in this gap is easily taken for part of the technician's own upload.
      atNextCall(refreshRecords, "SyncPutInsert", async (refresh) => {
        const [{ Id }] = (await ordersAtOrg(isStreet)) as [Order];
        await work();
        const value = JSON.stringify({ Id, ZAVAZ__City__c: "Bergen" });
        await sendFromOffice("PUT_UPDATE", { key: "CLIENT_OVERRIDE", value });
        return refresh();
      });
      await device.sync(undefined, "ONECALLSYNC", { USER_INFO: { UserId: "005000000000001AAA" } });
    };
    let order: string;

    beforeEach(async () => {
      device.set("IPAD018_SET016", "true"); // single fields go up
      order = await device.save(ORDER, { ZAVAZ__Company__c: CUSTOMER, ZAVAZ__Street__c: "Storgata 1" });
      // A second save of the new order before it has gone up. It makes the city a changed field
      // with an earlier state, and not just one of the values of a new record.
      await device.save(ORDER, { Id: order, ZAVAZ__City__c: "Mandal" });
    });

    it("keeps that", async () => {
      await syncWhile(async () => {});
      expect(await ordersAtOrg(isStreet)).toMatchObject([{ city: "Bergen" }]);
      expect(ordersHere(isStreet)).toMatchObject([{ city: "Bergen" }]);
      expect([...conflicts(), ...unsent()]).toEqual([]);
    });

    it("waits for a decision where the technician has gone on with the same", async () => {
      // The technician saves under the local id while the order is getting the server's. Both have
      // changed the city since the order was sent, so the row asks about an update and no longer
      // about an insert.
      await syncWhile(() => device.save(ORDER, { Id: order, ZAVAZ__City__c: "Moss" }));
      await device.sync();
      expect(await ordersAtOrg(isStreet)).toMatchObject([{ city: "Bergen" }]);
      expect(ordersHere(isStreet)).toMatchObject([{ city: "Moss" }]);
      expect(conflicts()).toMatchObject([{ operation: "update", error_type: "conflict" }]);
    });
  });

  describe("that the server has taken without the device's knowledge", () => {
    let order: string;
    const atOrg = () => ordersAtOrg("ZAVAZ__Street__c = 'Storgata 1'");

    beforeEach(async () => {
      order = await device.save(ORDER, { ZAVAZ__Company__c: CUSTOMER, ZAVAZ__Street__c: "Storgata 1" });
      await device.save(ORDER, { Id: order, ZAVAZ__City__c: "Moss" });
      org.switches.mishaps.push({ kind: "answer lost", on: "ONE_CALL_SYNC" });
      // The sync isn't awaited, since no answer arrives while the mishap lasts. As soon as the org
      // has the order, the device is restarted: the server knows the order, and the device has it
      // under its local id, as if it had not been taken.
      void device.sync();
      await expect.poll(atOrg).toHaveLength(1);
      await device.restart();
      org.switches.mishaps.length = 0;
      await device.takeUp();
    });

    it("is not taken twice, nor is a later change lost", async () => {
      // for a box that isn't ticked the server says "false", and the device has no value
      await device.save(ORDER, { Id: order, ZAVAZ__City__c: "Mandal", ZAVAZ__Customer_Down__c: true });
      await device.sync();
      // One order with "Mandal": the device has recognised its own order at the server instead of
      // creating another, and has sent the later change as an update of it.
      expect(await atOrg()).toMatchObject([{ city: "Mandal" }]);
      expect(ordersHere("ZAVAZ__Street__c = 'Storgata 1'")).toMatchObject([{ city: "Mandal" }]);
      expect([...conflicts(), ...unsent()]).toEqual([]);
    });

    it("doesn't stand beside itself when the technician fetches it by hand", async () => {
      const [{ Id }] = (await atOrg()) as [Order];
      device.device.application.getUserInfo = () => ({ UserId: "005000000000001AAA" });
      await device.device.manager.downloadRecordOnDemand({ data: { recordId: Id, objectName: ORDER } });
      // The order comes from the server under an id that the device doesn't know. It has to be
      // recognised as the one that is here already, or it would stand in the list twice.
      expect(ordersHere("ZAVAZ__Street__c = 'Storgata 1'")).toMatchObject([{ Id: order }]);
    });

    it("asks where somebody else has gone on with what was typed here", async () => {
      // The device has sent "Moss", then the technician types "Mandal" and the office "Bergen".
      // Both go on from the same state, so this is a real dispute, although the device doesn't
      // even know yet that "Moss" has arrived.
      await device.save(ORDER, { Id: order, ZAVAZ__City__c: "Mandal" });
      const [{ Id }] = (await atOrg()) as [Order];
      const value = JSON.stringify({ Id, ZAVAZ__City__c: "Bergen" });
      await sendFromOffice("PUT_UPDATE", { key: "CLIENT_OVERRIDE", value });
      await device.sync();
      expect(await atOrg()).toMatchObject([{ city: "Bergen" }]);
      expect(ordersHere(`Id = '${Id}'`)).toMatchObject([{ city: "Mandal" }]);
      expect(conflicts()).toMatchObject([{ Id, error_type: "conflict" }]);
    });

    // The deletion concerns a record that the device takes for unsent. Simply dropping it from the
    // log isn't enough, as the server has it. It has to be deleted there, too, and must not be
    // fetched from there as something new.
    it.each([
      ["deleted", () => device.delete(order)],
      // the deletion isn't logged: when the page looked, the upload hadn't begun
      [
        "deleted in the moment in which it was sent",
        async () => device.device.run(`DELETE FROM ${ORDER} WHERE Id = '${order}'`),
      ],
      [
        "deleted after a download has brought it once more",
        async () => {
          const [{ Id }] = (await atOrg()) as [Order];
          device.device.run(insertInto<string>(ORDER, { Id, ZAVAZ__Street__c: "Storgata 1" }));
          await device.delete(order);
        },
      ],
    ])("doesn't come back when it is %s", async (_, remove) => {
      await remove();
      await device.sync();
      expect([...(await atOrg()), ...ordersHere("ZAVAZ__Street__c = 'Storgata 1'"), ...unsent()]).toEqual([]);
    });
  });

  // The row lacks its owner and the time of its creation, as when the device was switched off
  // between getting the id and getting the rest. These gaps must not go up as values, or the
  // server would lose the owner.
  it("that has got nothing but its id when the power went keeps what the server knows of it", async () => {
    device.device.run(`UPDATE ${ORDER} SET OwnerId = '', CreatedDate = '' WHERE Id = '${KNOWN}'`);
    await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Larvik" });
    await device.sync();
    expect(await ordersAtOrg(`OwnerId = '005000000000001AAA' AND Id = '${KNOWN}'`)).toMatchObject([{ city: "Larvik" }]);
  });

  it("has the server's id everywhere after a restart, wherever the power has cut off its renaming", async () => {
    const order = await device.save(ORDER, { ZAVAZ__Company__c: CUSTOMER, ZAVAZ__City__c: "Hamar" });
    // Makes one of the statements that replace the local id fail, so the renaming is broken off
    // somewhere in the middle.
    device.device.refused = "UPDATE OR REPLACE `ClientSuccSyncLog`";
    await device.sync();
    device.device.refused = undefined;
    // Saved while the renaming is unfinished, with the old local id of the order. This reference
    // has to be replaced as well when the work is taken up again after the restart.
    const line = await device.save(LINE, { ZAVAZ__Service_Order__c: order, ZAVAZ__Line_Type__c: "Parts" }, order);
    await device.restart();
    await device.takeUp();
    const [{ Id }] = (await ordersAtOrg("ZAVAZ__City__c = 'Hamar'")) as [Order];
    expect(ordersHere("ZAVAZ__City__c = 'Hamar'")).toMatchObject([{ Id }]);
    const references = device.read(`SELECT ZAVAZ__Service_Order__c AS work FROM ${LINE} WHERE Id = '${line}'`);
    expect(references).toEqual([{ work: Id }]);
    // Saving under the new id shows that the log, too, has the right one: the change arrives as an
    // update, and leaves nothing behind under the old id.
    await device.save(ORDER, { Id, ZAVAZ__City__c: "Moss" });
    await device.sync();
    expect(await ordersAtOrg(`Id = '${Id}'`)).toMatchObject([{ city: "Moss" }]);
    expect([...conflicts(), ...unsent()]).toEqual([]);
  });

  /** Has the technician delete it when its values have been read, but not marked as sent yet. */
  const deleteDuringSync = async (Id: string) => {
    const { __markAsSent: mark } = SyncPutInsert.prototype;
    const marking = vi.spyOn(SyncPutInsert.prototype, "__markAsSent");
    // __markAsSent returns the ids that are still in the log. Here the line is deleted right
    // before the real method runs, so the step has read its values already, but finds no entry to
    // mark. It has to leave the line out of the request.
    marking.mockImplementationOnce(async function (this: SyncPutInsert, ...sent) {
      await device.delete(Id, KNOWN);
      return mark.apply(this, sent);
    });
    await device.sync();
  };

  /** The sync sends what is typed right before it reads the values. */
  const typeAllTheTime = async (Id: string) => {
    const type = (text: string) => device.save(LINE, { Id, ZAVAZ__Work_Description__c: text }, KNOWN);
    await type("Seal 1");
    // "Seal 2" is saved immediately before the step reads the log, so it still goes up with this
    // sync. "Seal 3" comes after the sync, while the id has not been replaced everywhere.
    atNextCall(readChanges, "SyncPutInsert", async (read) => {
      await type("Seal 2");
      return read();
    });
    await device.sync();
    await type("Seal 3");
  };

  it.each<[string, (Id: string) => Promise<unknown>, string[]]>([
    ["changed before, while and after it is", typeAllTheTime, ["Seal 3"]],
    ["changed", (Id) => duringSync(() => device.save(LINE, { Id, ZAVAZ__Work_Description__c: "Seals" })), ["Seals"]],
    ["deleted", deleteDuringSync, []],
  ])(
    "that is %s on its way is the same on both sides, even if only the next sync can replace its id",
    async (_, work, left) => {
      const line = { ZAVAZ__Service_Order__c: KNOWN, ZAVAZ__Line_Type__c: "Parts", ZAVAZ__Work_Description__c: "Seal" };
      const Id = await device.save(LINE, line, KNOWN);
      // Held in place for the first sync alone, which therefore can't finish giving the line its
      // new id. The second one has to do that, and to bring what was typed or deleted in between.
      device.device.refused = "UPDATE OR REPLACE `ClientSuccSyncLog`";
      await work(Id);
      device.device.refused = undefined;
      await device.sync();
      const select = `SELECT Id, ZAVAZ__Work_Description__c FROM ${LINE} WHERE ZAVAZ__Work_Description__c LIKE 'Seal%'`;
      const here = device.read(select);
      expect(here.map((row) => row["ZAVAZ__Work_Description__c"])).toEqual(left);
      // The ids are compared along with the texts, so the device has the line under the server's
      // id, and the server doesn't have it twice.
      expect(await office.query(select)).toMatchObject(here);
      expect([...conflicts(), ...unsent()]).toEqual([]);
    },
  );

  it("doesn't come down beside itself when the device can't store its id", async () => {
    const order = await device.save(ORDER, { ZAVAZ__Company__c: CUSTOMER, ZAVAZ__City__c: "Hamar" });
    // Here the device can't even write down which id the order has got. Going on would download
    // the order as an unknown record, beside the local one. So the sync has to end with a message,
    // and the next one has to recognise the order.
    device.device.refused = `NEW_IDS.${order}`;
    // Listening begins before the sync, because the event is sent while it runs.
    const failure = device.device.hears("SYNC_FAILED");
    expect(await device.sync()).toBe(false);
    expect(await failure).toMatchObject({ errorMessage: expect.stringContaining("free space") });
    device.device.refused = undefined;
    expect(ordersHere("ZAVAZ__City__c = 'Hamar'")).toHaveLength(1);
    await device.sync();
    expect(ordersHere("ZAVAZ__City__c = 'Hamar'")).toEqual(await ordersAtOrg("ZAVAZ__City__c = 'Hamar'"));
  });

  describe("whose answer got lost before the org's own code has stumbled over it", () => {
    const isStreet = "ZAVAZ__Street__c = 'Storgata 1'";
    const sync = () => device.sync(undefined, "ONECALLSYNC", { USER_INFO: { UserId: "005000000000001AAA" } });
    const syncAfter = async (stumbles: number) => {
      device.set("IPAD018_SET016", "true");
      const order = await device.save(ORDER, {
        ZAVAZ__Company__c: CUSTOMER,
        ZAVAZ__Street__c: "Storgata 1",
        ZAVAZ__City__c: "Typed here",
      });
      await device.save(ORDER, { Id: order, ZAVAZ__City__c: "Sent" });
      // The first insert is stored while its answer is lost, and the attempts after that fail in
      // the org's own code. So the device hears of an error about an order that is at the server
      // all the same. With 1 this passes within the sync, with 4 it outlasts it.
      org.switches.mishaps.push(
        { kind: "answer lost", on: "PUT_INSERT", times: 1 },
        { kind: "trigger fails", on: "PUT_INSERT", times: stumbles },
      );
      await sync();
      return order;
    };

    // Creates an order for the same user from another device, under a local id of the usual form.
    // Such ids are counted on each device by itself, so they don't prove that two records are the
    // same one.
    const makeOnPhone = async (ZAVAZ__Street__c: string) => {
      const phone = await takeDevice(org, USERNAME, "phone");
      const value = JSON.stringify({ ZAVAZ__Company__c: CUSTOMER, ZAVAZ__Street__c });
      const fields = { key: "Fields", valueMap: [{ key: "a0W_local_1_1", value }] };
      const valueMap = [{ key: "Parent_Object", value: ORDER, valueMap: [fields] }];
      await phone.sync("ONE_CALL_SYNC", [{ key: "PUT_INSERT", lstInternal_Request: [{ valueMap }] }]);
    };

    // The order here was refused since it has no customer, and the one from the phone has the same
    // street. They look alike, but the first isn't at the server, so both have to stay.
    it("isn't confused with one that the org has refused, and that was made anew on another device", async () => {
      await device.save(ORDER, { ZAVAZ__Street__c: "Storgata 1" });
      await makeOnPhone("Storgata 1");
      await sync();
      expect(ordersHere(isStreet)).toHaveLength(2);
    });

    it("doesn't come down beside itself when that passes", async () => {
      await syncAfter(1);
      expect(ordersHere(isStreet)).toEqual(await ordersAtOrg(isStreet));
    });

    it("stands here once for as long as that lasts, while what was made on another device comes", async () => {
      await makeOnPhone("Storgata 2");
      const order = await syncAfter(4);
      // The phone's order is none of this device's, and must not be withheld while the device is
      // unsure about its own. The own one may not appear a second time in the meantime.
      expect(ordersHere("ZAVAZ__Street__c = 'Storgata 2'")).toHaveLength(1);
      await device.save(ORDER, { Id: order, ZAVAZ__City__c: "Typed here" });
      const [{ Id }] = (await ordersAtOrg(isStreet)) as [Order];
      await (await Office.open(org)).change(ORDER, { Id, ZAVAZ__Visit_Note__c: "Typed there" });
      await sync();
      // After this sync the order still has its local id, and there is no second copy. The next
      // one joins the two: the city typed here and the note typed there end up in one order under
      // the server's id.
      expect(ordersHere(isStreet)).toMatchObject([{ Id: order }]);
      await sync();
      const joined = [{ Id, city: "Typed here", note: "Typed there" }];
      expect([ordersHere(isStreet), await ordersAtOrg(isStreet)]).toEqual([joined, joined]);
    });

    it.each([
      ["all goes well", undefined],
      ["the power goes meanwhile", "UPDATE OR REPLACE `ClientSuccSyncLog`"],
    ])("becomes one again where the office has changed it beyond recognition: %s", async (_, refused) => {
      const order = await syncAfter(4);
      const [{ Id }] = (await ordersAtOrg(isStreet)) as [Order];
      // With another customer the order at the server no longer resembles what was sent. So the
      // device stores it as a separate one, and two stand here until the server can say that they
      // are the same.
      await (await Office.open(org)).change(ORDER, { Id, ZAVAZ__Company__c: "001000000000002AAA" });
      await sync();
      expect(ordersHere(isStreet)).toHaveLength(2);
      // Both copies get an edit of their own. When they are joined, neither may be lost, although
      // one is logged under the server's id and the other under the local one.
      await device.save(ORDER, { Id, ZAVAZ__Visit_Note__c: "Typed there" });
      await device.save(ORDER, { Id: order, ZAVAZ__City__c: "Typed here" });
      device.device.refused = refused;
      await sync();
      device.device.refused = undefined;
      await device.restart();
      await device.takeUp();
      const joined = [{ Id, city: "Typed here", note: "Typed there" }];
      // After the restart, and before another sync, the device already has a single order with
      // both edits. That holds as well where the renaming was cut off, since the restart completes
      // it.
      expect(ordersHere(isStreet)).toEqual(joined);
      await sync();
      expect([ordersHere(isStreet), await ordersAtOrg(isStreet)]).toEqual([joined, joined]);
      expect([...conflicts(), ...unsent()]).toEqual([]);
    });
  });

  it("goes when somebody has deleted it at the server before its id has arrived", async () => {
    await device.save(ORDER, { ZAVAZ__Company__c: CUSTOMER, ZAVAZ__City__c: "Hamar" });
    // A high number stands for as long as the test needs. The list is emptied after the restart.
    org.switches.mishaps.push({ kind: "answer lost", on: "PUT_INSERT", times: 100 });
    void device.sync();
    // waitUntil goes on until the function returns something true, and hands that back. While
    // nothing is found, the comparison gives false. After that it returns the list itself, from
    // which the id is taken.
    const [{ Id }] = await vi.waitUntil(async () => {
      const found = await ordersAtOrg("ZAVAZ__City__c = 'Hamar'");
      return found.length > 0 && (found as [Order]);
    });
    await device.restart();
    await device.takeUp();
    org.switches.mishaps.length = 0;
    // The order was created and deleted at the server before the device has heard of either. It
    // must neither be sent again nor stay here as an unsent record, although no deletion was
    // reported for an id that the device knows.
    await (await Office.open(org)).delete(ORDER, Id);
    await device.sync();
    expect([...ordersHere("ZAVAZ__City__c = 'Hamar'"), ...conflicts(), ...unsent()]).toEqual([]);
  });

  it("goes at the server, too, if it is deleted when the next sync is about to send it again", async () => {
    const order = await device.save(ORDER, { ZAVAZ__Company__c: CUSTOMER, ZAVAZ__City__c: "Hamar" });
    org.switches.mishaps.push({ kind: "answer lost", on: "PUT_INSERT", times: 100 });
    void device.sync();
    await vi.waitUntil(async () => (await ordersAtOrg("ZAVAZ__City__c = 'Hamar'")).length > 0);
    await device.restart();
    await device.takeUp();
    org.switches.mishaps.length = 0;
    // The deletion comes when the upload has begun and is about to read the log. The step then
    // finds nothing to insert, but the org has the order from the first attempt. So a deletion has
    // to follow, for which a second sync may be needed.
    atNextCall(readChanges, "SyncPutInsert", async (read) => {
      await device.delete(order);
      return read();
    });
    await device.sync();
    await device.sync();
    expect([...(await ordersAtOrg("ZAVAZ__City__c = 'Hamar'")), ...unsent()]).toEqual([]);
  });

  it("that another application wants to have on the server goes with those that it refers to", async () => {
    const newOrder = (city: string) => device.save(ORDER, { ZAVAZ__Company__c: CUSTOMER, ZAVAZ__City__c: city });
    const newLine = () => device.save(LINE, { ZAVAZ__Service_Order__c: order, ZAVAZ__Line_Type__c: "Parts" }, order);
    // Declared before the work and filled in during the sync. newLine reads the variable order
    // when it is called, and by then it has its value.
    let [order, other, wanted, later] = ["", "", "", ""];
    await duringSync(async () => {
      [order, other] = [await newOrder("Hamar"), await newOrder("Moss")];
      [wanted, later] = [await newLine(), await newLine()];
    });
    // One line is asked for. It can't be created without its order, so this goes along. The other
    // order and the second line aren't needed for it, and stay in the log.
    await device.sync(structuredClone([...SYNCS.INSERT_LOCAL_RECORDS!]), "INSERT_LOCAL_RECORDS", {
      INSERT_RECORD_IDS: [wanted],
    });
    expect(device.read("SELECT Id FROM ClientSyncLog ORDER BY Id")).toEqual([{ Id: later }, { Id: other }]);
    const [{ Id }] = ordersHere("ZAVAZ__City__c = 'Hamar'") as [Order];
    expect(await ordersAtOrg("ZAVAZ__City__c = 'Hamar'")).toMatchObject([{ Id }]);
    // The second line hasn't gone up, but its order has an id from the server now. The reference
    // has to be replaced even so, or the line would later name an order that no longer exists.
    const references = device.read(`SELECT ZAVAZ__Service_Order__c AS work FROM ${LINE} WHERE Id = '${later}'`);
    expect(references).toEqual([{ work: Id }]);
  });

  it.each(["complete", "answer lost"] as const)("gets to the server also in a circle of three: %s", async (kind) => {
    const newLine = (other?: string) =>
      device.save(LINE, { ZAVAZ__Service_Order__c: KNOWN, ZAVAZ__Work_Detail__c: other }, KNOWN);
    const first = await newLine();
    const last = await newLine(await newLine(first));
    // Closes the circle: the second line names the first, the third the second, and now the first
    // names the third. No sequence has all targets at the server beforehand, so one reference has
    // to be left out at first and sent later.
    await device.save(LINE, { Id: first, ZAVAZ__Work_Detail__c: last });
    if (kind === "answer lost") org.switches.mishaps.push({ kind, on: "PUT_INSERT", times: 1 });
    // A complete answer needs a single sync. If the answer to the insert is lost, a second one may
    // be needed to find the lines and complete the references.
    for (let times = kind === "complete" ? 1 : 2; times > 0; times--) await device.sync();
    expect([...conflicts(), ...unsent()]).toEqual([]);
    const q = `SELECT Id, ZAVAZ__Work_Detail__c FROM ${LINE} WHERE ZAVAZ__Work_Detail__c != null ORDER BY Id`;
    const { body } = await office.get<{ records: Record<string, string>[] }>(
      `/services/data/v60.0/query?${new URLSearchParams({ q })}`,
    );
    const references = new Map(body.records.map((line) => [line["Id"], line["ZAVAZ__Work_Detail__c"]]));
    const [begin] = references.keys();
    // Following the references three times from any line leads back to it. With a reference lost
    // or confused, the chain would end early or in another place.
    expect(references.get(references.get(references.get(begin)))).toBe(begin);
    const here = device.read(
      `SELECT Id, ZAVAZ__Work_Detail__c FROM ${LINE} WHERE ZAVAZ__Work_Detail__c <> '' ORDER BY Id`,
    );
    expect(here).toEqual(body.records.map(({ attributes: _, ...line }) => line));
  });

  it.each([
    { filled: "nobody", told: [{ message: expect.stringMatching(/"Ring twice"; .* What, Subject$/) }] },
    { filled: "the office's own code", told: [] },
  ])(
    "that is an appointment says what it has lost in read-only fields that $filled fills",
    async ({ filled, told }) => {
      const closed = ["Subject", "WhatId"].map((name) => findObject("Event")!.field(name)!);
      // The fields belong to a description that is shared by all tests. So they are changed in
      // place, and opened again at the end.
      const allow = (isOpen: boolean) => {
        for (const field of closed) Object.assign(field, { createable: isOpen, updateable: isOpen });
      };
      const { insert } = Crm.prototype;
      // The office's values for subject and order are added to those that were sent. In the case
      // "nobody" the two fields have been closed just before, so the values are not stored and the
      // appointment lacks both. In the other case it has what the technician typed, and nothing
      // has been lost.
      const inserting = vi.spyOn(Crm.prototype, "insert").mockImplementation(function (this: Crm, object, given) {
        allow(filled !== "nobody");
        const values = { Subject: "Visit", WhatId: KNOWN };
        return insert.call(this, object, { ...given, ...(object === "Event" && values) });
      });
      const times = { StartDateTime: "2026-01-05 08:00:00", EndDateTime: "2026-01-05 09:00:00" };
      const Id = await device.save("Event", { Subject: "Visit", WhatId: KNOWN, ...times });
      // A note from earlier, by which "Ring twice" could not be sent for a third field. The
      // message has to put this together with the two fields that were lost just now, instead of
      // one replacing the other.
      const justClosed = { fields: { "00U": [{ name: "Location" }] }, unsent: { [Id]: { Location: "Ring twice" } } };
      const note = { key: "CLOSED_FIELDS", value: JSON.stringify(justClosed) };
      if (filled === "nobody") device.device.run(insertInto("ClientCache", note));
      await device.sync();
      const conflicts = device.read("SELECT error_message AS message FROM ClientSyncConflict");
      decide("CLIENT_OVERRIDE");
      await device.sync();
      inserting.mockRestore();
      allow(true);
      expect([conflicts, unsent()]).toEqual([told, []]);
    },
  );

  // Both machines name a customer that the technician can't see, and are refused. The valve also
  // has a parent, which tells whose it is, so the next sync sends it without the customer. The
  // pump has nothing else, and remains a matter for the technician.
  it("that is a machine goes without a customer that the technician can't see, if something else tells whose it is", async () => {
    const [machines, hidden] = ["ZAVAZ__Installed_Product__c", "001000000000002AAA"];
    const explorer = await WorkingDevice.start(org, "explorer", [machines, "ZAVAZ__Site__c"]);
    const { viewOf } = Rights.prototype;
    const viewing = vi.spyOn(Rights.prototype, "viewOf").mockImplementation(function (this: Rights, object) {
      const sees = viewOf.call(this, object);
      return (record) => record["Id"] !== hidden && sees(record);
    });
    const Parent = "a0I000000000001EAA";
    const part = await explorer.save(machines, { Name: "Valve", ZAVAZ__Company__c: hidden, ZAVAZ__Parent__c: Parent });
    const alone = await explorer.save(machines, { Name: "Pump", ZAVAZ__Company__c: hidden });
    const refused = () => explorer.read<{ Id: string }>("SELECT Id FROM ClientSyncConflict").map(({ Id }) => Id);
    await explorer.sync();
    expect(refused().sort()).toEqual([part, alone].sort()); // as texts, "_100" comes before "_99"
    await explorer.sync();
    viewing.mockRestore();
    expect(refused()).toEqual([alone]);
    // Ids that begin with a0I0 come from the server, while local ones go on with an underscore. So
    // a match means that the valve has really been created, and with its parent.
    const valves = explorer.read(
      `SELECT ZAVAZ__Parent__c AS Parent FROM ${machines} WHERE Name = 'Valve' AND Id LIKE 'a0I0%'`,
    );
    expect(valves).toContainEqual({ Parent });
    explorer.stop();
  });

  // Without a customer the order is refused. A photo, a new appointment and a known one already
  // hang on it. If the order is given up, the photo goes, while the appointments stay and must no
  // longer name it.
  it("that the server refuses waits for the technician, who may give it up", async () => {
    const Id = await device.save(ORDER, { ZAVAZ__City__c: "Molde" });
    device.device.files.picked = { name: "pump.jpg", content: "x" };
    await ask(AttachFile, { recordId: Id });
    await device.save("Event", { Subject: "Visit", WhatId: Id, StartDateTime: "2026-01-05 08:00:00" });
    await device.save("Event", { Id: "00U000000000001EAA", Subject: "Visit", WhatId: Id });
    await device.sync();
    expect(conflicts()).toEqual([{ Id, operation: "insert", error_type: "error", override_flag: "" }]);
    // The word to delete comes while the order is on its way once more. The refusal that arrives
    // then must not cover the word up, so that the next sync carries it out.
    await duringSync(async () => decide("CLIENT_DELETE")); // while the server refuses it once more
    await device.sync();
    expect([...conflicts(), ...unsent(), ...ordersHere(`Id = '${Id}'`), ...device.device.files]).toEqual([]);
    const visits = device.read("SELECT WhatId FROM Event WHERE Subject = 'Visit' ORDER BY WhatId");
    expect(visits).toEqual([{ WhatId: "" }, { WhatId: KNOWN }]); // the known appointment is for its own order again
  });

  it("that is a machine and given up leaves the order its own machine, and a part in the place to which it was moved", async () => {
    const machines = "ZAVAZ__Installed_Product__c";
    const explorer = await WorkingDevice.start(org, "explorer", [machines, "ZAVAZ__Site__c"]);
    const [order, part] = [`${ORDER} WHERE Id = '${KNOWN}'`, "a0I000000000002EAA"];
    const machineOf = `SELECT ZAVAZ__Component__c AS machine FROM ${order}`;
    // The order's machine before any change. Giving up the new one must lead back to this value,
    // and not to an empty field.
    const before = explorer.read(machineOf);
    const place = "a0S000000000001EAA";
    const made = await explorer.save(machines, { Name: "Pump", ZAVAZ__Company__c: "nobody", ZAVAZ__Site__c: place });
    await explorer.save(ORDER, { Id: KNOWN, ZAVAZ__Component__c: made });
    // Two fields are changed in one save, the machine of which the part is a component and the
    // place. The first refers to the machine that is given up later, the second doesn't.
    await explorer.save(machines, { Id: part, ZAVAZ__Parent__c: made, ZAVAZ__Site__c: place });
    await explorer.sync();
    explorer.device.run("UPDATE ClientSyncConflict SET override_flag = 'CLIENT_DELETE'");
    await explorer.sync();
    expect(explorer.read(machineOf)).toEqual(before);
    const moved = `SELECT ZAVAZ__Parent__c AS whole, ZAVAZ__Site__c AS place FROM ${machines} WHERE Id = '${part}'`;
    // The reference to the lost machine is empty, while the place was the technician's own choice,
    // and stays.
    expect(explorer.read(moved)).toEqual([{ whole: "", place }]);
    explorer.stop();
  });

  // A machine without a serial number can't go up yet. That alone is no reason to trouble the
  // technician. It becomes one when an order refers to the machine, since then the order is stuck
  // as well.
  it("that is a machine and lacks a value is told while an order waits for it, until that goes or the machine is given up", async () => {
    const machines = "ZAVAZ__Installed_Product__c";
    const explorer = await WorkingDevice.start(org, "explorer", [machines]);
    const told = () => explorer.read<{ Id: string }>("SELECT Id FROM ClientSyncConflict").map(({ Id }) => Id);
    const make = async (Name: string) => {
      const Id = await explorer.save(machines, { Name, ZAVAZ__Company__c: CUSTOMER });
      explorer.device.run(insertInto("ClientSyncLogTransient", { Id, ObjectName: machines })); // as the explorer does
      return Id;
    };
    const pump = await make("Pump");
    await explorer.sync();
    expect(told()).toEqual([]);
    await explorer.save(ORDER, { Id: KNOWN, ZAVAZ__Component__c: pump, ZAVAZ__City__c: "Molde" });
    await explorer.sync();
    // "Kiel" is still the city at the server: the order waits for the pump, and its other change
    // waits with it. The row names the pump, since that is where something has to be done.
    expect([told(), (await ordersAtOrg(`Id = '${KNOWN}'`))[0]!.city]).toEqual([[pump], "Kiel"]);
    await explorer.save(machines, { Id: pump, ZAVAZ__Serial_Lot_Number__c: "P-1" });
    await explorer.sync();
    expect([told(), (await ordersAtOrg(`Id = '${KNOWN}'`))[0]!.city]).toEqual([[], "Molde"]);

    const valve = await make("Valve");
    await explorer.save(ORDER, { Id: KNOWN, ZAVAZ__Component__c: valve, ZAVAZ__City__c: "Moss" });
    await explorer.sync();
    explorer.device.run("UPDATE ClientSyncConflict SET override_flag = 'CLIENT_DELETE'");
    await explorer.sync();
    const left = explorer.read("SELECT Id FROM ClientSyncLogTransient UNION SELECT Id FROM ClientSyncLog");
    // After the valve is given up, the order has nothing to wait for and goes up. Both the
    // ordinary log and the table of machines held back are empty, so nothing comes up again later.
    expect([told(), left, (await ordersAtOrg(`Id = '${KNOWN}'`))[0]!.city]).toEqual([[], [], "Moss"]);
    explorer.stop();
  });

  // The order is gone by the time the page saves a line for it. The line can come with the order
  // as its parent or as a record by itself. In both cases it has no order to go to, and has to
  // vanish without a question.
  it.each([{ page: "the order's" }, { page: "its own" }])(
    "takes a line along that $page page saves as it is given up",
    async (example) => {
      const order = await device.save(ORDER, { ZAVAZ__City__c: "Molde" });
      await device.sync();
      decide("CLIENT_DELETE");
      await device.sync();
      const line = { ZAVAZ__Service_Order__c: order, ZAVAZ__Line_Type__c: "Parts" };
      const Id = await device.save(LINE, line, example.page === "its own" ? undefined : order);
      await device.sync();
      expect([...conflicts(), ...unsent(), ...device.read(`SELECT Id FROM ${LINE} WHERE Id = '${Id}'`)]).toEqual([]);
    },
  );

  it("still waits when a page saves it in the moment in which the server confirms its deletion", async () => {
    const Id = await device.save(LINE, { ZAVAZ__Service_Order__c: KNOWN, ZAVAZ__Line_Type__c: "Parts" }, KNOWN);
    org.switches.mishaps.push({ kind: "answer lost", on: "PUT_INSERT" });
    void device.sync();
    // The line has been marked as sent, and the answer is lost. So the deletion below can't just
    // drop the log entry, but has to go to the server as well.
    await expect.poll(() => device.read(`SELECT Id FROM ClientSyncLog WHERE sent = 'true'`)).toHaveLength(1);
    await device.restart();
    org.switches.mishaps.length = 0;
    await device.takeUp();
    const record = await Data.getRecord({ Id });
    await device.delete(Id);
    // This call comes when the server has confirmed the deletion and the step is tidying up. The
    // page, which had the line open, saves it in that moment. The tidying must not take this new
    // entry along.
    atNextCall(forgetRecentItems, "SyncPutDelete", async () => {
      record.setValue("Work_Description", "Pump");
      const { change } = await record.writeRecord();
      await SyncData.writeSyncRecords({ insertRecords: change ? [change] : [] });
    });
    await device.sync();
    expect(unsent()).toEqual([{ Id }]);
  });
});

// The device has sent "Moss" without hearing of it, and the technician types "Mandal" on top.
// Somebody else's note doesn't touch that. "Bergen" in the same field needs a question, even
// though it was typed under the technician's own name.
it.each([
  { who: "somebody else", user: "dispatch@demo.example", theirs: { ZAVAZ__Visit_Note__c: "Use the gate" } },
  { who: "the technician on another device", user: USERNAME, theirs: { ZAVAZ__City__c: "Bergen" }, isAsked: true },
])(
  "goes on from a change that the server has taken without the device's knowledge, and $who has gone on with",
  async (example) => {
    device.set("IPAD018_SET016", "true"); // the server hears of changed fields only
    await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Moss" });
    org.switches.mishaps.push({ kind: "answer lost", on: "ONE_CALL_SYNC" });
    void device.sync();
    await expect.poll(() => ordersAtOrg("ZAVAZ__City__c = 'Moss'")).toHaveLength(1);
    await device.restart();
    org.switches.mishaps.length = 0;
    await device.takeUp();
    await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Mandal" });
    await (await Office.open(org, example.user)).change(ORDER, { Id: KNOWN, ...example.theirs });
    await device.sync(undefined, "ONECALLSYNC", { USER_INFO: { UserId: "005000000000001AAA" } });
    expect(conflicts()).toHaveLength(example.isAsked ? 1 : 0);
    decide("CLIENT_OVERRIDE");
    await device.sync();
    expect([...conflicts(), ...unsent()]).toEqual([]);
    // Where nobody has typed a note, the order still has the one that it had at the beginning. So
    // the comparison shows that nothing besides the city was changed.
    const note = example.theirs.ZAVAZ__Visit_Note__c ?? "Priority High";
    expect(await ordersAtOrg(`Id = '${KNOWN}'`)).toEqual([{ Id: KNOWN, city: "Mandal", note }]);
  },
);

describe("while a sync runs", () => {
  // The answer to "Bodø" arrives after "Narvik" was typed. The device must neither put the older
  // value back nor take the newer one for sent: it goes up with the next sync.
  it("the technician may go on with a record, and nothing is lost", async () => {
    await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Bodø" });
    await duringSync(() => device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Narvik" }));
    expect(ordersHere(`Id = '${KNOWN}'`)).toMatchObject([{ city: "Narvik" }]);
    await device.sync();
    expect(ordersHere(`Id = '${KNOWN}'`)).toMatchObject([{ city: "Narvik" }]);
    expect(await ordersAtOrg(`Id = '${KNOWN}'`)).toMatchObject([{ city: "Narvik" }]);
  });

  it("what was saved is taken up once, or not at all where the device can't write: it would go up a second time", async () => {
    await duringSync(() => device.save(ORDER, { ZAVAZ__Company__c: CUSTOMER, ZAVAZ__City__c: "Hamar" }));
    // A trigger that makes deletions from this table fail, as on a full disk. What was saved
    // during the sync is moved from here to the ordinary log. If the copy were kept while the
    // original can't be removed, the order would go up from both.
    const refuse = "BEFORE DELETE ON ClientSuccSyncLog BEGIN SELECT RAISE(ABORT, 'The disk is full'); END";
    device.device.run(`CREATE TRIGGER full ${refuse}`);
    await device.sync();
    // Counts the order at the org together with what is still waiting. One is right in either
    // case: sent and gone from the log, or not sent and still there. Two would mean that it goes
    // up again.
    expect([...(await ordersAtOrg("ZAVAZ__City__c = 'Hamar'")), ...unsent()]).toHaveLength(1);
  });

  it("a new record may be saved as it is in the very moment in which it gets its id", async () => {
    const lines = () => device.read(`SELECT Id FROM ${LINE} WHERE ZAVAZ__Service_Order__c = '${KNOWN}'`);
    const before = lines().length;
    const values = { ZAVAZ__Service_Order__c: KNOWN, ZAVAZ__Line_Type__c: "Parts" };
    const Id = await device.save(LINE, values, KNOWN);
    // In place of the sync's own write, the page saves the line with the values that it has, and
    // under the local id. The line must be recognised as the same one, and must not become another
    // record.
    vi.spyOn(SyncData, "writeSyncRecords").mockImplementationOnce(() => {
      const saved = device.save(LINE, { ...values, Id }, KNOWN);
      return Deferred.of(saved.then(() => {})).promise();
    });
    await device.sync();
    await device.sync();
    // One line more than before, and not two.
    expect(lines()).toHaveLength(before + 1);
    expect(unsent()).toEqual([]);
  });

  it("what the technician has typed is nobody else's change, however fast they go on", async () => {
    // The test puts an edit into as many gaps of the sync as it can reach: at the replay of
    // waiting changes, before and after the log is read, and after the server's state was fetched.
    // Each time the device compares values, and must recognise all of them as the technician's
    // own.
    const type = (Id: string, city: string) => device.save(ORDER, { Id, ZAVAZ__City__c: city });
    await duringSync(() => type(KNOWN, "Bodø"));
    const { writeSyncRecords } = SyncData;
    vi.spyOn(SyncData, "writeSyncRecords").mockImplementationOnce((replayed) =>
      Deferred.of(type(KNOWN, "Narvik").then(() => writeSyncRecords(replayed))).promise(),
    );
    const made = await device.save(ORDER, { ZAVAZ__Company__c: CUSTOMER, ZAVAZ__City__c: "Bodø" });
    atNextCall(readChanges, "SyncPutInsert", async (read) => {
      await type(made, "Narvik");
      return read();
    });
    atNextCall(readChanges, "SyncPutUpdate", async (read) => {
      await device.save(ORDER, { Id: KNOWN, ZAVAZ__Visit_Note__c: "Use the gate" });
      const found = await read();
      await device.save(ORDER, { Id: KNOWN, ZAVAZ__Visit_Note__c: "Ring first" });
      return found;
    });
    atNextCall(refreshRecords, "SyncPutInsert", async (refresh) => {
      const received = await refresh();
      // By now the order has the server's id, so the edit is saved under the one that
      // refreshRecords has just returned.
      await type(String(received[0]!["Id"]), "Alta");
      return received;
    });
    await device.sync([...structuredClone(UPLOAD), ["SyncFetchUpdatedRecords"]]);
    expect(conflicts()).toEqual([]);
    await device.sync();
    // One is KNOWN with "Narvik", the other the new order with "Alta", the last city typed in
    // each.
    expect(await ordersAtOrg("ZAVAZ__City__c IN ('Narvik', 'Alta')")).toHaveLength(2);
  });

  it.each([
    { answer: "arrives", isLost: false },
    { answer: "gets lost", isLost: true },
  ])("what the server stores in a form of its own is nobody else's change: its answer $answer", async ({ isLost }) => {
    const { technician } = device.device;
    const { post } = technician;
    const typed = new Deferred();
    technician.post = async (path, body, headers) => {
      // Takes away the space at the end before the org sees it, so that the org stores something
      // other than what was sent, as a server that trims its texts would do. The device then finds
      // a difference that nobody has typed.
      const answer = await post<never>(path, String(body).replace("Use the gate ", "Use the gate"), headers);
      // Requests without the text with a space pass by. The rest runs once, since the next text
      // has a comma in that place.
      if (!String(body).includes("Use the gate ")) return answer;
      await device.save(ORDER, { Id: KNOWN, ZAVAZ__Visit_Note__c: "Use the gate, then ring" });
      // In this case the device is cut off before it can handle the answer. After the restart it
      // has to find out by comparison that the trimmed text is its own.
      if (isLost) device.device.requestsLeft = 0;
      typed.resolve();
      return answer;
    };
    const sync = () => {
      const state = { USER_INFO: { UserId: "005000000000001AAA" } };
      return device.sync([...structuredClone(UPLOAD), ["SyncFetchUpdatedRecords"]], "ONECALLSYNC", state);
    };
    await device.save(ORDER, { Id: KNOWN, ZAVAZ__Visit_Note__c: "Use the gate " });
    const first = sync();
    await typed;
    if (isLost) {
      await device.restart();
      await device.takeUp();
    } else await first;
    await sync();
    expect(conflicts()).toEqual([]);
    expect(await ordersAtOrg(`Id = '${KNOWN}'`)).toMatchObject([{ note: "Use the gate, then ring" }]);
  });

  it("what the server has made of a colleague's order comes back, also where this sync has fetched it before", async () => {
    passSeconds();
    await device.sync();
    const colleagues = await ordersAtOrg("OwnerId = '005000000000003AAA'");
    // Looks for an order of a colleague's that the device doesn't have. The next step puts a row
    // with two columns in its place, which leads the sync to fetch the order before the upload.
    const { Id, note } = colleagues.find((order) => ordersHere(`Id = '${order.Id}'`).length === 0)!;
    device.device.run(insertInto<string>(ORDER, { Id, ZAVAZ__Visit_Note__c: note })); // it lacks everything else
    const { technician } = device.device;
    const { post } = technician;
    technician.post = (path, body, headers) =>
      post<never>(path, String(body).replace("Use the gate ", "Use the gate"), headers);
    await device.save(ORDER, { Id, ZAVAZ__Visit_Note__c: "Use the gate " });
    await device.sync([...structuredClone(UPLOAD), ["SyncFetchUpdatedRecords"]]);
    // The device shows the text without the space, as the server has stored it. If the order
    // counted as already fetched in this sync, the text with the space would remain here.
    expect(ordersHere(`Id = '${Id}'`)).toMatchObject([{ note: "Use the gate" }]);
  });

  it("a new record stays with the one that the technician has chosen last", async () => {
    const newOrder = () => device.save(ORDER, { ZAVAZ__Company__c: CUSTOMER, ZAVAZ__City__c: "Hamar" });
    const [first, last] = [await newOrder(), await newOrder()];
    const line = await device.save(LINE, { ZAVAZ__Service_Order__c: first, ZAVAZ__Line_Type__c: "Parts" });
    const { responseHandler: handle } = SyncPutInsert.prototype;
    // Just before the answer is handled, the technician moves the line to the other order. Both
    // orders are getting their ids in this answer, so the replacement has to work on what the line
    // names now, and not on what was sent.
    vi.spyOn(SyncPutInsert.prototype, "responseHandler").mockImplementationOnce(async function (
      this: SyncPutInsert,
      ...answer
    ) {
      await device.save(LINE, { Id: line, ZAVAZ__Service_Order__c: last });
      return handle.apply(this, answer);
    });
    await device.sync();
    const { [line]: Id, [last]: chosen } = SyncData.getOpenRecordRemoteIds();
    // The line may still have its local id or have the server's, so both are searched for. Either
    // way it has to name the order chosen last, under the id from the server.
    const lines = device.read(`SELECT ZAVAZ__Service_Order__c AS chosen FROM ${LINE} WHERE Id IN ('${line}', '${Id}')`);
    expect(lines).toEqual([{ chosen }]);
  });

  it("a new line is gone here, too, where the org's own code adds it to another one", async () => {
    const ofOrder = `FROM ${LINE} WHERE ZAVAZ__Service_Order__c = '${KNOWN}'`;
    const [known] = device.read<{ Id: string }>(`SELECT Id ${ofOrder} ORDER BY Id`);
    // When a new line is stored, the org's code adds its text to a known line and removes the new
    // one. The server doesn't report this removal, since it happened within the technician's own
    // upload. findDeletedUploads is there for such records.
    org.ownCode.push(({ object, record, before, crm }) => {
      if (object !== LINE || before) return undefined;
      return () => {
        crm.update(known!.Id, { ZAVAZ__Work_Description__c: record["ZAVAZ__Work_Description__c"] });
        crm.remove(record.Id, { isTakenBack: true });
      };
    });
    const part = { ZAVAZ__Line_Type__c: "Parts", ZAVAZ__Work_Description__c: "One more seal" };
    await device.save(LINE, { ZAVAZ__Service_Order__c: KNOWN, ...part }, KNOWN);
    await device.sync([...structuredClone(UPLOAD), ["SyncFetchUpdatedRecords"]]);
    const seals = device.read(`SELECT Id ${ofOrder} AND ZAVAZ__Work_Description__c = 'One more seal'`);
    // One line has the text, and it is the known one. The new line has gone from the device as
    // well, although its upload succeeded.
    expect(seals).toEqual([known]);
  });

  // The line is stored at the server when the technician deletes it, and the device learns its id
  // after that. The deletion has to be carried over to this id, or the line would come back with
  // the next download.
  it("a new record that is deleted on its way doesn't come back", async () => {
    const linesHere = () =>
      device.read(`SELECT Id FROM ${LINE} WHERE ZAVAZ__Service_Order__c = '${KNOWN}' ORDER BY Id`);
    const before = linesHere();
    const line = await device.save(LINE, { ZAVAZ__Service_Order__c: KNOWN, ZAVAZ__Line_Type__c: "Parts" }, KNOWN);
    await duringSync(() => device.delete(line));
    expect(linesHere()).toEqual(before);
    await device.sync();
    // A device that starts anew gets its records from the server, so its lines show that the
    // deletion has arrived there, too.
    const fresh = await WorkingDevice.start(org, "phone");
    expect(fresh.read(`SELECT Id FROM ${LINE} WHERE ZAVAZ__Service_Order__c = '${KNOWN}' ORDER BY Id`)).toEqual(before);
    fresh.stop();
  });

  // A page that was still open saves the line of work again after its deletion, under the same
  // local id, and then a single field. The last saves count: one order arrives, with the values of
  // both, and without "Hamar".
  it("a new record that is deleted on its way, and saved on a page that was open, arrives as it was saved", async () => {
    const Id = await device.save(ORDER, { ZAVAZ__Company__c: CUSTOMER, ZAVAZ__City__c: "Hamar" });
    await duringSync(async () => {
      await device.delete(Id);
      await device.save(ORDER, { Id, ZAVAZ__Company__c: CUSTOMER, ZAVAZ__City__c: "Narvik" });
      await device.save(ORDER, { Id, ZAVAZ__Visit_Note__c: "Ring first" });
    });
    await device.sync();
    const saved = [{ city: "Narvik", note: "Ring first" }];
    expect(await ordersAtOrg("ZAVAZ__City__c IN ('Hamar', 'Narvik')")).toMatchObject(saved);
    expect(ordersHere("ZAVAZ__City__c IN ('Hamar', 'Narvik')")).toMatchObject(saved);
  });

  it("a new record that is deleted and saved again arrives as it was saved, even if the org has got it before", async () => {
    const isCity = "ZAVAZ__City__c IN ('Hamar', 'Narvik')";
    const Id = await device.save(ORDER, { ZAVAZ__Company__c: CUSTOMER, ZAVAZ__City__c: "Hamar" });
    org.switches.mishaps.push({ kind: "answer lost", on: "PUT_INSERT", times: 100 });
    void device.sync();
    await expect.poll(() => ordersAtOrg(isCity)).toHaveLength(1);
    // Stops the sync without restarting the device, so what the running client knows of the
    // unfinished upload is still there. The test goes on when everything has come to rest, since
    // otherwise a late step might mix with the deletion.
    device.device.manager.stopSync(true);
    await device.device.comeToRest();
    org.switches.mishaps.length = 0;
    await device.delete(Id);
    await device.save(ORDER, { Id, ZAVAZ__Company__c: CUSTOMER, ZAVAZ__City__c: "Narvik" });
    await device.sync();
    // The org has "Hamar" from the first attempt. One order with "Narvik" means that the new save
    // was joined with it or has replaced it: it must not stand beside it.
    expect(await ordersAtOrg(isCity)).toMatchObject([{ city: "Narvik" }]);
    expect(ordersHere(isCity)).toMatchObject([{ city: "Narvik" }]);
  });
});
