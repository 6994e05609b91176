/*
 * Parses criteria by recursive descent. The text is cut into tokens, and nested functions take
 * them from the front, from the loosest binding to the tightest: OR, AND, then NOT, parentheses or
 * one comparison. They share the array `tokens`, and a token is removed only once it is accepted,
 * so the first one left is what an error names. Fields aren't looked up and placeholders aren't
 * filled in here.
 */
import { isDateFunction } from "./columns.ts";
import type { ChoiceOperator, Criteria, Literal, Membership, Operator, Value } from "./criteria.ts";
import { daysMeantBy } from "./days.ts";

/**
 * The order matters: quoted texts and bracketed placeholders come first, so that spaces or an
 * "AND" inside them don't split them. The final `\S` turns any other character into a token, so
 * that the parser refuses it instead of skipping it.
 */
const TOKENS = /'(?:[^'\\]|\\.)*'|\[[^\]]*\]|[\w.:+-]+|[<>!]=|<>|\S/gs;
const NAME = /^[a-z]\w*(\.[a-z]\w*)*$/i;
/**
 * `readText` splits by this pattern and expects names at the odd positions, so it must keep
 * exactly one capturing group.
 */
const PLACEHOLDER = /\[?(KLOR\.(?:CURRENTRECORD(?:HEADER)?\.\w+|USERTRUNK))\]?/;
const OPERATORS: Record<string, Operator> = {
  "=": "=",
  "!=": "!=",
  "<>": "!=",
  "<": "<",
  "<=": "<=",
  ">": ">",
  ">=": ">=",
  LIKE: "LIKE",
};
const CHOICE_OPERATORS: ChoiceOperator[] = ["INCLUDES", "EXCLUDES"];
const LITERALS: [RegExp, Literal["kind"]][] = [
  [/^[-+]?\d+(\.\d+)?$/, "number"],
  [/^(true|false)$/i, "boolean"],
  [/^(\d{4}-\d\d-\d\dT[\d:.]+(Z|[-+]\d\d:?\d\d)|now)$/i, "moment"],
];

