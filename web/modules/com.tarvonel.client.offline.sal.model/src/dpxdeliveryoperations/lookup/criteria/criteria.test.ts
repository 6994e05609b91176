/*
 * Translates configured criteria for the device's database and for the server, runs both, and
 * expects the same names from each. `find` parses a text once and hands the same tree to both
 * writers, so a difference comes from the writing or from how each side compares. The cases with
 * `.here` look at the device's half alone. The expected names depend on the fixed clock, the time
 * zone and the contacts added before the first test.
 */
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { DatetimeUtil } from "#lib/datetimeutils";
import { startDevice } from "#modules/com.tarvonel.client.sync/src/testing/start-device";
import { readCriteria } from "./read.ts";
import { toServerText } from "./server-text.ts";
import { toSql } from "./sql.ts";

const API = "/services/data/v35.0";
/**
 * "1000 Müller" is the counterpart of "100% Müller": if that percent sign worked as a wildcard, a
 * search for the one would find the other, too. The last name consists of characters that have a
 * meaning in GLOB patterns.
 */
const ODD_NAMES = ["O'Neil & Söhne", "100% Müller", "1000 Müller", "' OR '1'='1", "Back\\slash", "[Ä*?]"];
/**
 * Taken by position, so a new order of the names changes what the cases expect. The two names that
 * are skipped here get no title, which the cases about null rely on.
 */
const [ONEIL, PERCENT, , ATTACK, , GLOB] = ODD_NAMES as [string, string, string, string, string, string];

const SKILLS: Record<string, string> = {
  [ONEIL]: "Heating",
  [PERCENT]: "Cooling;Heating;Lüftung",
  [ATTACK]: "Heating systems;O'Neil",
  [GLOB]: "Cooling",
};

// half past midnight for the technician, and still yesterday in GMT
vi.useFakeTimers({ toFake: ["Date"], now: Date.parse("2026-01-15T23:30:00Z") });
// Berlin is one hour ahead of GMT in January, so it is 00:30 on 16 January here. "TODAY" is
// therefore the 16th, which began at 23:00 GMT on the 15th.
DatetimeUtil.setTimezone("Europe/Berlin");
const { device } = await startDevice();

beforeAll(async () => {
  for (const LastName of ODD_NAMES) {
    await device.technician.post(`${API}/sobjects/Contact`, { LastName, Title: SKILLS[LastName] });
  }
  await device.open();
  await device.readMetadata();
});
afterAll(() => void vi.useRealTimers());

/** Returns what the same criteria find on the device and on the server. */
async function find(object: string, text: string, values: Record<string, unknown> = {}) {
  const criteria = readCriteria(text);
  const placeholders = (name: string) => values[name];
  // The columns in the written condition are prefixed with `MAIN`, so the table needs this alias.
  const here = device.read(`SELECT Name FROM ${object} AS MAIN WHERE ${await toSql(criteria, object, placeholders)}`);
  const query = `SELECT Name FROM ${object} WHERE ${await toServerText(criteria, object, placeholders)}`;
  // Criteria contain "%" and "&", which would change the meaning of the URL if they were not
  // encoded.
  const { body } = await device.technician.get<{ records?: object[] }>(`${API}/query?q=${encodeURIComponent(query)}`);
  const names = (records: object[]) => records.map((record) => (record as { Name: string }).Name).sort();
  // If the reply has no records, the query and the reply take the place of the names, so that the
  // failed comparison shows both.
  return { here: names(here), there: body.records ? names(body.records) : [query, body] };
}

const CUSTOMER = "001000000000001AAA";
const MACHINES = "ZAVAZ__Installed_Product__c";
/**
 * The parser drops the brackets, so `find` is given the value under the bare name.
 */
const VALUE = "[KLOR.CURRENTRECORD.Value__c]";

