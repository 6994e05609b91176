/** Finds a session in JSON (also in JSON within JSON), in SOAP headers and in HTTP headers. */
const SESSIONS = [
  /(\bUserSessionId\\*"\s*:\s*\\*")[^"\\]+/g,
  /(<(?:\w+:)?sessionId>)[^<]+/g,
  /(\bAuthorization\\*"\s*:\s*\\*")[^"\\]+/gi,
  /(\bAuthorization:\s*)[^\s"\\]+(?: [^\s"\\]+)?/gi,
  /(\bHeader\\*"\s*:\s*\\*"Authorization\\*"\s*,\s*\\*"Value\\*"\s*:\s*\\*")[^"\\]+/gi,
];

/** Takes the technician's session out of a text that people or other systems will read. */
export function withoutSecrets(text: string): string {
  return SESSIONS.reduce((masked, session) => masked.replace(session, "$1***"), text);
}