/** Parses configured criteria. Throws if the text is anything else. */
export function readCriteria(text: string): Criteria {
  // An empty text has no match, and the first reader then fails at "The end".
  const tokens: string[] = text.match(TOKENS) ?? [];
  const criteria = readAlternatives();
  if (tokens.length > 0) throw unexpected();
  return criteria;

  function readAlternatives(): Criteria {
    // AND binds tighter: "a OR b AND c" becomes OR of a and (b AND c).
    return readJoined("OR", () => readJoined("AND", readOne));
  }

  function readJoined(word: "AND" | "OR", read: () => Criteria): Criteria {
    const parts = [read()];
    while (takes(word)) parts.push(read());
    return parts.length === 1 ? parts[0]! : { kind: word, parts };
  }

  function readOne(): Criteria {
    // NOT covers only the next condition: in "NOT a AND b", b is not negated.
    if (takes("NOT")) return { kind: "NOT", part: readOne() };
    if (!takes("(")) return readComparison();
    const inner = readAlternatives();
    expect(")");
    return inner;
  }

  function readComparison(): Criteria {
    const field = readField();
    if (takes("IN")) return readList(field, "IN");
    if (takes("NOT")) {
      expect("IN");
      return readList(field, "NOT IN");
    }
    // `takes` removes the word when it matches, so this search also consumes the operator.
    const choiceOperator = CHOICE_OPERATORS.find(takes);
    if (choiceOperator) return readChoices(field, choiceOperator);
    const operator = OPERATORS[tokens[0]?.toUpperCase() ?? ""];
    if (!operator) throw unexpected();
    tokens.shift();
    return { kind: "comparison", field, operator, value: readValue(operator === "LIKE") };
  }

  function readList(field: string, operator: Membership["operator"]): Criteria {
    expect("(");
    const list = takes("SELECT") ? readMembership(field, operator) : readValues(field, operator === "IN" ? "=" : "!=");
    expect(")");
    return list;
  }

  function readChoices(field: string, operator: ChoiceOperator): Criteria {
    expect("(");
    const choices = readValues(field, operator);
    expect(")");
    return choices;
  }

  function readMembership(field: string, operator: Membership["operator"]): Membership {
    const name = readName();
    expect("FROM");
    const object = readName();
    const criteria = takes("WHERE") ? readAlternatives() : undefined;
    return { kind: "membership", field, operator, among: { field: name, object, criteria } };
  }

  /** A list of values is short for several comparisons. */
  function readValues(field: string, operator: "=" | "!=" | ChoiceOperator): Criteria {
    const values = [readValue()];
    while (takes(",")) values.push(readValue());
    const parts = values.map((value) => ({ kind: "comparison" as const, field, operator, value }));
    // "x IN (1, 2)" means x = 1 OR x = 2, but "x NOT IN (1, 2)" means x != 1 AND x != 2.
    return { kind: operator === "=" || operator === "INCLUDES" ? "OR" : "AND", parts };
  }

  /** "Name", or "CALENDAR_YEAR(CreatedDate)". */
  function readField(): string {
    const name = readName();
    // After any other name, the parenthesis stays in place and is refused as an operator, as in
    // "DISTANCE(".
    if (!isDateFunction(name) || !takes("(")) return name;
    const field = `${name}(${readName()})`;
    expect(")");
    return field;
  }

  function readName(): string {
    if (!NAME.test(tokens[0] ?? "")) throw unexpected();
    return tokens.shift()!;
  }

  function readValue(isPattern = false): Value {
    const token = tokens[0] ?? "";
    const [, quoted] = /^'(.*)'$/s.exec(token) ?? [];
    const value = quoted === undefined ? readWord(token) : readText(quoted, isPattern);
    if (!value) throw unexpected();
    tokens.shift();
    return value;
  }

  function takes(word: string): boolean {
    const isNext = tokens[0]?.toUpperCase() === word;
    if (isNext) tokens.shift();
    return isNext;
  }

  function expect(word: string): void {
    if (!takes(word)) throw unexpected();
  }

  function unexpected(): Error {
    return new SyntaxError(`${tokens[0] ? `"${tokens[0]}"` : "The end"} is not expected in: ${text}`);
  }
}

function readWord(token: string): Value | undefined {
  // Null and '' become the same empty text, so both ask for fields without a value.
  if (/^null$/i.test(token)) return { kind: "text", text: "" };
  const [placeholder, name] = PLACEHOLDER.exec(token) ?? [];
  // The pattern also matches within longer words, so "KLOR.USERTRUNK.Id" is refused here rather
  // than cut short.
  if (name && placeholder === token) return { kind: "placeholder", name };
  const kind = daysMeantBy(token) ? "day" : LITERALS.find(([form]) => form.test(token))?.[1];
  return kind && { kind, text: token };
}

function readText(source: string, isPattern: boolean): Value {
  const pieces = source.split(PLACEHOLDER); // every second one is the name of a placeholder
  // a placeholder alone in quotes still takes the field's type: a number is not compared as a text
  if (pieces.length === 3 && !pieces[0] && !pieces[2]) return { kind: "placeholder", name: pieces[1]! };
  // 'A-[KLOR.USERTRUNK]%' yields "A-", the placeholder and "%". Only the literal pieces are
  // unescaped.
  const parts = pieces.map((piece, index) =>
    index % 2 === 0 ? unescaped(piece, isPattern) : { kind: "placeholder" as const, name: piece },
  );
  return parts.length === 1 ? { kind: "text", text: parts[0] as string } : { kind: "mixed", parts };
}

const CONTROL_CHARACTERS: Record<string, string> = { n: "\n", r: "\r", t: "\t", b: "\b", f: "\f" };

function unescaped(source: string, isPattern: boolean): string {
  return source.replace(/\\(?:u([0-9a-f]{4})|(.))/gis, (found, code?: string, character = "") => {
    if (code) return String.fromCharCode(Number.parseInt(code, 16));
    // In a pattern, "\%" keeps its backslash, or it would turn into a wildcard. Elsewhere the
    // backslash goes: "\'" becomes "'".
    if (isPattern && /[%_\\]/.test(character)) return found;
    return CONTROL_CHARACTERS[character] ?? character;
  });
}
