/*
 * Saves a machine as its page would and checks what is answered, what is stored and what is logged
 * for the sync. `save` reads the record and the page's layout first and then asks `SaveRecord`, so
 * a test names only what differs from an ordinary save. The tests share one device and mostly the
 * same machine, and run in order: each one starts from the values that the earlier ones have left.
 * A test that makes the device refuse statements therefore has to lift that again.
 */
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { KLOR } from "#lib/utils";
import { ask } from "#modules/com.tarvonel.client.mvc/src/testing/ask";
import { startDevice } from "#modules/com.tarvonel.client.sync/src/testing/start-device";
import type { StoredRecord } from "../records.ts";
import type { PageFieldInfo, SaveQuestion, ValidationRule, Values } from "../requests.ts";
import { GetPageData } from "./get-page-data.ts";
import { GetPageLayout } from "./get-page-layout.ts";
import { SaveRecord } from "./save-record.ts";

const MACHINE = "ZAVAZ__Installed_Product__c";
const SERIAL = "ZAVAZ__Serial_Lot_Number__c";
const ID = "a0I000000000001EAA";

const { device } = await startDevice();

beforeAll(async () => {
  await device.open();
  await device.readMetadata();
  vi.stubGlobal("parent", { KLOR });
});
afterAll(() => vi.unstubAllGlobals());

/**
 * Reads the row from the database itself, past the operations that are being tested.
 */
const stored = () => device.read<Values>(`SELECT * FROM ${MACHINE} WHERE Id = '${ID}'`)[0]!;
const logged = () => device.read<{ Id: string }>("SELECT Id FROM ClientSyncLog").map(({ Id }) => Id);

const read = () => ask(GetPageData, { objectName: MACHINE, id: ID });

/**
 * What a test may vary. Without `asRead` the record is read just before the save, and without
 * `rules` those of the page's layout apply. The two flags go to the operation as they are.
 */
interface Save {
  changes: Values;
  asRead?: StoredRecord;
  rules?: ValidationRule[];
  required?: Record<string, boolean>;
  isConfirmed?: boolean;
  allowsKnown?: boolean;
}

/** Saves as the page of the first machine does. */
async function save({ changes, asRead, rules, required = {}, ...how }: Save) {
  // A test that passes its own values plays a page that was opened earlier, while the device's row
  // may have changed since.
  asRead ??= await read();
  const { DescribeResult, dataValidationRules } = await ask(GetPageLayout, { objectName: MACHINE });
  // `store` skips fields marked as read-only, so this mark decides which changes can reach the
  // database at all.
  const meta = DescribeResult!.fields.map((field) => ({ ...field, readOnly: !field["updateable"] }) as PageFieldInfo);
  const answer = await ask(SaveRecord, {
    objectName: MACHINE,
    meta,
    record: { ...asRead, ...changes, Id: ID },
    asRead,
    dataValidationRules: rules ?? dataValidationRules,
    requiredFields: required,
    ...how,
  });
  // Errors and warnings end up in one list. A test tells them apart by whether `isConfirmed` lets
  // the save through.
  const messages = [...answer.errors, ...answer.warnings].map(({ message }) => message);
  return { messages, isSaved: answer.isSaved };
}

it("checks a record before it is stored", async () => {
  const before = stored();
  // The empty serial number is refused with and without confirmation, so it is an error. "New
  // pump" is refused here without confirmation and accepted with it further down, so that is only
  // a warning.
  const cases: [Save, Awaited<ReturnType<typeof save>>][] = [
    [{ changes: { [SERIAL]: "" } }, { messages: ["Enter a serial number."], isSaved: false }],
    [
      { changes: { [SERIAL]: "" }, isConfirmed: true },
      { messages: ["Enter a serial number."], isSaved: false },
    ],
    [
      { changes: { ZAVAZ__Parent__c: "a0I000000000003EAA" } }, // a part of one of its own parts
      { messages: ["This can't belong to itself, or to a part of itself."], isSaved: false },
    ],
    [{ changes: { Name: "New pump" } }, { messages: ["The name still says New."], isSaved: false }],
  ];
  for (const [question, answer] of cases) expect(await save(question)).toEqual(answer);
  // None of the refused saves may have touched the row or the log. The confirmed one then changes
  // just the name and logs the machine once.
  expect([stored(), logged()]).toEqual([before, []]);
  expect(await save({ changes: { Name: "New pump" }, isConfirmed: true })).toEqual({ messages: [], isSaved: true });
  expect([stored(), logged()]).toEqual([{ ...before, Name: "New pump" }, [ID]]);
});

