import { notReadable, tokensOf } from "#modules/com.tarvonel.client.runtime/src/jsee/tokens";
import { isAbsent, memberOf, textOf } from "./values.ts";

/** Everything that an expression can reach: the document's records and descriptions, and the functions for templates. */
export interface Reach {
  /** "$D" or "$M". */
  root(name: string): unknown;
  /** Called with every value that an expression takes from there. */
  read(value: unknown): unknown;
  call(name: string, values: unknown[]): unknown;
}

/** A parsed expression. It throws if it has no value. */
export type Formula = (reach: Reach) => unknown;

const TOKEN =
  /\s*("(?:[^"\\]|\\.)*"|'(?:[^'\\]|\\.)*'|-?\d+(?:\.\d+)?(?:[eE][-+]?\d+)?|[\p{L}_$][\p{L}\d_$]*|[().,[\]])\s*/suy;
const NAME = /^[\p{L}_$]/u;
const ROOTS = ["$D", "$M"];
/** Functions that need values as they are stored: a checklist is JSON, and the name of a signature is a key. */
const STORED = /^(?:F\.)?(?:CHECKLIST [01]|SIGNATURE 0)$/;
const WORDS = new Map([
  ["true", true],
  ["false", false],
  ["null", null],
]);
const SIGNS: Record<string, string> = { n: "\n", r: "\r", t: "\t" };

/**
 * Parses an expression of a template: a text, a number, true, false, null, the path to a value as in
 * `$D.Lines[0].Product__c.Name`, or a call of a function with other expressions, as in
 * `$F.FORMAT('{0} pieces', $D.WO.Count__c)`. Nothing else is allowed, and nothing is ever run as code.
 */
export function parse(text: string): Formula {
  const tokens = tokensOf(text, TOKEN);
  const formula = parseExpression();
  if (tokens.length > 0) throw notReadable(text);
  return formula;

  function parseExpression(): Formula {
    const token = tokens.shift() ?? "";
    if (ROOTS.includes(token)) return parsePath(token);
    if (WORDS.has(token)) return constant(WORDS.get(token));
    if (NAME.test(token)) return parseCall(token);
    if (/^["']/.test(token)) return constant(unquoted(token));
    if (/\d$/.test(token)) return constant(Number(token));
    throw notReadable(text);
  }

  function parsePath(root: string): Formula {
    const path = parseSteps((reach) => reach.root(root));
    return (reach) => reach.read(path(reach));
  }

  function parseSteps(holder: Formula): Formula {
    if (take(".")) {
      const name = takeName();
      return parseSteps((reach) => memberOf(holder(reach), name));
    }
    if (take("[")) {
      const name = parseExpression();
      expect("]");
      return parseSteps((reach) => memberOf(holder(reach), textOf(name(reach))));
    }
    return holder;
  }

  /** `$F.IF(…)` may also be written `$IF(…)`. */
  function parseCall(token: string): Formula {
    if (!token.startsWith("$")) throw notReadable(text);
    const name = token === "$F" && take(".") ? `F.${takeName()}` : token.slice(1);
    expect("(");
    const values = take(")") ? [] : parseValues();
    return (reach) => {
      const stored = { ...reach, read: (value: unknown) => value };
      return reach.call(
        name,
        values.map((value, index) => value(STORED.test(`${name} ${index}`) ? stored : reach)),
      );
    };
  }

  function parseValues(): Formula[] {
    const values = [parseExpression()];
    while (take(",")) values.push(parseExpression());
    expect(")");
    return values;
  }

  function takeName(): string {
    const name = tokens.shift() ?? "";
    if (!NAME.test(name)) throw notReadable(text);
    return name;
  }

  function take(token: string): boolean {
    if (tokens[0] !== token) return false;
    tokens.shift();
    return true;
  }

  function expect(token: string): void {
    if (!take(token)) throw notReadable(text);
  }
}

function constant(value: unknown): Formula {
  return () => value;
}

function unquoted(token: string): string {
  return token
    .slice(1, -1)
    .replace(/\\(?:u([\da-f]{4})|(.))/gis, (_, code: string | undefined, sign: string) =>
      isAbsent(code) ? (SIGNS[sign] ?? sign) : String.fromCharCode(Number.parseInt(code, 16)),
    );
}
