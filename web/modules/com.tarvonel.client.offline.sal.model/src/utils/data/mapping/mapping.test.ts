/*
 * Checks how mappings fill new records and how a process writes back into the record it started
 * from. Each test fills the tables of a newly started device with mapping rows or source updates,
 * runs them through `Data`, and then looks at the record, the stored row or the change log. The
 * describes decide which fields may be filled, so a test that alters them has to forget the cached
 * configuration before it goes on. The later tests let others change the row in between, and
 * follow the outcome into conflicts and merges.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { DatetimeUtil } from "#lib/datetimeutils";
import { unwrap } from "#modules/com.tarvonel.client.data/src/impl";
import type { Row } from "../../../tables.ts";
import { TestDevice } from "../../../testing/device.ts";
import { Data, OfflineRecord, SyncData } from "../../../utils.ts";
import { forgetConfiguration } from "../../cache/memory-cache.ts";
import { renewingForms } from "../../former-forms.ts";
import { editIn } from "../../sync-data/edits.ts";
import { merge } from "../../sync-data/merge.ts";
import { mappedMoment } from "./mapping-words.ts";

const ORDER = "ZAVAZ__Service_Order__c";
/**
 * The day in GMT. It equals the technician's day because the tests set an offset of zero.
 */
const TODAY = new Date().toISOString().slice(0, 10);

let device: TestDevice;

beforeEach(async () => {
  // The configuration is cached in memory and would outlive the device of the previous test.
  forgetConfiguration();
  device = await TestDevice.start();
  // With no offset, the start of a day stays 00:00:00 of the same day when it is converted to GMT,
  // so the expected moments can be written down as they are.
  DatetimeUtil.setTimezoneOffset("+00:00");
  // References are given by id alone, so the name "Acme" that the tests expect can only come from
  // this row.
  device.fill("Account", [{ Id: "001000000000001AAA", Name: "Acme" }]);
});

afterEach(() => device.stop());

