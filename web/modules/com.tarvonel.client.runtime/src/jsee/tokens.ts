/** Cuts a text into words and signs. The pattern's first group matches one of them. */
export function tokensOf(text: string, pattern: RegExp): string[] {
  const tokens: string[] = [];
  pattern.lastIndex = 0;
  while (pattern.lastIndex < text.length) {
    const token = pattern.exec(text)?.[1];
    if (token === undefined) throw notReadable(text);
    tokens.push(token);
  }
  return tokens;
}

export function notReadable(text: string): Error {
  return new SyntaxError(`This can't be read: ${text}`);
}
