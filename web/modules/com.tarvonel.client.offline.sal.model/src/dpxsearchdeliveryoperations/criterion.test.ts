/*
 * Runs the SQL that `criterionFor` writes on a real test database and compares the rows it finds
 * with what plain functions expect. One table holds a row for each stored value, filled in only
 * the column named after its type. `find` queries the rows of one type and turns them back into
 * their stored values, so results can be compared as lists. The device is shared by the tests,
 * which otherwise only add names to it.
 */
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { DatetimeUtil } from "#lib/datetimeutils";
import { packageFields } from "#lib/utils";
import type { SearchFieldRow } from "../dpxsearchutils/definition-format.ts";
import { SQLSchema } from "../sqlschema.ts";
import { TestDevice } from "../testing/device.ts";
import type { ObjectDescribe } from "../utils/meta-data/describes.ts";
import { insertInto } from "../utils/statements.ts";
import { criterionFor } from "./criterion.ts";

/**
 * Each key is a field name and, in small letters, its type. Both "" and null occur because they
 * count as empty but don't always match alike. The second "Müller" writes its umlaut as two
 * characters and must be found like the first.
 */
const STORED: Record<string, readonly (string | number | null)[]> = {
  string: [
    "b",
    "a,b",
    "b,c",
    "a,b,c",
    "ab",
    "a, b",
    "B",
    "O'Neill",
    "100%",
    "1000",
    "MÜLLER",
    "Mu\u0308ller",
    "",
    null,
  ],
  picklist: ["Open", "Closed", "", null],
  multipicklist: ["Heating", "Cooling;Heating", "Heating;Cooling;Remote access", "Cooling", "", null],
  date: ["2026-01-05", "2026-02-01", "", null],
  datetime: ["2026-01-04 23:30:00", "2026-01-05 08:00:00", "2026-02-01 00:00:00", "", null],
  time: ["08:00", "14:30", "", null],
  boolean: ["true", "false", "", null],
  int: ["10", "9", "0", "-3", "", null],
  double: [10, 9, 0, 2.5, null],
  currency: [10, 9, 0, null],
  percent: [10, 9, 0, null],
  reference: ["001A", "001B", "005000000000001AAA", "", null],
  RecordTypeId: ["012-repair", "012000000000002AAA", ""],
};
/**
 * Signs with a meaning in SQL must be taken literally: "starts" with "100%" finds "100%" but not
 * "1000".
 */
const OPERANDS: Record<string, readonly string[]> = {
  string: ["b", "a", "", "O'Neill", "100%", "müller", "' OR 1=1 --"],
  picklist: ["open", ""],
  multipicklist: ["Heating", "access"],
  date: ["2026-01-05", "2026-01-20"],
  datetime: ["2026-01-05 08:00:00", "2026-01-20"],
  time: ["08:00"],
  boolean: ["true", "false"],
  reference: ["northfield dairy", "Dairy", "001A"],
};
const NUMBERS = ["int", "double", "currency", "percent"];
/**
 * The third stored reference has no name here, so comparisons by name treat it like a missing
 * value.
 */
const NAMES: Record<string, string> = { "001A": "Northfield Dairy", "001B": "Harbour Clinic" };

let device: TestDevice;
const describe = {
  name: "Machine__c",
  fields: [{ name: "Id", type: "id" }, ...Object.keys(STORED).map((type) => ({ name: type, type }))],
  recordTypeInfos: [{ name: "Reparatur", fixedName: "Repair", recordTypeId: "012-repair" }],
} as unknown as ObjectDescribe;

beforeAll(async () => {
  device = await TestDevice.start();
  // The schema has to be known before the query that creates the table can be asked for.
  SQLSchema.addSObjectSchema(describe as never);
  device.run(SQLSchema.getCreateQuery("Machine__c"));
  for (const [type, values] of Object.entries(STORED)) {
    for (const [at, value] of values.entries()) {
      // The id holds the type and the position, so "date 1" leads back to "2026-02-01".
      device.run(insertInto<string>("Machine__c", { Id: `${type} ${at}`, [type]: value }));
    }
  }
  for (const [Id, Name] of Object.entries(NAMES)) device.fill("Account", [{ Id, Name }]);
});
afterAll(() => device.stop());

function find(type: string, operator: string, operand: string, referred = "Account"): unknown[] {
  const row = packageFields({
    Field_Name__c: type,
    Object_Name2__c: "Machine__c",
    Object_Name__c: referred,
    Display_Type__c: type === "RecordTypeId" ? "REFERENCE" : type.toUpperCase(),
    Operator__c: operator,
    Operand__c: operand,
  });
  const fldDescribe = { name: type, referenceTo: [referred] };
  const condition = criterionFor({ ...row, fldDescribe } as SearchFieldRow, describe);
  // Rows of other types are empty in this column and would otherwise turn up for "ne" or "isnull".
  // The space keeps "date" from matching "datetime 0".
  const own = `MAIN.Id LIKE '${type} %'`;
  // `substr` counts from 1, so for "date 1" it starts at 6, after the space. The order of
  // insertion makes the result comparable with a filtered list.
  const rows = device.read<{ at: string }>(
    `SELECT substr(MAIN.Id, ${type.length + 2}) AS at FROM Machine__c AS MAIN WHERE ${own} AND (${condition}) ORDER BY MAIN.rowid`,
  );
  return rows.map(({ at }) => STORED[type]![Number(at)]);
}

