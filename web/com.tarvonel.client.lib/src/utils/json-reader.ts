/** What may stand in a configuration file: the tokens of JSON, blanks, and comments that end on their own line. */
const TOKEN = /\s+|\/\*.*?\*\/|"(?:[^"\\]|\\.)*"|[[\]{}:,]|[^\s[\]{}:,"/]+/y;

/**
 * Reads JSON as people write it in configuration files: with comments, and with a comma behind the last entry.
 * An empty text reads as null.
 */
export function readJson(text: unknown): unknown {
  if (typeof text !== "string" || text === "") return null;
  const trimmed = text.trim();
  try {
    return JSON.parse(trimmed);
  } catch {
    return readTolerantly(trimmed);
  }
}

function readTolerantly(text: string): unknown {
  try {
    return JSON.parse(strictTokens(text).join(" "));
  } catch {
    throw new Error(`Invalid JSON: ${text}`);
  }
}

function strictTokens(text: string): string[] {
  const tokens: string[] = [];
  TOKEN.lastIndex = 0;
  while (TOKEN.lastIndex < text.length) {
    const token = TOKEN.exec(text)?.[0];
    if (token === undefined) throw new SyntaxError("no JSON token");
    if (/^(\s|\/\*)/.test(token)) continue;
    if (/^[}\]]/.test(token) && tokens.at(-1) === "," && !/^[[{,:]/.test(tokens.at(-2) ?? ",")) tokens.pop();
    tokens.push(token);
  }
  return tokens;
}
