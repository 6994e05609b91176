/** Cuts a text into its words and signs, which are the first group of the pattern. */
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