/** What each operator means, worked out without a database. Undefined stands for a value that doesn't exist. */
type Value = string | number | undefined;
const isFilled = (value: Value) => value !== undefined && value !== "";
/**
 * The added commas make only whole items match: "b" is in "a,b,c", but not in "ab" or "a, b",
 * whose item starts with a space.
 */
const isItem = (value: Value, operand: Value) =>
  value === operand || `,${value},`.replaceAll(";", ",").includes(`,${operand},`);
/**
 * A missing value meets "ne" and "notcontain", but not "notin".
 */
const MEANINGS: Record<string, (value: Value, operand: string | number) => boolean> = {
  eq: (value, operand) => value === operand,
  ne: (value, operand) => value !== operand,
  // Without the check, "" would be less than any text.
  lt: (value, operand) => isFilled(value) && value! < operand,
  le: (value, operand) => isFilled(value) && value! <= operand,
  gt: (value, operand) => isFilled(value) && value! > operand,
  ge: (value, operand) => isFilled(value) && value! >= operand,
  contains: (value, operand) => value !== undefined && String(value).includes(String(operand)),
  notcontain: (value, operand) => operand !== "" && !String(value ?? "").includes(String(operand)),
  starts: (value, operand) => value !== undefined && String(value).startsWith(String(operand)),
  in: (value, operand) => value !== undefined && isItem(value, operand),
  notin: (value, operand) => value !== undefined && !isItem(value, operand),
};

function read(type: string, stored: string | number | null): Value {
  // An empty number counts as 0, so "eq 0" finds it too.
  if (NUMBERS.includes(type)) return Number(stored ?? 0);
  if (type === "boolean") return stored || "false";
  const text = type === "reference" ? NAMES[String(stored)] : stored;
  return text?.toString().normalize("NFC").toLowerCase();
}

// Record types have no entry in `OPERANDS`; the table of single cases below covers them.
it.each(Object.keys(STORED).filter((type) => type !== "RecordTypeId"))(
  "finds by every operator what it means: %s",
  (type) => {
    const isNumber = NUMBERS.includes(type);
    for (const [operator, holds] of Object.entries(MEANINGS)) {
      for (const operand of isNumber ? ["10", "9", "0"] : OPERANDS[type]!) {
        if (operand === "müller" && /^[lg][te]$/.test(operator)) continue; // the database sorts umlauts in its own way
        const compared = isNumber ? Number(operand) : operand.toLowerCase();
        const expected = STORED[type]!.filter((stored) => holds(read(type, stored), compared));
        expect(find(type, operator, operand), `${type} ${operator} "${operand}"`).toEqual(expected);
      }
    }
    // These look at the stored value itself: an empty number is null here although it compares as
    // 0, and a reference without a known name is filled.
    expect(find(type, "isnull", "")).toEqual(STORED[type]!.filter((stored) => stored === null || stored === ""));
    expect(find(type, "isnotnull", "")).toEqual(STORED[type]!.filter((stored) => stored !== null && stored !== ""));
  },
);

// Stored times are in UTC: "2026-01-04 23:30:00" is already 00:30 on January 5 in Berlin, and so
// belongs to today.
it.each([
  ["date", "eq", "today", ["2026-01-05"]],
  ["date", "gt", "klor.Tomorrow", ["2026-02-01"]],
  ["datetime", "ge", "Today", ["2026-01-04 23:30:00", "2026-01-05 08:00:00", "2026-02-01 00:00:00"]],
  ["datetime", "eq", "klor.today", ["2026-01-04 23:30:00", "2026-01-05 08:00:00"]],
  ["datetime", "gt", "today", ["2026-02-01 00:00:00"]],
  ["datetime", "gt", "KLOR.NOW", ["2026-02-01 00:00:00"]],
  ["time", "eq", "08:00:00.000Z", ["08:00"]],
  ["reference", "eq", "KLOR.CurrentUser", ["005000000000001AAA"]],
  ["reference", "eq", "klor.usertrunk", []],
  ["RecordTypeId", "eq", "Repair", ["012-repair"]],
  ["RecordTypeId", "ne", "012000000000002AAA", ["012-repair", ""]],
  ["RecordTypeId", "eq", "012000000000002", ["012000000000002AAA"]],
  ["picklist", "in", "Open, In Progress", ["Open"]],
  ["picklist", "notin", "Closed,Canceled", ["Open", ""]],
  ["multipicklist", "notin", "Remote access;Heating", ["Cooling", ""]],
  ["RecordTypeId", "in", "Repair,012000000000002", ["012-repair", "012000000000002AAA"]],
])("knows what is meant: %s %s %s", (type, operator, operand, expected) => {
  // Only the date is replaced, so timers keep running normally.
  vi.useFakeTimers({ now: Date.parse("2026-01-05T12:00:00Z"), toFake: ["Date"] });
  DatetimeUtil.setTimezone("Europe/Berlin");
  expect(find(type, operator, operand)).toEqual(expected);
  vi.useRealTimers();
});

// An empty operand must fail as well, since `Number("")` would quietly turn it into 0.
it.each(["", "ten", "1 OR 1=1", "0); DROP TABLE Account; --"])("refuses to compare a number with %j", (operand) => {
  expect(() => find("int", "eq", operand)).toThrow("number");
});

it("knows records by name that are not on the device", () => {
  device.fill("SFRecordName", [{ Id: "001B", Name: "Gold Contract" }]);
  // Account has the same id as "Harbour Clinic", so a match for "gold" can only come from the
  // table of names.
  expect(find("reference", "starts", "gold", "Contract")).toEqual(["001B"]);
});
