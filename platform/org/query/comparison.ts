import type { Value } from "#org/crm/values";
import type { Literal } from "#org/query/literal";
import { Refusal } from "#org/refusal";

/** Returns a function that compares a value with the literal. An empty value is neither greater nor less than any other. */
export function comparison(operator: string, literal: Literal): (value: Value) => boolean {
  const from = comparable("value" in literal ? literal.value : literal.from);
  const until = "value" in literal ? undefined : comparable(literal.until)!;

  /** Whether a value is below, equal to or above the literal, which may be a whole day. */
  const placeOf = (value: Value): -1 | 0 | 1 | undefined => {
    if (value === null || from === null) return undefined;
    if (value < from) return -1;
    return value === from || (until !== undefined && value < until) ? 0 : 1;
  };
  const isEqual = (value: Value) => (value === null ? from === null : placeOf(value) === 0);
  const isPlaced = (...places: (-1 | 0 | 1)[]) => {
    return (value: Value) => places.includes(placeOf(comparable(value)) as -1 | 0 | 1);
  };
  switch (operator) {
    case "=":
      return (value) => isEqual(comparable(value));
    case "!=":
    case "<>":
      return (value) => !isEqual(comparable(value));
    case "<":
      return isPlaced(-1);
    case "<=":
      return isPlaced(-1, 0);
    case ">":
      return isPlaced(1);
    case ">=":
      return isPlaced(0, 1);
    case "LIKE": {
      const pattern = likePattern("value" in literal ? String(literal.value ?? "") : "");
      return (value) => pattern.test(String(value ?? ""));
    }
    default:
      throw new Refusal(400, `The operator ${operator} is unknown`);
  }
}

/** Letter case doesn't matter in comparisons, and an empty text counts as null. */
export function comparable(value: Value): Value {
  return typeof value === "string" ? value.toLowerCase() || null : value;
}

/** "%pump_" matches any text that ends in "pump" and one more character. */
function likePattern(text: string): RegExp {
  const [, open, inner = "", close] = /^(%*)(.*?)((?<!\\)%+)?$/s.exec(text)!;
  const source = inner.replace(/\\([%_])|([%_])|[.*+?^${}()|[\]\\]/g, (character, literal?: string, joker?: string) => {
    if (literal) return literal;
    if (joker) return joker === "%" ? ".*" : ".";
    return `\\${character}`;
  });
  return new RegExp(`${open ? "" : "^"}${source}${close ? "" : "$"}`, "is");
}
