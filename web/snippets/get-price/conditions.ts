import { combine } from "#modules/com.tarvonel.client.runtime/src/jsee/advanced-expression";
import type { Definition } from "./definition.ts";
import { withoutNamespace } from "./fields.ts";
import { get15CharId } from "./ids.ts";
import type { WorkOrder } from "./master-work-order.ts";

declare const $SORT: <Item>(items: Item[], field: keyof Item) => Item[];

/** Returns the first row that has no condition, or whose condition the work order meets. */
export function firstApplying<Row extends { Named_Expression__c: string }>(
  rows: Row[],
  definition: Definition,
  order: WorkOrder,
): Row | undefined {
  return rows.find(({ Named_Expression__c: id }) => {
    const expression = getExpression(id, definition);
    return !expression || executeExpression(expression, order);
  });
}

type Expression = ReturnType<typeof getExpression> & {};

function getExpression(id: string, definition: Definition) {
  return id ? definition.pairs("RULES").find(({ key }) => get15CharId(key) === get15CharId(id)) : undefined;
}

/** The numbers in an advanced expression refer to the conditions by position. */
function executeExpression({ value: expression, data }: Expression, order: WorkOrder): boolean {
  const conditions = $SORT(data.map(withoutNamespace), "Sequence__c");
  const hidden = conditions.find(({ Field_Name__c: field }) => !(field in order));
  if (hidden) throw uncheckable(hidden.Field_Name__c); // as an empty field, it could let another price apply
  const holds = ({ Field_Name__c: field, Operator__c: operator, Operand__c: operand }: (typeof conditions)[number]) =>
    operators[operator]?.(order[field], operand) ?? false;
  if (!expression) return conditions.every(holds);
  try {
    if (/\bNOT\b/i.test(expression)) throw new Error("NOT has no meaning here");
    return combine(expression, conditions.map(holds));
  } catch (error) {
    $EXPR.Logger.error(`The price condition "${expression}" can't be read: ${error}`);
    throw uncheckable(expression);
  }
}

function uncheckable(part: string): Error {
  return new Error(`These conditions can't be checked until the office changes them: "${part}"`);
}

type Operator = (value: unknown, operand: unknown) => boolean;
type Comparable = string | number | boolean;

const operators: Record<string, Operator> = {
  eq: isEqual,
  ne: alike((value, operand) => value !== operand),
  gt: alike((value, operand) => value > operand),
  ge: alike((value, operand) => value >= operand),
  lt: alike((value, operand) => value < operand),
  le: alike((value, operand) => value <= operand),
  starts: (value, operand) => String(value || "").startsWith(String(operand ?? null)),
  contains: (value, operand) => String(value || "").includes(String(operand ?? null)),
  isnotnull: Boolean,
  isnull: (value) => !value,
};

/** Operands are always texts, even for numbers and booleans. */
function isEqual(given: unknown, wanted: unknown): boolean {
  const [value, operand] = [given ?? null, wanted ?? null];
  if (typeof value === "string" || value === null || operand === null) return value === operand;
  return Number(value) === Number(operand);
}

/** Converts the operand to the type of the value. If that is a number, the operand loses its decimals. */
function alike(compare: (value: Comparable, operand: Comparable) => boolean): Operator {
  return (given, operand) => {
    const value = (given || "") as Comparable;
    if (typeof value === "number") return compare(value, Number.parseInt(String(operand), 10));
    return compare(value, typeof value === "boolean" ? Boolean(operand) : String(operand ?? null));
  };
}
