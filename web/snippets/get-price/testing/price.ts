/*
 * Runs a stored pricing snippet against a page built from plain objects and collects what it
 * answers. `price` turns lines, order and entries into the shapes that the snippet reads, puts its
 * own functions into the global `$EXPR`, and executes the snippet, whose answers and messages end
 * up in one `Run`. Field names get the prefix `ACME__` on the way in and lose it on the way out,
 * so tests write them bare. The constants further down are lines and contract entries for tests to
 * spread and override.
 */
import snippets from "stored-snippets";
import "#lib/framework";
import { KLOR } from "#lib/utils";
import type { PricingDefinition } from "#modules/com.tarvonel.client.offline.dpx.app.utils/src/pricingdefinition";
import type { Pair, SaveRequest } from "#modules/com.tarvonel.client.offline.sal.model/src/targetrecord";
import "#modules/com.tarvonel.client.runtime/src/jsee";

export type Values = Record<string, unknown>;
/** Rows, or pairs, by the key of their entry. */
export type Entries = Record<string, Values | Values[]>;

const standard = snippets["standardGetPrice"]!;
/**
 * The second piece builds on what the first one has, so they are joined in this order and run as
 * one text.
 */
export const byServicedProduct = snippets["standardGetPrice-Code001"]! + snippets["standardGetPrice-Code002"]!;

interface Priced {
  order: Values;
  lines: Values[];
}

/**
 * `price` returns this object while it can still grow: calling a message's `handler` afterwards
 * may add an entry to `answers`.
 */
interface Run {
  /** Has exactly one entry once the technician has answered the messages. */
  answers: Priced[];
  messages: { text: string; handler: () => void }[];
}

/** Runs the snippet as an org with the namespace ACME stores it. The names in the arguments have no namespace. */
export function price(lines: Values[], entries: Entries = {}, { snippet = standard, order = {} } = {}): Run {
  const context = {
    headerRecord: { records: [{ targetRecordAsKeyValue: fields({ Is_Entitlement_Performed__c: "true", ...order }) }] },
    detailRecords: [{ records: lines.map((line) => ({ targetRecordAsKeyValue: fields({ ...emptyLine, ...line }) })) }],
  };
  const run: Run = { answers: [], messages: [] };
  KLOR.getLoggingService().setTargetSettings({});
  // These assignments outlast the call, until the next `price` puts its own in their place, so two
  // runs must not overlap.
  $EXPR.getOrgNamespace = () => "ACME";
  $EXPR.showMessage = (message) => void run.messages.push(message as Run["messages"][number]);
  // Entries replace the usual ones by whole key, without merging: `WORKORDER_DATA: []` leaves no
  // order data at all.
  $EXPR.getPricingDefinition = (_, callback) => callback(definitionOf({ ...usual, ...entries }));
  const answer = (result: unknown) => {
    const { headerRecord, detailRecords } = result as SaveRequest;
    run.answers.push({
      order: valuesOf(headerRecord.records[0]!.targetRecordAsKeyValue),
      lines: detailRecords[0]!.records.map((line) => valuesOf(line.targetRecordAsKeyValue)),
    });
  };
  $EXPR.executeExpression(snippet, context, answer, undefined, true);
  return run;
}

export const full = (name: string) => (name.endsWith("__c") ? `ACME__${name}` : name);
export const row = (values: Values) =>
  Object.fromEntries(Object.entries(values).map(([name, value]) => [full(name), value]));
/** Fields with undefined values are missing on the page. */
const fields = (values: Values): Pair[] =>
  Object.entries(row(values)).flatMap(([key, value]) => (value === undefined ? [] : [{ key, value }]));
const valuesOf = (pairs: Pair[]) =>
  Object.fromEntries(pairs.map(({ key, value }) => [key.replace("ACME__", ""), value]));

/**
 * Picks the shape of an entry from its content: a plain object becomes key and value pairs, an
 * array becomes rows. Keys inside a plain object get no prefix here, so a test has to write it
 * out, as in `ACME__Company__c`.
 */
