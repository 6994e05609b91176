import { notReadable, tokensOf } from "./tokens.ts";

/** Comparisons and formulas, which an administrator configures: `$EQ(Status__c,"Open")`, `$SUMOF($D.Parts,'Price__c')`. */
export type Expression = Call | Reference | { value: unknown };

export interface Call {
  name: string;
  operands: Expression[];
}

/** A path such as `$D.Parts[0].Price__c`, step by step. */
export interface Reference {
  path: string[];
}

const TOKEN =
  /\s*("(?:[^"\\]|\\.)*"|'(?:[^'\\]|\\.)*'|[-+]?(?:\d+\.?\d*|\.\d+)(?:[eE][-+]?\d+)?(?![\p{L}\d_$.])|[\p{L}_$][\p{L}\d_$]*|[().,[\]])\s*/suy;
const NAME = /^[\p{L}_$]/u;
const WORDS = new Map<string, unknown>([
  ["null", null],
  ["true", true],
  ["false", false],
]);

/** All parsed expressions. The configuration has only a few, but each is evaluated for many records. */
const known = new Map<string, Expression>();

/** Parses a text that consists of names, quoted texts, numbers, null, true, false, and calls with such operands. */
export function parseExpression(text: string): Expression {
  let expression = known.get(text);
  if (!expression) {
    expression = parse(text);
    known.set(text, expression);
  }
  return expression;
}

function parse(text: string): Expression {
  const tokens = tokensOf(text, TOKEN);
  const expression = parseOperand();
  if (tokens.length > 0) throw notReadable(text);
  return expression;

  function parseOperand(): Expression {
    const token = tokens[0] ?? "";
    if (!NAME.test(token)) return { value: parseLiteral() };
    const path = parsePath();
    if (take("(")) return { name: path.join("."), operands: parseOperands() };
    return path.length === 1 && WORDS.has(token) ? { value: WORDS.get(token) } : { path };
  }

  function parsePath(): string[] {
    const path = [tokens.shift()!];
    for (;;) {
      if (take(".")) {
        if (!NAME.test(tokens[0] ?? "")) throw notReadable(text);
        path.push(tokens.shift()!);
      } else if (take("[")) {
        path.push(String(parseLiteral()));
        if (!take("]")) throw notReadable(text);
      } else {
        return path;
      }
    }
  }

  function parseOperands(): Expression[] {
    if (take(")")) return [];
    const operands = [parseOperand()];
    while (take(",")) operands.push(parseOperand());
    if (!take(")")) throw notReadable(text);
    return operands;
  }

  function parseLiteral(): string | number {
    const token = tokens.shift();
    if (!token || /^[().,[\]]$/.test(token) || NAME.test(token)) throw notReadable(text);
    return /^["']/.test(token) ? token.slice(1, -1).replace(/\\(.)/gs, "$1") : Number(token);
  }

  function take(token: string): boolean {
    if (tokens[0] !== token) return false;
    tokens.shift();
    return true;
  }
}
