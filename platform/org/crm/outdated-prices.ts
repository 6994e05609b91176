import { findObject } from "#org/crm/objects";
import type { OwnCode, Saving } from "#org/crm/own-code";
import type { CrmRecord } from "#org/crm/records";
import type { Value } from "#org/crm/values";

const LINE = "ZAVAZ__Service_Order_Line__c";
const USED = findObject(LINE)!.recordTypes.find(({ name }) => name === "Usage/Consumption")!.id;
const ESTIMATE = "ZAVAZ__Estimated_Line_Total__c";
/** What a line's price was worked out for, as the device has noted it. */
const BASIS = "ZAVAZ__Priced_For__c";
const PRICE = ["ZAVAZ__Billable_Quantity__c", "ZAVAZ__Billable_Line_Price__c", BASIS];
const ESTIMATED = [
  "RecordTypeId",
  ...["Product", "Actual_Quantity2", "Actual_Price2", "Is_Billable"].map((name) => `ZAVAZ__${name}__c`),
];

/**
 * Devices work out what the lines of an order cost. Empties that here as soon as it is no longer for the line as it is, so that no
 * customer signs for 3 parts where 5 were used. It doesn't matter who has changed the line, or in which order the changes arrive.
 */
export const emptyOutdatedPrices: OwnCode = (saving) => {
  const { object, record, before } = saving;
  if (object !== LINE) return;
  if (record[BASIS] && record[BASIS] !== basisOf(record)) for (const name of PRICE) record[name] = null;
  if (before && hasChanged(saving, ESTIMATED) && !hasChanged(saving, [ESTIMATE])) {
    record[ESTIMATE] = record["ZAVAZ__Is_Billable__c"] && isUsed(record) ? null : 0;
  }
};

function hasChanged({ record, before }: Saving, names: string[]): boolean {
  return names.some((name) => (record[name] ?? null) !== (before?.[name] ?? null));
}

/** Whether a line was used, and not only ordered or estimated. */
export function isUsed(line: CrmRecord): boolean {
  return line["RecordTypeId"] === USED;
}

/** The same as `priceBasis` in demonstration/records/snippets.yaml. */
function basisOf(line: CrmRecord): string {
  if (!isUsed(line)) return "";
  const valueIn = (name: string) => line[`ZAVAZ__${name}__c`] ?? "";
  const [start, end] = ["Start", "End"].map((name) => timeIn(valueIn(`${name}_Date_and_Time`)));
  return [
    ...["Line_Type", "Product", "Activity_Type", "Expense_Type"].map(valueIn),
    ...["Actual_Quantity2", "Actual_Price2", "Discount"].map((name) => Number(valueIn(name))),
    start && end ? (end - start) / 60_000 : "",
    valueIn("Is_Billable") === true,
  ].join(" ");
}

function timeIn(value: Value): number {
  return Date.parse(String(value)) || 0;
}
