import { KLOR } from "#lib/utils";
import { type Expression, parseExpression } from "./expression-parser.ts";
import { operators, type Result, values } from "./operators.ts";

/** A record's plain values by field name. */
export type FieldValues = Record<string, unknown>;

declare module "#lib/utils" {
  interface Klor {
    executeExpressions: typeof executeExpressions;
    executeExpressionsResultInvalid: typeof executeExpressionsResultInvalid;
  }
}

/**
 * Compares a record's fields. `$EQ(ZAVAZ__Order_Status__c,"Open")` is one comparison, `$DATELT($DATE(Due__c),$DATETODAY())`
 * another. Returns one result for each text; operators.ts says what the functions mean. The texts are parsed, never run as
 * code, so a record's values can't do anything.
 */
function executeExpressions(expressions: readonly string[], data: FieldValues): Result[] {
  return expressions.map((expression) => compare(expression, data));
}

/** Whether the comparison could not be made because a value was missing. */
function executeExpressionsResultInvalid(result: Result): boolean {
  return result === "missing value";
}

/** Whether there is such a comparison: days, for example, can't contain anything. */
export function isComparable(expression: string): boolean {
  const comparison = parseExpression(expression);
  return "operands" in comparison && Object.hasOwn(operators, comparison.name);
}

/** The day in the value of a date field. "Today" also fills in a time, which belongs to no time zone and must be ignored. */
export function dayIn(value: unknown): unknown {
  return typeof value === "string" ? value.replace(/^(\d{4}-\d\d-\d\d)[ T].*$/, "$1") : value;
}

function compare(expression: string, data: FieldValues): Result {
  const comparison = parseExpression(expression);
  if (!("operands" in comparison)) throw new SyntaxError(`This is no comparison: ${expression}`);
  const { name, operands } = comparison;
  if (!Object.hasOwn(operators, name)) {
    if (!name.startsWith("$")) throw new Error(`There is no comparison ${name}`);
    KLOR.getLoggingService().getLogger("JSEE").warning(`There is no comparison ${name}: a condition counts as not met`);
    return "missing value"; // the others of the same expression still count
  }
  const [left, right] = operands.map((operand) => read(operand, data));
  return operators[name]!(left, right);
}

function read(operand: Expression, data: FieldValues): unknown {
  if ("value" in operand) return operand.value;
  if ("path" in operand) {
    const field = operand.path.join("."); // of a referred record, too: "Account.Name"
    return Object.hasOwn(data, field) ? data[field] : null;
  }
  if (!Object.hasOwn(values, operand.name)) throw new Error(`There is no function ${operand.name}`);
  return values[operand.name]!(...operand.operands.map((each) => read(each, data)));
}

Object.assign(KLOR, { executeExpressions, executeExpressionsResultInvalid });
