import { NUMBER_TYPES } from "#lib/utils";
import { functionFor, namedDay, quoted } from "#modules/com.tarvonel.client.runtime/src/jsee";
import type { Row } from "../../tables.ts";

export type Condition = Pick<
  Row<"SFExpressionComponent">,
  "sequence" | "source_field_name" | "field_type" | "operator" | "value"
>;

const DATES = ["date", "datetime"];

/** The comparison that a condition stands for, such as `$DATELT($DATE(Due__c),$DATETODAY())`. */
export function comparisonFor({ source_field_name: field, field_type, operator, value }: Condition): string {
  const type = (field_type ?? "").toLowerCase();
  const asksForValue = /^is(not)?null$/i.test(operator);
  const comparesDays = DATES.includes(type) && !asksForValue && !isMoment(type, value);
  const left = asksForValue ? field : recordSide(field, type, value);
  return `${functionFor(operator, comparesDays)}(${left},${conditionSide(type, value)})`;
}

/** Whether a time is compared with this very moment, and not with a day. */
function isMoment(type: string, value: string | null): boolean {
  return type === "datetime" && value === "now";
}

function recordSide(field: string, type: string, value: string | null): string {
  if (NUMBER_TYPES.includes(type)) return `Number(${field})`;
  // the technician's clock decides which day a time belongs to
  if (type === "datetime" && !isMoment(type, value)) return `$TIMEZONEDATE(${field})`;
  if (type === "boolean") return `$BOOLEAN(${field})`; // in new records, an unticked box is empty
  return DATES.includes(type) ? `$DATE(${field})` : field;
}

function conditionSide(type: string, value: string | null): string {
  if (NUMBER_TYPES.includes(type)) return `Number(${quoted(value)})`;
  if (type === "boolean") return `$BOOLEAN(${quoted(value)})`;
  if (!DATES.includes(type)) return quoted(value);
  return value === "now" ? "$DATENOW()" : (namedDay(value) ?? `$DATE(${quoted(value)})`);
}
