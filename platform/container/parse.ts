/** Reads JSON. Undefined if it is something else, such as the log-in page of a foreign network. */
export function parse<T>(text: string): T | undefined {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}