it("stores what is edited in a record that was wrong before, as long as it gets no worse", async () => {
  // Written straight to the database, so that the record already breaks a rule when the page reads
  // it.
  device.run(`UPDATE ${MACHINE} SET ${SERIAL} = '' WHERE Id = '${ID}'`);
  const changes = { ZAVAZ__Condition__c: "Worn" };
  // Confirmation alone doesn't help against an old error. With `allowsKnown` the message also
  // comes up for the record as it was read, and so it no longer counts.
  expect(await save({ changes, isConfirmed: true })).toMatchObject({ isSaved: false });
  expect(await save({ changes, allowsKnown: true })).toEqual({ messages: [], isSaved: true });
  // With the serial number back in place, emptying it is a new error, and `allowsKnown` doesn't
  // excuse that.
  device.run(`UPDATE ${MACHINE} SET ${SERIAL} = '1001' WHERE Id = '${ID}'`);
  expect(await save({ changes: { [SERIAL]: "" }, allowsKnown: true })).toMatchObject({ isSaved: false });
});

it("demands nothing in a field that the office has hidden since, though the device still has a column for it", async () => {
  const header = { objectName: MACHINE, errorMessage: "Enter the refrigerant.", messageType: "Error" };
  const isMissing = { operator: "isnull", value: "", parameterType: "Value", fieldType: "STRING" };
  // The field is explicitly empty, so the rule would object if the field still counted.
  const changes = { Refrigerant__c: "", ZAVAZ__Status__c: "Ordered" };
  const rules = [{ header, details: [{ field: "Refrigerant__c", ...isMissing }] }];
  expect(await save({ changes, rules })).toEqual({ messages: [], isSaved: true });
});

it("speaks of references by name", async () => {
  const [site] = device.read<{ Name: string }>(
    `SELECT Name FROM ZAVAZ__Site__c WHERE Id = '${stored()["ZAVAZ__Site__c"]}'`,
  );
  const condition = { field: "ZAVAZ__Site__c", operator: "eq", parameterType: "Value", fieldType: "REFERENCE" };
  // Builds a rule that objects when the site equals `value`. `other` comes last and so can replace
  // parts of the condition.
  const rule = (value: string, other = {}) => ({
    header: { objectName: MACHINE, errorMessage: "Not there", messageType: "Error" },
    details: [{ ...condition, value, ...other }],
  });
  const changes = { ZAVAZ__Status__c: "Retired" };
  const objection = { messages: ["Not there"], isSaved: false };
  // The machine holds the site's id while the rule gives a name, so an objection proves that the
  // id was translated before the comparison.
  expect(await save({ changes, rules: [rule(site!.Name)] })).toEqual(objection);
  // Without conditions the rule objects to every save, which leaves only its text to look at: the
  // placeholder must become the site's name.
  const telling = { header: { ...rule("").header, errorMessage: "Not at {{Site}}" }, details: [] };
  expect(await save({ changes, rules: [telling] })).toMatchObject({ messages: [`Not at ${site!.Name}`] });
  device.run(`DELETE FROM ZAVAZ__Site__c WHERE Name = '${site!.Name}'`); // the device still knows its name
  expect(await save({ changes, rules: [rule(site!.Name)] })).toEqual(objection);
  const [machine, whole] = ["ZAVAZ__Parent__c", "ZAVAZ__Top_Level__c"];
  const twice = { [machine]: "a0I000000000004EAA", [whole]: "a0I000000000004EAA" };
  // Compares one field with another instead of with a fixed value. Both hold the same id in
  // `twice`, so the rule must object.
  const same = rule(whole, { field: machine, parameterType: "Field Value" });
  expect(await save({ changes: twice, rules: [same] })).toEqual(objection);
  // The counterpart to the objections above: a name that doesn't fit lets the save through.
  expect(await save({ changes, rules: [rule("Elsewhere")] })).toEqual({ messages: [], isSaved: true });
});

it("writes only what was changed, as it is kept", async () => {
  const asRead = (await read())!;
  device.run(`UPDATE ${MACHINE} SET ZAVAZ__Condition__c = 'Worn' WHERE Id = '${ID}'`);
  const changes = { ZAVAZ__Wear__c: 12.5, ZAVAZ__Date_Installed__c: "", ZAVAZ__IsSwapped__c: "true" };
  expect(await save({ changes, asRead, isConfirmed: true })).toEqual({ messages: [], isSaved: true });
  // The new values come back in the form in which they were given: 12.5 as a number, the date as
  // an empty string and "true" as text.
  expect(stored()).toEqual({ ...asRead, ...changes, ZAVAZ__Condition__c: "Worn" });
});