// Capitals must not matter, even beyond ASCII: '%MÜLLER' has to match both names that end in
// "Müller", so that NOT removes them. Some cases leave out spaces or write keywords in small
// letters, which the parser has to accept.
it.each([
  ["Contact", "MobilePhone != NULL AND Title = null", ["Finn Gross"]],
  ["Contact", "AccountId=null AND NOT (Name LIKE '%MÜLLER' OR Name = 'back\\\\slash')", [ATTACK, ONEIL, GLOB]],
  ["Contact", "Name LIKE '100\\%%' or Name = 'o\\'neil & S\\u00d6hne'", [PERCENT, ONEIL]],
  ["Contact", "Account.Name IN ('Harbour Clinic') AND Title <> 'Facility Manager'", ["Eva Falk", "Finn Gross"]],
  [
    "Contact",
    "AccountId IN (SELECT Id FROM Account WHERE NumberOfEmployees > 300) AND Title = ''",
    ["Eva Falk", "Finn Gross"],
  ],
  ["Contact", "AccountId NOT IN (SELECT Id FROM Account) AND CreatedDate < 2026-01-15T23:30:00Z", []],
  ["Contact", "Birthdate < TODAY", ["Anna Brandt"]],
  ["Contact", "AccountId = '001000000000002'", ["David Ernst", "Eva Falk", "Finn Gross"]],
  ["Contact", "CreatedDate = TODAY", ODD_NAMES],
  ["Contact", "CreatedDate > YESTERDAY AND CreatedDate <= now AND IsDeleted = FALSE", ODD_NAMES],
  [MACHINES, "RecordType.Name='Machine' AND ZAVAZ__Wear__c >= 35", ["FM-20 No. 1002"]],
  [MACHINES, "ZAVAZ__Wear__c < 35 OR ZAVAZ__Site__r.ZAVAZ__Account__r.Name = 'Harbour Clinic'", ["FM-20 No. 1003"]],
])("finds the same on the device and at the server: %s, %s", async (object, text, names) => {
  expect(await find(object, text)).toEqual({ here: names.toSorted(), there: names.toSorted() });
});

// A value is compared by the type of its field: "35.0" has to equal the number 35, and 500 stays a
// number though its placeholder is in quotes. "noValue" counts as empty and finds the contacts
// without an account. The odd names have to find exactly themselves, as a whole and as the
// beginning of a LIKE pattern.
it.each([
  ...ODD_NAMES.flatMap((name) => [
    ["Contact", `Name = ${VALUE}`, name, [name]] as const,
    ["Contact", `Name LIKE '${VALUE}%'`, name, [name]] as const,
  ]),
  ["Contact", `AccountId = ${VALUE} AND Phone = ''`, CUSTOMER, ["Ben Carlsen"]],
  ["Contact", `AccountId = '${VALUE}'`, "noValue", ODD_NAMES],
  ["Contact", `Birthdate = ${VALUE}`, "1980-05-17", ["Anna Brandt"]],
  ["Contact", `Birthdate = ${VALUE}`, "1980-05-16 23:30:00", ["Anna Brandt"]], // the 17th has begun for the technician
  ["Contact", `CreatedDate >= ${VALUE}`, "2026-01-15 23:30:00", ODD_NAMES],
  ["Contact", `CreatedDate = ${VALUE}`, "2026-01-16", ODD_NAMES],
  ["Contact", `CreatedDate != ${VALUE} AND Birthdate != null`, "2026-01-16", ["Anna Brandt"]],
  ["Contact", `IsDeleted = ${VALUE} AND Birthdate != null`, false, ["Anna Brandt"]],
  [
    "Contact",
    `Birthdate != null AND NOT (Title = ${VALUE} OR Title LIKE '${VALUE}%')`,
    "Pier 3\nKiel",
    ["Anna Brandt"],
  ],
  [MACHINES, `ZAVAZ__Wear__c = ${VALUE}`, "35.0", ["FM-20 No. 1002"]],
  ["Account", `NumberOfEmployees > '${VALUE}'`, 500, ["Harbour Clinic"]],
] as const)("compares %s, %s, with what a record holds: %s", async (object, text, value, names) => {
  const found = await find(object, text, { "KLOR.CURRENTRECORD.Value__c": value });
  expect(found).toEqual({ here: names.toSorted(), there: names.toSorted() });
});

