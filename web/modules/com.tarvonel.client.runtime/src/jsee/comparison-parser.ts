/**
 * Turns the text of a comparison into a tree of calls, field names and values. The whole text is
 * cut into tokens first; then parseOperand and parseOperands call each other and take tokens from
 * the front of one shared list, which has to be empty when the outermost call is read.
 */
export interface Call {
  name: string;
  operands: Operand[];
}

export type Operand = Call | { field: string } | { value: unknown };

const TOKEN = /\s*("(?:[^"\\]|\\.)*"|'(?:[^'\\]|\\.)*'|[-+]?\.?\d[\w.]*|[\w$.]+|[(),])\s*/sy;
const WORDS = new Map<string, unknown>([
  ["null", null],
  ["undefined", null],
  ["true", true],
  ["false", false],
]);

/** Reads `$NAME(operand,operand)`. An operand is a field name, a quoted text, a number, null, or such a call again. */
export function parseComparison(text: string): Call {
  const tokens = tokensOf(text);
  const call = parseOperand();
  if (!("operands" in call) || tokens.length > 0) throw notReadable(text);
  return call;

  function parseOperand(): Operand {
    const token = tokens.shift();
    if (!token || /^[(),]$/.test(token)) throw notReadable(text);
    // `$EQ(Status,"Open")` gives the name `$EQ` with the operands { field: "Status" } and { value:
    // "Open" }.
    if (tokens[0] === "(") return { name: token, operands: parseOperands() };
    if (/^["']/.test(token)) return { value: token.slice(1, -1).replace(/\\(.)/gs, "$1") };
    if (/^[-+]?\.?\d/.test(token)) return { value: Number(token) };
    return WORDS.has(token) ? { value: WORDS.get(token) } : { field: token };
  }

  function parseOperands(): Operand[] {
    const operands: Operand[] = [];
    tokens.shift();
    while (tokens[0] !== ")") {
      operands.push(parseOperand());
      // A comma right before the closing parenthesis is accepted. If the text ends too early,
      // parseOperand throws, so the loop can't run on.
      if (tokens[0] === ",") tokens.shift();
      else if (tokens[0] !== ")") throw notReadable(text);
    }
    tokens.shift();
    return operands;
  }
}

function tokensOf(text: string): string[] {
  const tokens: string[] = [];
  // The sticky pattern keeps its position from the text before, so each text has to begin at 0
  // again.
  TOKEN.lastIndex = 0;
  while (TOKEN.lastIndex < text.length) {
    const token = TOKEN.exec(text)?.[1];
    if (token === undefined) throw notReadable(text);
    tokens.push(token);
  }
  return tokens;
}

function notReadable(text: string): Error {
  return new SyntaxError(`This is no comparison: ${text}`);
}
