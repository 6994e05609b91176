/** Finds a session in JSON (also in JSON within JSON), in SOAP headers and in HTTP headers. */
const SESSIONS = [
  /(\bUserSessionId\\*"\s*:\s*\\*")[^"\\]+/g,
  /(<(?:\w+:)?sessionId>)[^<]+/g,
  /(\bAuthorization\\*"\s*:\s*\\*")[^"\\]+/gi,
  /(\bAuthorization:\s*)[^\s"\\]+(?: [^\s"\\]+)?/gi,
  /(\bHeader\\*"\s*:\s*\\*"Authorization\\*"\s*,\s*\\*"Value\\*"\s*:\s*\\*")[^"\\]+/gi,
];

/** Removes the technician's session from a text that people or other systems will read. */
export function withoutSecrets(text: string): string {
  return SESSIONS.reduce((masked, session) => masked.replace(session, "$1***"), text);
}
