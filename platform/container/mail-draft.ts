import { randomUUID } from "node:crypto";
import { basename } from "node:path";

export interface Draft {
  address: string;
  subject: string;
  message: string;
  attachments: { name: string; content: Buffer }[];
}

/** A message as a file that the technician's mail program opens, ready to be sent. A mailto link couldn't carry attachments. */
export function mailDraft({ address, subject, message, attachments }: Draft): string {
  const boundary = randomUUID();
  const parts = [
    part(["Content-Type: text/plain; charset=utf-8"], Buffer.from(message)),
    ...attachments.map(({ name, content }) =>
      part(
        [
          "Content-Type: application/octet-stream",
          `Content-Disposition: attachment; filename*=UTF-8''${inHeader(basename(name))}`,
        ],
        content,
      ),
    ),
  ];
  return [
    "X-Unsent: 1",
    `To: ${address.replace(/[\r\n]/g, " ")}`,
    `Subject: ${encodedWords(subject)}`,
    "MIME-Version: 1.0",
    `Content-Type: multipart/mixed; boundary="${boundary}"`,
    "",
    ...parts.map((text) => `--${boundary}\r\n${text}`),
    `--${boundary}--`,
    "",
  ].join("\r\n");
}

/** Escapes a name for a header, where brackets would begin a comment, and an apostrophe would end the name. */
function inHeader(name: string): string {
  return encodeURIComponent(name).replace(
    /[!'()*]/g,
    (character) => `%${character.charCodeAt(0).toString(16).toUpperCase()}`,
  );
}

/**
 * Splits a header's text into encoded words of at most 75 characters. Longer or empty ones would be shown as they are encoded.
 */
function encodedWords(text: string): string {
  const pieces = text.match(/.{1,11}/gsu) ?? [];
  return pieces.map((piece) => `=?UTF-8?B?${Buffer.from(piece).toString("base64")}?=`).join("\r\n ");
}

function part(headers: string[], content: Buffer): string {
  const lines = content.toString("base64").replace(/.{76}/g, "$&\r\n");
  return [...headers, "Content-Transfer-Encoding: base64", "", lines].join("\r\n");
}