it("fills new records with fixed values first, then with copied ones and their names", async () => {
  // The row is spread last, so a test names only the columns that matter to it and the others stay
  // empty texts.
  const map = (object_mapping_id: string, rows: Partial<Row<"SFObjectMappingComponent">>[]) =>
    device.fill(
      "SFObjectMappingComponent",
      rows.map((row) => ({ object_mapping_id, mapping_value: "", preference_2: "", preference_3: "", ...row })),
    );
  // Names are matched without regard to case, and "Zip" finds the field with the package's prefix.
  // "Nothing" is empty in the source, so the city falls back to the field in `preference_2` and
  // becomes "Oslo". An id is never copied, and "Oslo" fits neither a number nor a date-time, so
  // those targets stay unset.
  map("fields", [
    { target_field_name: "ZAVAZ__Company__c", source_field_name: "account" },
    { target_field_name: "zavaz__CITY__c", source_field_name: "Nothing", preference_2: "Town" },
    { target_field_name: "iD", source_field_name: "Id" },
    { target_field_name: "Zip", source_field_name: "Town" },
    { target_field_name: "State__c", source_field_name: "Town" }, // the customer's own, which the technician may not see
    { target_field_name: "ZAVAZ__Latitude__c", source_field_name: "Town" },
    { target_field_name: "ZAVAZ__Actual_Resolution__c", source_field_name: "Town" },
    { target_field_name: "ZAVAZ__SLA_Clock_Paused__c", source_field_name: "Answer" },
  ]);
  // The type of the target decides what a text means: "Today" stays a choice in the picklist,
  // while "KLOR.TODAY" becomes a moment in the date-time. "24/12/2026" isn't in a form that
  // `mappedMoment` reads, so it is left out, whereas "2026-12-24" becomes the start of that day.
  map("values", [
    { target_field_name: "OwnerId", mapping_value: "KLOR.CURRENTUSER" },
    { target_field_name: "ZAVAZ__Site__c", mapping_value: "001000000000001" },
    { target_field_name: "ZAVAZ__Contact__c", mapping_value: "Anna Brandt" }, // the server would refuse the record
    { target_field_name: "ZAVAZ__Scheduled_Date_Time__c", mapping_value: "KLOR.TODAY" },
    { target_field_name: "ZAVAZ__Actual_Resolution__c", mapping_value: "24/12/2026" },
    { target_field_name: "ZAVAZ__Actual_Restoration__c", mapping_value: "2026-12-24" },
    { target_field_name: "ZAVAZ__Order_Status__c", mapping_value: "Today" },
    { target_field_name: "ZAVAZ__Longitude__c", mapping_value: "10.1234565" }, // more decimals than the field has
    { target_field_name: "ZAVAZ__Is_Entitlement_Performed__c", mapping_value: "1" },
    { target_field_name: "ZAVAZ__City__c", mapping_value: "Nowhere" },
    { target_field_name: "ZAVAZ__State__c", mapping_value: "KLOR.CURRENTRECORD.ZAVAZ__City__c" },
  ]);
  const target = { sobjectinfo: new OfflineRecord({}, ORDER) };
  // The order shows in two fields. The fixed values set the city to "Nowhere" and the state copies
  // it from there; only then do the copied fields replace the city with "Oslo". In the other
  // order, the state would be "Oslo" too.
  await Data.executeObjectMapping({
    targetData: target,
    sourceData: { Account: "001000000000001AAA", Nothing: "", Town: "Oslo", Answer: "No", Id: "x" },
    valueMappingId: "values",
    objectMappingId: "fields",
  });
  const record = target.sobjectinfo;
  expect(record["ZAVAZ__Company__c"]).toMatchObject({ fieldvalue: { key: "001000000000001AAA", value: "Acme" } });
  // The mapping has the id with 15 characters, the record gets the one with 18. Otherwise it
  // wouldn't equal the id in the account's row.
  expect(record["ZAVAZ__Site__c"]).toMatchObject({ fieldvalue: { key: "001000000000001AAA", value: "Acme" } });
  expect([unwrap(record["OwnerId"]), record["ZAVAZ__Contact__c"]]).toEqual(["Ann", undefined]);
  expect(unwrap(record["ZAVAZ__Scheduled_Date_Time__c"])).toBe(`${TODAY} 00:00:00`);
  expect(record["ZAVAZ__Actual_Resolution__c"]).toBeUndefined();
  expect(unwrap(record["ZAVAZ__Actual_Restoration__c"])).toBe("2026-12-24 00:00:00");
  expect([record["ZAVAZ__City__c"], record["ZAVAZ__State__c"], record["Id"]]).toEqual(["Oslo", "Nowhere", undefined]);
  expect([record["ZAVAZ__Zip__c"], record["ZAVAZ__Latitude__c"]]).toEqual(["Oslo", undefined]);
  expect(record["ZAVAZ__Longitude__c"]).toBe(10.123457); // as the server rounds it
  // "No" and "1" are both turned into the texts "false" and "true", the form in which check boxes
  // are stored.
  const flags = ["ZAVAZ__SLA_Clock_Paused__c", "ZAVAZ__Is_Entitlement_Performed__c"];
  expect(flags.map((flag) => unwrap(record[flag]))).toEqual(["false", "true"]);
  // Saving shows that only the key of a reference gets into the column, not its name.
  await record.writeRecord();
  const stored = `SELECT ZAVAZ__Site__c AS site, ZAVAZ__Order_Status__c AS choice, ${flags[0]} AS no, ${flags[1]} AS yes`;
  expect(device.read(`${stored} FROM ${ORDER}`)).toEqual([
    { site: "001000000000001AAA", choice: "Today", no: "false", yes: "true" },
  ]);
});

