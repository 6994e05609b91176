import { NUMBER_TYPES, packageField } from "#lib/utils";
import { functionFor, namedDay, quoted } from "#modules/com.tarvonel.client.runtime/src/jsee";

export interface Comparison {
  /** Such as `$DATELT($TIMEZONEDATE(Due__c),$DATETODAY())`. */
  text: string;
  /** The fields that it reads. */
  fields: string[];
}

const DATES = ["date", "datetime"];
const ORDERED = ["eq", "ne", "gt", "ge", "lt", "le"];
const PLAIN_NUMBER = /^-?\d+(\.\d+)?$/;
const LENGTH_OF_DAY = "2026-12-22".length;

/** Turns a rule's condition into a comparison that suits the types of its fields. */
export function comparisonFor(condition: object, types: Readonly<Record<string, string>>): Comparison {
  const field = packageField(condition, "Field_Name__c") ?? "";
  const operator = packageField(condition, "Operator__c") ?? "";
  const operand = packageField(condition, "Operand__c") ?? null;
  const kind = packageField(condition, "Parameter_Type__c");
  const isLiteral = kind === "Value" || kind === "Constant";

  // a field that was hidden later has no type, but the device may still have its values, so it is read like the other field
  const type = types[field] ?? (isLiteral ? undefined : types[operand ?? ""]) ?? "";
  const otherType = isLiteral ? typeOfLiteral(operand, type, kind) : (types[operand ?? ""] ?? type);
  const compared = [type, otherType];
  const comparesDays = ORDERED.includes(operator) && compared.includes("date") && compared.includes("datetime");

  const name = functionFor(operator, comparesDays);
  const left = type === "datetime" && namedDay(operand) ? `$TIMEZONEDATE(${field})` : fieldSide(field, type);
  if (name === "$ISNULL" || name === "$ISNOTNULL") return { text: `${name}(${left})`, fields: [field] };
  if (isLiteral) return { text: `${name}(${left},${literalSide(operand, type)})`, fields: [field] };
  return { text: `${name}(${left},${fieldSide(operand, otherType)})`, fields: [field, operand ?? ""] };
}

/** The type of a literal. If it is compared with a date or a date-time, it may itself be either. */
function typeOfLiteral(operand: string | null, type: string, kind: "Value" | "Constant"): string {
  if (kind === "Constant") return namedDay(operand) ? "date" : operand === "Now" ? "datetime" : type;
  if (!operand || !DATES.includes(type)) return type;
  return operand.length > LENGTH_OF_DAY ? "datetime" : "date";
}

function fieldSide(field: string | null, type: string): string {
  const name = field || "null";
  if (NUMBER_TYPES.includes(type)) return `$NUMBER(${name})`;
  if (type === "boolean") return `$BOOLEAN(${name})`;
  return DATES.includes(type) ? `$DATE(${name})` : name;
}

/** Writes a literal as a value of the field's type. */
function literalSide(operand: string | null, type: string): string {
  if (NUMBER_TYPES.includes(type)) return `$NUMBER(${PLAIN_NUMBER.test(operand ?? "") ? operand : quoted(operand)})`;
  if (type === "boolean") return `$BOOLEAN(${quoted(operand, "'")})`;
  if (!DATES.includes(type)) return quoted(operand);
  return operand === "Now" ? "$DATENOW()" : (namedDay(operand) ?? `$DATE(${quoted(operand, "'")})`);
}
