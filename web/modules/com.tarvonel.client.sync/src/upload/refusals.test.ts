/*
 * Plays syncs between one device and a simulated org that refuses, stumbles or hides records, and
 * checks which changes end up as conflicts, which stay unsent and what both sides hold afterwards.
 * A test saves changes on the device, arms the org through its mishaps, its own code or altered
 * answers, and then syncs. Where a conflict needs an answer, decide() gives it and the next sync
 * acts on it. Mishaps stay armed unless they carry a count or are replaced, so the order of
 * arming, saving and syncing matters.
 */
import { expect, it, vi } from "vitest";
import { ask } from "#modules/com.tarvonel.client.mvc/src/testing/ask";
import { AttachFile } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import { insertInto } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { noteComputedFields } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/computed-fields";
import { Rights } from "#org/crm/rights";
import { Refusal } from "#org/refusal";
import type { Entry } from "#org/service/envelope";
import { Office } from "../testing/office.ts";
import { speakAnotherLanguage } from "../testing/other-language.ts";
import { getDetailedSyncConflicts } from "../utils/conflicts.ts";
import {
  changeAnswers,
  changeDevice,
  conflicts,
  decide,
  device,
  KNOWN,
  ordersAtOrg,
  ordersHere,
  org,
  unsent,
} from "./testing/org-and-device.ts";
import { CUSTOMER, LINE, ORDER } from "./testing/working-device.ts";

it.each([
  ["only names another one", { valueMap: [{ key: "ERROR", valueMap: [{ key: "Locked", values: [KNOWN] }] }] }],
  ["has taken none of them", { success: false, message: "Locked", valueMap: null }],
])("says which new records the org has refused, also when it %s", async (_, refusal) => {
  // The original post is taken out before it is replaced, because the wrapper has to call it and
  // would otherwise call itself.
  const { technician } = device.device;
  const { post } = technician;
  technician.post = async (path, body, headers) => {
    const answer = await post<{ valueMap?: Entry[] }>(path, body, headers);
    const inserts = answer.body.valueMap?.find(({ key }) => key === "PUT_INSERT");
    // The org's real verdict on the inserts is swapped for one that names neither new record: it
    // blames KNOWN, or gives no ids at all. The device therefore has to find out by itself which
    // insert failed.
    if (inserts) inserts.lstInternal_Response = [refusal as never];
    return answer as never;
  };
  const Id = await device.save(ORDER, { ZAVAZ__Company__c: CUSTOMER });
  // The Id of this order is not kept, because it must not turn up among the conflicts: being busy
  // is no refusal.
  await device.save(ORDER, { ZAVAZ__Company__c: CUSTOMER, ZAVAZ__City__c: "Oslo" });
  // the org fails over both together, and is busy when it gets the second one alone
  org.switches.mishaps.push({ kind: "service fails", on: "Oslo", times: 1 }, { kind: "busy", on: "Oslo" });
  await device.sync();
  expect(conflicts()).toEqual([{ Id, operation: "insert", error_type: "error", override_flag: "" }]);
});

it("blames no single change over which the org stumbles only for a moment", async () => {
  org.switches.mishaps.push({ kind: "service fails", on: "Oslo", times: 1 });
  await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Oslo" });
  expect(await device.sync()).toBe(true);
  expect([...conflicts(), ...unsent()]).toEqual([]);
});

it("sends a change that the office has refused by itself once it is corrected", async () => {
  org.switches.mishaps.push({ kind: "trigger fails", on: "Oslo" });
  await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Oslo" });
  await device.sync();
  expect(conflicts()).toMatchObject([{ error_type: "error", override_flag: "" }]);
  // The mishap on "Oslo" is still armed here, so the change gets through only because its value is
  // now "Moss". No decide() is needed, since saving the record again is enough to have it sent.
  await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Moss" });
  await device.sync();
  expect(await ordersAtOrg(`Id = '${KNOWN}'`)).toMatchObject([{ city: "Moss" }]);
  expect([...conflicts(), ...unsent()]).toEqual([]);
});