// Neither source field has a value in the record, but they differ in effect. The country is a
// known field that is empty, so it empties the zip code. The hidden one says nothing about its
// value, so "Rome" has to stay.
it("leaves alone what would come from a field that the technician may not see", async () => {
  const copy = (target_field_name: string, source_field_name: string) => ({ target_field_name, source_field_name });
  const rows = [copy("ZAVAZ__City__c", "Hidden__c"), copy("ZAVAZ__Zip__c", "ZAVAZ__Country__c")];
  device.fill(
    "SFObjectMappingComponent",
    rows.map((row) => ({ object_mapping_id: "own", mapping_value: "", ...row })),
  );
  const sobjectinfo = new OfflineRecord({ ZAVAZ__City__c: "Rome", ZAVAZ__Zip__c: "00184" }, ORDER);
  await Data.executeObjectMapping({ targetData: { sobjectinfo }, sourceData: sobjectinfo, objectMappingId: "own" });
  expect([sobjectinfo["ZAVAZ__City__c"], sobjectinfo["ZAVAZ__Zip__c"]]).toEqual(["Rome", ""]);
});

it("takes now for the minute that screens show, so that work may end in the minute in which it began", () => {
  // Only the date is faked, so real timers go on working. The real clock returns before the check,
  // so that a failing check can't leave the false one to later tests.
  vi.useFakeTimers({ toFake: ["Date"], now: Date.parse("2026-12-24T16:49:20Z") });
  const begin = mappedMoment("Now", "datetime");
  vi.useRealTimers();
  expect(begin).toBe("2026-12-24 16:49:00");
});

it("gives a line its own copy of a reference in the header, and goes on without a describe", async () => {
  // `mappedField` splits this text into the field `ZAVAZ__Company__c` and the note that it belongs
  // to the header, so the value is taken from `headSourceData`.
  const row = { target_field_name: "ZAVAZ__Site__c", mapping_value: "KLOR.CURRENTRECORDHEADER.ZAVAZ__Company__c" };
  device.fill("SFObjectMappingComponent", [{ object_mapping_id: "values", source_field_name: "", ...row }]);
  const company = { fieldvalue: { key: "001000000000001AAA", value: "Acme" }, fieldapiname: "ZAVAZ__Company__c" };
  const map = async (table: string) => {
    const sobjectinfo = new OfflineRecord({}, table);
    const headSourceData = { ZAVAZ__Company__c: company };
    await Data.executeObjectMapping({ targetData: { sobjectinfo }, headSourceData, valueMappingId: "values" });
    return sobjectinfo["ZAVAZ__Site__c"];
  };
  const copy = await map(ORDER);
  expect(copy).toEqual({ ...company, fieldapiname: "ZAVAZ__Site__c" });
  // If both shared one object, a later change to the line's reference would also change the
  // header's.
  expect((copy as typeof company).fieldvalue).not.toBe(company.fieldvalue);
  expect(await map("Nothing")).toBeUndefined();
});

