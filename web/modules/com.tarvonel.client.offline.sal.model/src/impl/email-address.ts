/**
 * Joins small patterns into one that must match the whole text, so a space before or after an
 * address makes it fail.
 */
const ATOM = String.raw`[^<>()[\]\\.,;:\s@"]+`;
const LOCAL_PART = String.raw`${ATOM}(?:\.${ATOM})*|"[^\r\n]+"`;
const NUMERIC_ADDRESS = String.raw`\[\d{1,3}(?:\.\d{1,3}){3}\]`;
const DOMAIN = String.raw`(?:[a-zA-Z0-9-]+\.)+[a-zA-Z]{2,}`;
const ADDRESS = new RegExp(`^(?:${LOCAL_PART})@(?:${NUMERIC_ADDRESS}|${DOMAIN})$`);

export function isEmailAddress(text: string): boolean {
  return ADDRESS.test(text);
}