it.each(["together", "object by object"])(
  "tells of each record that the office has refused, also where several objects have the same reason: listed %s",
  async (how) => {
    org.ownCode.push(({ before }) => {
      // Only writes to records that already exist have a state before, so this refuses the three
      // updates below, all with the same message.
      if (before) throw new Refusal(400, "The month is closed");
    });
    if (how === "object by object") changeAnswers((parts) => parts.map(withErrorsApart));
    const [contact] = device.read<{ Id: string }>("SELECT Id FROM Contact");
    await device.save("Contact", { Id: contact!.Id, LastName: "Berg" });
    const orders = [KNOWN, "a0W000000000002EAA"];
    for (const Id of orders) await device.save(ORDER, { Id, ZAVAZ__City__c: "Oslo" });
    await device.sync();
    // One contact and two orders share the reason, so three conflicts are expected. A reader of
    // the answer that stopped at the first object or the first ERROR entry would miss some.
    expect(conflicts()).toMatchObject([contact!.Id, ...orders].map((Id) => ({ Id, error_type: "error" })));
  },
);

/**
 * Splits the errors of a part's first answer: one ERROR entry with the values [a, b] becomes two
 * ERROR entries with [a] and [b]. Other entries stay as they are, and a part without an answer is
 * passed through.
 */
function withErrorsApart(part: Entry & { lstInternal_Response?: Entry[] }): object {
  const { lstInternal_Response: [answer] = [] } = part;
  const apart = (entry: Entry): Entry[] =>
    entry.key === "ERROR" ? entry.valueMap!.map((each) => ({ key: "ERROR", valueMap: [each] })) : [entry];
  return answer ? { ...part, lstInternal_Response: [{ ...answer, valueMap: answer.valueMap?.flatMap(apart) }] } : part;
}

it("asks nothing about a line that the office has locked or changed, and only a formula has changed here", async () => {
  const [locked, typed, priced] = ["a0L000000000001EAA", "a0L000000000002EAA", "a0L000000000003EAA"] as const;
  const [changed, inHand] = ["a0L000000000004EAA", "a0L000000000005EAA"] as const;
  let refusals = 0;
  const [sum, note] = ["ZAVAZ__Estimated_Line_Total__c", "ZAVAZ__Work_Description__c"] as const;
  org.ownCode.push(({ object, record }) => {
    // Counts only attempts for inHand: the first finds 0 and falls through to the refusal below,
    // and later ones find 1 or more and are accepted.
    if (record.Id === inHand && refusals++ > 0) return;
    if (record.Id !== changed && object === LINE) throw new Refusal(400, "The line has been invoiced");
  });
  const lines = { [sum]: [locked, typed, changed, inHand] };
  // Marks the sum as computed on four lines but not on priced, whose sum therefore counts as typed
  // and must lead to a question when it is refused.
  await noteComputedFields({ recordId: KNOWN, processId: "WO_EDIT", values: {}, lines });
  for (const Id of [locked, changed, inHand]) await device.save(LINE, { Id, [sum]: 99 }, KNOWN);
  // This line carries a typed note beside the computed sum, so the refusal can't be settled by
  // quietly dropping the change.
  await device.save(LINE, { Id: typed, [sum]: 99, [note]: "Oil" }, KNOWN);
  await device.save(LINE, { Id: priced, [sum]: 99 }, KNOWN); // in a section whose sums are typed
  await (await Office.open(org)).change(LINE, { Id: changed, [sum]: 400 });
  // The second round shows that the two open questions neither vanish nor multiply while nobody
  // has decided them.
  for (let sync = 0; sync < 2; sync++) {
    await device.sync();
    expect(conflicts()).toMatchObject([{ Id: typed, override_flag: "" }, { Id: priced }]);
  }
  expect(unsent()).toEqual([{ Id: typed }, { Id: priced }]);
  const sums = `SELECT ${sum} AS sum FROM ${LINE} WHERE Id IN ('${locked}', '${changed}', '${inHand}') ORDER BY Id`;
  // In the order of the Ids: the locked line falls back to 37.5, the changed one takes the
  // office's 400, and inHand keeps its 99 because a later attempt was accepted.
  expect(device.read(sums)).toEqual([{ sum: 37.5 }, { sum: 400 }, { sum: 99 }]);
});

it("tells in the technician's language what the office no longer takes, until they have read it, also in another one", async () => {
  const fields = { a0W: [{ name: "ZAVAZ__City__c", label: "City", type: "string" }] };
  // The closed fields are listed under the first three characters of the record Ids, here those of
  // the orders, and the label given here is what the message shows.
  device.device.run(insertInto("ClientCache", { key: "CLOSED_FIELDS", value: JSON.stringify({ fields, unsent: {} }) }));
  await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Oslo" });
  const otherLanguage = speakAnotherLanguage();
  await device.sync();
  const error_message = 'das Amt no longer takes what you have typed in these fields: City "Oslo"';
  expect(await getDetailedSyncConflicts()).toMatchObject([{ error_message }]);
  otherLanguage.mockRestore();
  // The language is switched back and another field is saved before the next sync, yet the
  // conflict has to outlast both, since nobody has decided it.
  await device.save(ORDER, { Id: KNOWN, ZAVAZ__Visit_Note__c: "Ring twice" });
  await device.sync();
  expect(conflicts()).toEqual([{ Id: KNOWN, operation: "update", error_type: "error", override_flag: "" }]);
});

