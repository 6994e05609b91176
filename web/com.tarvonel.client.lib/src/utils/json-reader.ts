/** Matches one piece of a configuration file: a token of JSON, blanks, or a comment that ends on its own line. */
const TOKEN = /\s+|\/\*.*?\*\/|"(?:[^"\\]|\\.)*"|[[\]{}:,]|[^\s[\]{}:,"/]+/y;

/**
 * Reads JSON as people write it in configuration files: with comments, and with a comma after the last entry. An empty text is
 * read as null.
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
