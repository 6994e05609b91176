import { randomUUID } from "node:crypto";
import { basename } from "node:path";

export interface Draft {
  address: string;
  subject: string;
  message: string;
  attachments: { name: string; content: Buffer }[];
}

/** A message with attachments as a file that the technician's mail program opens ready to be sent; links carry no files. */
export function mailDraft({ address, subject, message, attachments }: Draft): string {
  const boundary = randomUUID();
  const parts = [
    part(["Content-Type: text/plain; charset=utf-8"], Buffer.from(message)),
    ...attachments.map(({ name, content }) =>
      part(
        [
          "Content-Type: application/octet-stream",
          `Content-Disposition: attachment; filename*=UTF-8''${encodeURIComponent(basename(name))}`,
        ],
        content,
      ),
    ),
  ];
  return [
    "X-Unsent: 1",
    `To: ${address.replace(/[\r\n]/g, " ")}`,
    `Subject: =?UTF-8?B?${Buffer.from(subject).toString("base64")}?=`,
    "MIME-Version: 1.0",
    `Content-Type: multipart/mixed; boundary="${boundary}"`,
    "",
    ...parts.map((text) => `--${boundary}\r\n${text}`),
    `--${boundary}--`,
    "",
  ].join("\r\n");
}

function part(headers: string[], content: Buffer): string {
  const lines = content.toString("base64").replace(/.{76}/g, "$&\r\n");
  return [...headers, "Content-Transfer-Encoding: base64", "", lines].join("\r\n");
}