it.each([
  ["ZAVAZ__Checklist__c", "ZAVAZ__What_Id__c"],
  [LINE, ORDER],
])("goes on where the office has never shown to whom a %s belongs", async (object, hidden) => {
  await changeDevice("phone", [object]);
  // Any statement that names this column now fails in SQLite, so the sync has to look up which
  // columns exist before it uses them.
  device.device.run(`ALTER TABLE ${object} DROP COLUMN ${hidden}`);
  await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Moss" });
  await (await Office.open(org)).delete(ORDER, KNOWN);
  // A new order makes the sync replace a local id as well, which has to work although one of the
  // places for such ids is gone.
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
    // Office and device change different fields of the same order, so both changes can stand and
    // no conflict is expected for it.
    await (await Office.open(org)).change(ORDER, { Id: changed, ZAVAZ__Visit_Note__c: "Ring twice" });
    // Here the shared call itself fails whatever it carries, so the sync reports false and no
    // record may be blamed.
    org.switches.mishaps = [{ kind, on: "ONE_CALL_SYNC" }];
    expect([await device.sync(), conflicts()]).toEqual([false, []]);

    org.switches.mishaps = [{ kind, on: "Poison" }];
    expect(await device.sync()).toBe(true);
    expect(conflicts()).toEqual([{ Id: poisoned, operation: "update", error_type: "error", override_flag: "" }]);
    // The three orders with "Moss" are KNOWN, the one that the office has changed too, and the new
    // one. Only the poisoned update is left on the device.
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
  // The account has nothing to do with the hidden orders, so it must be gone from the unsent
  // changes after this sync.
  await device.save("Account", { Id: CUSTOMER, Phone: "123" });
  org.switches.mishaps = [{ kind: "forbidden", on: "ZAVAZ__Service_Order" }];
  expect(await device.sync()).toBe(true);
  expect(conflicts()).toMatchObject([{ Id: created }, { Id: KNOWN }]);
  // The line is unsent but has no conflict of its own: it waits for its order, which the org
  // doesn't have yet.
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
  // The spy sits on the prototype and so affects every Rights object until it is restored.
  const viewing = vi.spyOn(Rights.prototype, "viewOf").mockReturnValue(({ Id }) => Id !== KNOWN);
  await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Oslo" });
  await device.sync();
  const undecided = () => conflicts().filter((conflict) => !conflict["override_flag"]);
  await expect.poll(undecided).toHaveLength(2); // the photo goes up after the change, and is refused, too
  // The photo's upload outlasts the awaited sync, so the decisions are made only once the manager
  // has come to rest.
  await expect.poll(() => device.device.manager.getIsRunning()).toBe(false);
  decide("SERVER_OVERRIDE");
  await device.sync();
  viewing.mockRestore();
  // The file's content "x" and one unsent entry must survive, although the change of the order has
  // been given up.
  expect([unsent().length, [...device.device.files.values()]]).toEqual([1, ["x"]]);
});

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
    // Three changes are waiting: an update, an insert and a deletion. With 3 refusals each fails
    // once and succeeds within the same sync; with 6 each fails twice and is left for the next
    // one.
    let refusals = 3 * attempts;
    org.ownCode.push(({ object }) => {
      // The object is tested first, so writes to other objects don't use up the count. Starting
      // from 3, the values 3, 2 and 1 refuse, and from 0 on everything is accepted.
      if (![ORDER, LINE].includes(object) || refusals-- <= 0) return undefined;
      throw new Refusal(400, "UNABLE_TO_LOCK_ROW, unable to obtain exclusive access to this record");
    });
    await device.sync();
    // the technician can read why the change waits
    expect([unsent().length, conflicts().map((row) => row["override_flag"])]).toEqual([left, decisions]);
    // The waiting changes already carry CLIENT_OVERRIDE, so this sync sends them without a call of
    // decide().
    await device.sync();
    expect([unsent(), conflicts(), (await ordersAtOrg("ZAVAZ__City__c = 'Vadsø'")).length]).toEqual([[], [], 2]);
  },
);
