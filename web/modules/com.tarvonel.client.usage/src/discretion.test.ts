/*
 * Checks pairs of a log line and what discreet leaves of it.
 */
import "#lib/framework";
import { expect, it } from "vitest";
import { discreet } from "./discretion.ts";

// In the cut-off line, the member name is kept, and the text without a closing quote is replaced
// up to the end and gets one. The apostrophes of the last line follow a letter, so they open no
// SQL text and the line stays whole. After "attachment: " everything goes, as a file name has no
// clear end.
it.each([
  ['ObjectMap: SET Name TO "Northfield \\"Dairy\\""', 'ObjectMap: SET Name TO "***"'],
  ['near "Northfield": syntax error', 'near "***": syntax error'],
  [
    "no such column: X in UPDATE Account SET Name = 'O''Neil' WHERE Id = '001'",
    "no such column: X in UPDATE Account SET Name = '***' WHERE Id = '***'",
  ],
  [
    'Request error: /a:b {"StatusCode":503, "Body":"[{\\"Name\\":\\"Ann\\"}]"}',
    'Request error: /a:b {"StatusCode":503, "Body":"***"}',
  ],
  ['cut off: {"Name":"Northfield Da', 'cut off: {"Name":"***"'],
  ["FILE OP:READ ON {DownloadDirectory}/00P1_Offer Northfield.pdf", "FILE OP:READ ON {DownloadDirectory}/***"],
  ["(HTTP) Downloading attachment: Ann's door.jpg (a0W1) Download Attempts: 1", "(HTTP) Downloading attachment: ***"],
  ["(HTTP) GET /services/data/query?q=SELECT+Id+WHERE+Name='x'", "(HTTP) GET /services/data/query?q=***"],
  ["Authorization: OAuth 00D!secret", "Authorization: ***"],
  ["The device can't say; it isn't there", "The device can't say; it isn't there"],
])("tells of the application, and not of its users: %s", (line, told) => {
  expect(discreet(line)).toBe(told);
});