it("takes a machine's parts along to where its page says that it is", async () => {
  const fields = ["Parent", "Top_Level", "Site"].map((field) => `ZAVAZ__${field}__c`);
  // Before the test the seal is a part of the pump, and the pump a part of the first machine.
  // `other` is a separate machine that will take them all in.
  const [pump, seal, other] = [2, 3, 4].map((number) => `a0I00000000000${number}EAA`);
  const [hall, plant] = [2, 1].map((number) => `a0S00000000000${number}EAA`);
  const links = () =>
    device.read(`SELECT ${fields} FROM ${MACHINE} WHERE Id IN ('${ID}', '${pump}', '${seal}') ORDER BY Id`);
  // Turns short lists into rows, with the values in the order parent, top level, site.
  const rows = (...all: unknown[][]) =>
    all.map((row) => Object.fromEntries(fields.map((field, at) => [field, row[at]])));
  await save({ changes: { ZAVAZ__Parent__c: other }, isConfirmed: true });
  // Only the first machine gets a new parent. The pump stays in it and the seal stays in the pump,
  // but the top level of all three is now `other`.
  expect(links()).toEqual(rows([other, other, plant], [ID, other, plant], [pump, other, plant]));
  await save({ changes: { ZAVAZ__Parent__c: "", ZAVAZ__Site__c: hall }, isConfirmed: true });
  // Without a parent the machine is a top itself and has an empty top level. Its parts name it as
  // theirs, and all three have moved to the hall.
  expect(links()).toEqual(rows(["", "", hall], [ID, ID, hall], [pump, ID, hall]));
});

it("saves what another module's page shows, and tells it through its own handler", async () => {
  const { dataValidationRules } = await ask(GetPageLayout, { objectName: MACHINE });
  const meta = ["Id", "Name", SERIAL].map((name) => ({ name, type: "string" }) as PageFieldInfo);
  /** What the handler has heard, and the name that is stored then. */
  const saveElsewhere = (record: object, rules?: ValidationRule[] | null) =>
    new Promise((resolve) => {
      const request = {
        ...{
          context: {},
          objectName: MACHINE,
          meta,
          record: record as SaveQuestion["record"],
          dataValidationRules: rules,
        },
        handler(this: unknown, findings?: { errors: { message: string }[]; warnings: { message: string }[] }) {
          const messages = findings && [...findings.errors, ...findings.warnings].map(({ message }) => message);
          // Resolves with three things: whether the handler was called on the request itself, the
          // messages, and the name stored at that moment. The last shows that the record is
          // written before the handler hears of it.
          resolve([this === request, messages, stored()["Name"]]);
        },
      };
      new SaveRecord().performAsync(request);
    });
  const named = (Name: string) => ({ Id: ID, Name, [SERIAL]: "1001" });
  // Without rules, with null or with an empty list, the handler gets nothing after a save. With
  // rules it gets empty lists. The values may also come wrapped in `__r`. "New" breaks a rule, so
  // "D" stays.
  expect(await saveElsewhere(named("A"))).toEqual([true, undefined, "A"]);
  expect(await saveElsewhere(named("B"), null)).toEqual([true, undefined, "B"]);
  expect(await saveElsewhere({ __r: named("C") }, [])).toEqual([true, undefined, "C"]);
  expect(await saveElsewhere({ __r: named("D") }, dataValidationRules)).toEqual([true, [], "D"]);
  expect(await saveElsewhere({ __r: named("New") }, dataValidationRules)).toEqual([true, [expect.any(String)], "D"]);
  // Makes the update itself fail. The handler must then get a sentence to show, although no rule
  // has objected.
  device.refused = "UPDATE";
  expect(await saveElsewhere(named("E"))).toEqual([true, [expect.stringContaining("not be saved")], "D"]);
  device.refused = undefined;
});

it("stores a word that every object has as a member", async () => {
  // A plain object inherits a member of this name, so looking the value up in one without care
  // would find a function instead of nothing.
  await save({ changes: { [SERIAL]: "constructor" }, isConfirmed: true });
  expect(stored()[SERIAL]).toBe("constructor");
});

it("keeps an incomplete record back, and says when nothing could be written", async () => {
  // A required field that is left empty doesn't stop the save. The name is stored as empty, and
  // the change goes to the transient log.
  await save({ changes: { Name: "" }, required: { Name: true } });
  expect(device.read("SELECT Id FROM ClientSyncLogTransient")).toEqual([{ Id: ID }]);
  device.refused = "UPDATE";
  // The failed write is answered without messages, so `isSaved` is all that tells a page about it.
  // The name stays empty as before.
  expect(await save({ changes: { Name: "Pump" } })).toEqual({ messages: [], isSaved: false });
  device.refused = undefined;
  expect(stored()).toMatchObject({ Name: "" });
});

it("keeps the whole record when a sync has removed it while it was open", async () => {
  // Both are taken before the row is deleted: `asRead` is what the open page still holds, and
  // `before` is what must come back.
  const [asRead, before] = [await read(), stored()];
  device.run(`DELETE FROM ${MACHINE} WHERE Id = '${ID}'`);
  await save({ changes: { [SERIAL]: "1001-B" }, asRead });
  // Only the serial number was changed, yet the other values must return as well, which can only
  // come from what the page had read.
  expect(stored()).toEqual({ ...before, [SERIAL]: "1001-B" });
});
