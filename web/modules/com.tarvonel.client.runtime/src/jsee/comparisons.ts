import { KLOR } from "#lib/utils";
import { type Call, type Operand, parseComparison } from "./comparison-parser.ts";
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
 * Compares a record's fields: `$EQ(ZAVAZ__Order_Status__c,"Open")` asks one thing, `$DATELT($DATE(Due__c),$DATETODAY())`
 * another. One result for each text; see operators.ts for what the functions mean. The texts are read, never run: what a
 * record holds stays data.
 */
function executeExpressions(expressions: readonly string[], data: FieldValues): Result[] {
  return expressions.map((expression) => compare(parseComparison(expression), data));
}

/** Whether the comparison could not be made for want of a value. */
function executeExpressionsResultInvalid(result: Result): boolean {
  return result === "missing value";
}

function compare({ name, operands }: Call, data: FieldValues): Result {
  if (!Object.hasOwn(operators, name)) {
    if (!name.startsWith("$")) throw new Error(`There is no comparison ${name}`);
    KLOR.getLoggingService().getLogger("JSEE").warning(`There is no comparison ${name}: a condition counts as not met`);
    return "missing value"; // the others of the same expression still count
  }
  const [left, right] = operands.map((operand) => read(operand, data));
  return operators[name]!(left, right);
}

function read(operand: Operand, data: FieldValues): unknown {
  if ("value" in operand) return operand.value;
  if ("field" in operand) return Object.hasOwn(data, operand.field) ? data[operand.field] : null;
  if (!Object.hasOwn(values, operand.name)) throw new Error(`There is no function ${operand.name}`);
  return values[operand.name]!(...operand.operands.map((each) => read(each, data)));
}

Object.assign(KLOR, { executeExpressions, executeExpressionsResultInvalid });