it("writes back into the source record what a process changes there", async () => {
  const flag = "ZAVAZ__Is_Entitlement_Performed__c";
  device.fill(ORDER, [{ Id: "a0W000000000001AAA", IsDeleted: "false", ZAVAZ__Latitude__c: 0.1, [flag]: "true" }]);
  device.fill("SFProcessComponent", [{ Id: "C1", process_id: "P1" }]);
  const closed = '"name":"ZAVAZ__City__c"';
  // Makes the city read-only by editing the text of the describe. It takes effect only because the
  // configuration is forgotten afterwards.
  device.run(
    `UPDATE SFObjectDescribe SET object_describe = replace(object_describe, '${closed}', '${closed},"updateable":false')`,
  );
  forgetConfiguration();
  const update = (source_field_name: string, action: Row<"SFSourceUpdate">["action"], display_value: string) =>
    device.fill("SFSourceUpdate", [{ target_process_node: "C1", source_field_name, action, display_value }]);
  // Updates of one field build on each other, whatever the case of its name: the longitude is set
  // to 4.1234565 and then decreased by 2, which gives 2.123457 after rounding. The latitude must
  // be exactly 0.3, although 0.1 + 0.2 is 0.30000000000000004 in floating point.
  update("ZAVAZ__Latitude__c", "Increase", "0.2");
  update("ZAVAZ__Longitude__c", "Set", "4.1234565"); // more decimals than the field has
  update("ZAVAZ__longitude__C", "Decrease", "2");
  update("ZAVAZ__Order_Status__c", "Set", "Closed");
  update(flag, "Set", "FALSE");
  update("Missing__c", "Set", "x");
  update("ZAVAZ__City__c", "Set", "Molde"); // the server wouldn't get it
  update("Order_Status__c", "Set", "Hidden"); // the customer's own, which the technician may not see
  update("ZAVAZ__Actual_Resolution__c", "Set", "24/12/2026");
  update("ZAVAZ__Actual_Resolution__c", "Increase", "30");
  const data = await Data.getRecord({ Id: "a0W000000000001AAA" });
  await Data.executeSourceUpdateMapping({ processId: "P1", data });
  expect(
    device.read(
      `SELECT ZAVAZ__Latitude__c AS a, ZAVAZ__Longitude__c AS b, ZAVAZ__Order_Status__c AS c, ${flag} AS d,
        ZAVAZ__Actual_Resolution__c AS e, ZAVAZ__City__c AS f FROM ${ORDER}`,
    ),
  ).toEqual([{ a: 0.3, b: 2.123457, c: "Closed", d: "false", e: null, f: null }]);
  await Data.writeSyncRecords(); // waits until all changes are logged
  // One entry for all updates: they are saved as a single change of the record.
  expect(device.read("SELECT operation FROM ClientSyncLog")).toEqual([{ operation: "update" }]);
});

it("writes nothing back into a source record that the technician may only read", async () => {
  device.fill(ORDER, [{ Id: "a0W000000000001AAA", ZAVAZ__Latitude__c: 40 }]);
  device.fill("SFProcessComponent", [{ Id: "C1", process_id: "P1" }]);
  const update = { source_field_name: "ZAVAZ__Latitude__c", action: "Decrease", display_value: "1" } as const;
  device.fill("SFSourceUpdate", [{ target_process_node: "C1", ...update }]);
  // `json('false')` puts a real JSON false into the describe. The plain text 'false' would count
  // as true in JavaScript.
  device.run(
    "UPDATE SFObjectDescribe SET object_describe = json_set(object_describe, '$.createable', json('false'), '$.updateable', json('false'))",
  );
  forgetConfiguration();
  const data = await Data.getRecord({ Id: "a0W000000000001AAA" });
  await Data.executeSourceUpdateMapping({ processId: "P1", data });
  expect(device.read(`SELECT ZAVAZ__Latitude__c AS latitude FROM ${ORDER}`)).toEqual([{ latitude: 40 }]);
  expect(device.read("SELECT Id FROM ClientSyncLog")).toEqual([]);
});

// In the first case the status was "Open", is now "Canceled" and would become "Closed": it differs
// from both what was known and what is written, so the technician is asked. In the second, the
// status is still the known one, and an increase can be added to the 5 of the others.
it.each([
  { theirs: "ZAVAZ__Order_Status__c = 'Canceled'", isAsked: true },
  { theirs: "ZAVAZ__Latitude__c = 5", isAsked: false },
])("asks before a process overwrites what others have set since the record was opened: $theirs", async (example) => {
  const Id = "a0W000000000001AAA";
  device.fill(ORDER, [{ Id, ZAVAZ__Order_Status__c: "Open", LastModifiedDate: "2026-01-05 08:00:00" }]);
  device.fill("SFProcessComponent", [{ Id: "C1", process_id: "P1" }]);
  for (const [source_field_name, action, display_value] of [
    ["ZAVAZ__Order_Status__c", "Set", "Closed"],
    ["ZAVAZ__Latitude__c", "Increase", "1"],
  ] as const) {
    device.fill("SFSourceUpdate", [{ target_process_node: "C1", source_field_name, action, display_value }]);
  }
  // The record must be read before the others' change, since the dispute is found by comparing the
  // row with the values and the modification date that were read.
  const data = await Data.getRecord({ Id });
  device.run(`UPDATE ${ORDER} SET ${example.theirs}, LastModifiedDate = '2026-01-05 09:00:00'`);
  await Data.executeSourceUpdateMapping({ processId: "P1", data });
  expect(device.read("SELECT Id FROM ClientSyncConflict")).toEqual(example.isAsked ? [{ Id }] : []);
});