function definitionOf(entries: Entries): PricingDefinition {
  return Object.entries(entries).map(([key, content]) => {
    if (!Array.isArray(content)) {
      return { key, valueMap: Object.entries(content).map(([key, value]) => ({ key, value })) };
    }
    if (key === "RULES") return { key, valueMap: content };
    if (key === "WORKORDER_DATA") return { key, data: content.map(row), numberFields: [full("Crew__c")] };
    // A single row with `values` makes the whole entry one for lines. Otherwise the first row
    // alone decides the entry's `value`: COVERED if its `isCovered` is truthy, else its `onlyFor`.
    const isForLines = content.some(({ values }) => values);
    return isForLines
      ? { key, valueMap: content.map(({ values, ...record }) => ({ values, record: row(record) })) }
      : { key, data: content.map(row), value: content[0]?.["isCovered"] ? "COVERED" : content[0]?.["onlyFor"] };
  }) as unknown as PricingDefinition;
}

/** The data of every order: seals in all price books, and repairs at 60 an hour. */
const usual: Entries = {
  RECORDTYPEDEFINITION: { Estimate: "estimate", "Usage/Consumption": "usage" },
  RECORDTYPEINFO_PARTS: { usage: "standard" },
  RECORDTYPEINFO_LABOR: { usage: "standard" },
  PRODUCT_DEFINITION: [
    { Id: "seal", Family: "Seals", Product_Line__c: "", Product_Type__c: "Wear" },
    { Id: "pump", Family: "", Product_Line__c: "", Product_Type__c: "" },
  ],
  PARTSPRICING: [
    { Pricebook2Id: "agreed", Product2Id: "seal", UnitPrice: 11 },
    { Pricebook2Id: "standard", Product2Id: "seal", UnitPrice: 12.5 },
  ],
  LABORPRICING: [{ Price_Book__c: "standard", Activity_Type__c: "Repair", Unit__c: "Per Hour", Regular_Rate__c: 60 }],
  WORKORDER_DATA: [{ Id: "order", RecordTypeId: "new", Company__c: "account", Priority__c: "High", Visit_Count__c: 3 }],
};

/** The fields that pages have for every line. */
export const emptyLine = {
  RecordTypeId: "usage",
  Is_Billable__c: "true",
  Actual_Price2__c: "",
  Billable_Quantity__c: "",
  Billable_Line_Price__c: "before",
  Discount__c: "",
  Covered__c: "",
  Billing_Information__c: "before",
};

export const contract = {
  CONTRACT_DEFINITION: [{ Id: "contract", Default_Travel_Unit__c: "Per Hour", Default_Travel_Price__c: 40 }],
};
export const warranty = {
  WARRANTYDEFINITION: [
    { Material_Covered__c: 100, Time_Covered__c: 50, Expenses_Covered__c: 25, Travel_Covered__c: 0 },
  ],
};

export const at = (start: string, end: string) => ({
  Start_Date_and_Time__c: `2024-01-01 ${start}:00`,
  End_Date_and_Time__c: `2024-01-01 ${end}:00`,
});
export const part = { Line_Type__c: "Parts", Product__c: "seal", Actual_Quantity2__c: 3 };
/**
 * Lasts 70 minutes, which is no whole number of hours, so rounding and minimum terms show in the
 * billed quantity.
 */
export const labour = { Line_Type__c: "Labor", Activity_Type__c: "Repair", ...at("08:00", "09:10") };
export const drive = { Line_Type__c: "Travel", Actual_Quantity2__c: 50 };
export const hours = (terms: Values) => ({ CONTRACT_DEFINITION: [{ ...contract.CONTRACT_DEFINITION[0], ...terms }] });
/**
 * The first tier would match a drive of 50 if its empty minimum counted as 0. The other two share
 * the bound 50, and the earlier one wins: 50 at 0.5 makes 25, not the flat 30.
 */
export const tiers = {
  ...contract,
  CONTRACT_TRAVELPOLICY: [{ Unit__c: "Tiered Per Mile/Km", Rate__c: "" }],
  CONTRACT_MILEAGETIERS: [
    { Minimum__c: "", Maximum__c: 100, Unit__c: "Per Mile", Rate__c: 9 },
    { Minimum__c: 0, Maximum__c: 50, Unit__c: "Per Mile", Rate__c: 0.5 },
    { Minimum__c: 50, Maximum__c: 100, Unit__c: "Flat Rate", Rate__c: 30 },
  ],
};
export const specialSeals = { CONTRACT_SPECIALPARTSPRICING: [{ Product__c: "seal", Price_Per_Unit__c: 10 }] };
