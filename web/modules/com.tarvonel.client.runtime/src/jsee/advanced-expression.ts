import { tokensOf } from "./tokens.ts";

const TOKEN = /\s*(\d+|AND|OR|NOT|[()])/iy;

/** Combines the results of conditions according to a text such as "1 AND (2 OR NOT 3)". Throws if the text makes no sense. */
export function combine(expression: string, results: readonly boolean[]): boolean {
  const tokens = tokensOf(expression.trimEnd(), TOKEN).map((token) => token.toUpperCase());
  if (tokens.length === 0) return false;
  const result = either();
  if (tokens.length > 0) throw new SyntaxError(`${tokens[0]} is one too many`);
  return result;

  function either(): boolean {
    let result = both();
    while (take("OR")) result = both() || result;
    return result;
  }

  function both(): boolean {
    let result = single();
    while (take("AND")) result = single() && result;
    return result;
  }

  function single(): boolean {
    if (take("NOT")) return !single();
    if (take("(")) {
      const result = either();
      if (!take(")")) throw new SyntaxError("a parenthesis stays open");
      return result;
    }
    const number = tokens.shift();
    if (!number || !/^\d/.test(number)) throw new SyntaxError(`a number is missing before ${number ?? "the end"}`);
    return results[Number(number) - 1] ?? false;
  }

  function take(token: string): boolean {
    if (tokens[0] !== token) return false;
    tokens.shift();
    return true;
  }
}

/** The places of the conditions that the text names, counted from 1. */
export function placesIn(expression: string): number[] {
  return (expression.match(/\d+/g) ?? []).map(Number);
}