// A choice counts only as a whole: 'heating' doesn't find "Heating systems", and '%' finds
// nothing. 'Heating;Cooling' asks for both, so EXCLUDES keeps the contact that has "Heating"
// alone.
it.each([
  ["INCLUDES ('heating')", [ONEIL, PERCENT]],
  ["includes('Heating;Cooling', 'O\\'Neil')", [PERCENT, ATTACK]],
  [`INCLUDES (${VALUE})`, [PERCENT]],
  ["INCLUDES ('LÜFTUNG') OR Title INCLUDES ('%')", [PERCENT]],
  ["EXCLUDES ('Heating;Cooling', 'Heating systems') AND Title != null AND AccountId = null", [ONEIL, GLOB]],
  ["= null AND Name LIKE '%Müller' AND Title EXCLUDES ('Heating')", ["1000 Müller"]],
])("finds by whole choices: %s", async (condition, names) => {
  const values = { "KLOR.CURRENTRECORD.Value__c": "Cooling;Lüftung" };
  expect((await find("Contact", `Title ${condition}`, values)).here).toEqual(names.toSorted());
});

// From 16 January 2026, 16680 days back is 17 May 1980, Anna Brandt's birthday. LAST_N_DAYS:16679
// begins one day too late for her. 184 quarters are 46 years, so that quarter ended on 31 March
// 1980. The contacts were created at 23:30 GMT on the 15th, so DAY_ONLY yields the technician's
// yesterday and HOUR_IN_DAY yields 23.
it.each([
  ["CreatedDate = LAST_N_DAYS:1", ODD_NAMES],
  ["CreatedDate = N_DAYS_AGO:1 OR CreatedDate < last_n_days:1 AND Birthdate = LAST_N_DAYS:16679", []],
  ["Birthdate = LAST_N_DAYS:16680 AND Birthdate = N_DAYS_AGO:16680", ["Anna Brandt"]],
  ["Birthdate != LAST_N_DAYS:16679 AND Birthdate != null", ["Anna Brandt"]],
  ["CreatedDate = THIS_MONTH AND CreatedDate = this_week AND CreatedDate <= NEXT_N_MONTHS:2", ODD_NAMES],
  ["CreatedDate = LAST_MONTH OR CreatedDate > THIS_QUARTER OR CreatedDate <= LAST_YEAR AND Birthdate = null", []],
  ["Birthdate = N_YEARS_AGO:46 AND Birthdate > N_QUARTERS_AGO:184 AND Birthdate < LAST_90_DAYS", ["Anna Brandt"]],
  ["CALENDAR_YEAR(Birthdate) = 1980 AND calendar_month(Birthdate) IN (4, 5)", ["Anna Brandt"]],
  ["DAY_ONLY(CreatedDate) = YESTERDAY AND HOUR_IN_DAY(CreatedDate) > 22", ODD_NAMES], // date functions use GMT
])("knows days by the technician's calendar: %s", async (text, names) => {
  expect((await find("Contact", text)).here).toEqual(names.toSorted());
});

// The parser has to throw rather than return a part of the criteria. An unclosed quote becomes a
// token of its own that is no value, and whatever follows a complete condition, such as ";", is
// left over and refused.
it.each([
  "",
  "1 = 1",
  "Name = 'a' Name = 'b'",
  "Name = 'a",
  "(Name = 'a' OR Name = 'b'",
  "CreatedDate = THIS_FISCAL_YEAR",
  "CreatedDate = LAST_N_DAYS",
  "DISTANCE(Place__c, GEOLOCATION(54, 10), 'km') < 20",
  "Name = 'a'; DELETE FROM Contact",
])("refuses what it doesn't know: %s", (text) => expect(() => readCriteria(text)).toThrow("is not expected in"));
