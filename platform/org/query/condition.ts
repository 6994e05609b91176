/*
 * Turns the parser's chain of clauses into a tree by flattening it to tokens and then reading them
 * by recursive descent: alternatives, inside them conjunctions, inside them single conditions. The
 * readers share one array and take tokens off its front, so each continues where the last one
 * stopped.
 */
import type { Condition as ParsedCondition, WhereClause } from "@jetstreamapp/soql-parser-js";
import { Refusal } from "#org/refusal";

/** A WHERE clause as a tree. */
export type Condition<Leaf> =
  | { kind: "and" | "or"; parts: Condition<Leaf>[] }
  | { kind: "not"; part: Condition<Leaf> }
  | { kind: "compare"; leaf: Leaf };

type Token = "(" | ")" | "AND" | "OR" | "NOT" | ParsedCondition;

/** Builds the tree of a condition. The parser returns a flat chain, in which parentheses are only counted. */
export function conditionOf(clause: WhereClause): Condition<ParsedCondition> {
  const tokens = [...tokensOf(clause)];
  const condition = readAlternatives(tokens);
  // `a = 1)` leaves its last parenthesis over, since no reader was waiting for it.
  if (tokens.length > 0) throw new Refusal(400, "The parentheses of the query don't match");
  return condition;
}

function* tokensOf(clause: WhereClause): Iterable<Token> {
  const left = clause.left as (ParsedCondition & { openParen?: number; closeParen?: number }) | null;
  if (left) {
    yield* Array<Token>(left.openParen ?? 0).fill("(");
    if ("operator" in left) yield left;
    yield* Array<Token>(left.closeParen ?? 0).fill(")");
  }
  if (!("operator" in clause)) return;
  yield clause.operator;
  yield* tokensOf(clause.right);
}

function readAlternatives(tokens: Token[]): Condition<ParsedCondition> {
  // OR binds loosest: `a OR b AND c` becomes an "or" of a and the "and" of b and c.
  return readJoined(tokens, "OR", () => readJoined(tokens, "AND", () => readOne(tokens)));
}

function readJoined(
  tokens: Token[],
  word: "AND" | "OR",
  read: () => Condition<ParsedCondition>,
): Condition<ParsedCondition> {
  const parts = [read()];
  while (tokens[0] === word) {
    tokens.shift();
    parts.push(read());
  }
  return parts.length === 1 ? parts[0]! : { kind: word === "AND" ? "and" : "or", parts };
}

function readOne(tokens: Token[]): Condition<ParsedCondition> {
  const token = tokens.shift();
  // Takes only the next condition or group, so `NOT a AND b` negates a alone.
  if (token === "NOT") return { kind: "not", part: readOne(tokens) };
  if (token === "(") {
    const inner = readAlternatives(tokens);
    tokens.shift();
    return inner;
  }
  return { kind: "compare", leaf: token as ParsedCondition };
}