it("adds what it counts to what others have counted, whatever comes in between, and goes on so with the next sync", async () => {
  const Id = "a0W000000000001AAA";
  const VISITS = "ZAVAZ__Latitude__c";
  device.fill(ORDER, [{ Id, [VISITS]: 0 }]);
  device.fill("SFProcessComponent", [{ Id: "C1", process_id: "P1" }]);
  const counting = { source_field_name: VISITS, action: "Increase", display_value: "1" } as const;
  device.fill("SFSourceUpdate", [{ target_process_node: "C1", ...counting }]);
  const data = await Data.getRecord({ Id });
  // `meanwhile` runs inside the mapping, when `data` has long been read, and so stands for a sync
  // at the worst moment. The empty list means that no statements of its own are added.
  const count = (meanwhile = () => {}) => {
    const alongside = () => {
      meanwhile();
      return [];
    };
    return Data.executeSourceUpdateMapping({ processId: "P1", data, alongside });
  };
  /** The technician's count after a merge, when the office has counted up to ten. */
  const merged = () => {
    const [row] = device.read<Row<"ClientSyncLog">>("SELECT * FROM ClientSyncLog");
    const { edits, disputed } = merge([editIn(SyncData.parseSyncRecord(row!))], { [VISITS]: 10 });
    return Object.keys(disputed).length > 0 ? "to be decided" : edits[0]!.mine[VISITS];
  };

  // The record was read with 0 and the sync has stored 1. The result is 2 because the increase is
  // applied to the stored value; from the value that was read, it would be 1 and the other visit
  // would be lost.
  await count(() => device.run(`UPDATE ${ORDER} SET ${VISITS} = 1`)); // a sync, after the record was read
  expect(device.read(`SELECT ${VISITS} AS visits FROM ${ORDER}`)).toEqual([{ visits: 2 }]);
  // The office's 10 and the one visit counted here.
  expect(merged()).toBe(11);

  // The trigger lets the second count reach the row but keeps it out of the log.
  // `logInterruptedWrites` has to make up for that once the trigger is gone, so that the merge
  // adds both visits to the 10.
  device.run("CREATE TRIGGER full BEFORE UPDATE ON ClientSyncLog BEGIN SELECT RAISE(ABORT, 'The power goes'); END");
  await count();
  device.run("DROP TRIGGER full");
  await SyncData.logInterruptedWrites();
  expect(merged()).toBe(12);

  // Puts the entry back into an earlier form: the counts are taken out of the old values, which
  // hold the number as a text, and lie in the cache under the record's id instead. After the
  // statements of `renewingForms`, the merge must still come to 12.
  const before = `json_set(json_remove(old_values, '$.counted'), '$.${VISITS}', '1.0')`; // as it was sent
  device.run(`UPDATE ClientSyncLog SET old_values = ${before}`);
  device.fill("ClientCache", [{ key: `COUNTED_FIELDS.${Id}`, value: JSON.stringify({ [VISITS]: [1, 2, 3] }) }]);
  for (const statement of renewingForms()) device.run(statement);
  expect(merged()).toBe(12);

  const order = await Data.getRecord({ Id });
  // A typed number isn't a count, so it can't be added to the office's 10. Counting once more
  // afterwards doesn't change that: the field stays one that the technician has to decide.
  order.setValue("Latitude", 19);
  await SyncData.writeSyncRecords({ updateRecords: [(await order.writeRecord()).change!] });
  await count();
  expect(merged()).toBe("to be decided");
});
