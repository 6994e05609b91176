import { expect, it } from "vitest";
import { mailDraft } from "#container/mail-draft";

it("keeps the whole names of files and a readable subject in strict mail programs", () => {
  const names = ["Photo (2).jpg", "Customer's pump.pdf"];
  const attachments = names.map((name) => ({ name, content: Buffer.from("x") }));
  const draft = (subject: string) => mailDraft({ address: "office@demo.example", subject, message: "", attachments });
  expect(draft("").match(/(?<=filename\*=|Subject:).*/g)).toEqual([
    " ",
    "UTF-8''Photo%20%282%29.jpg",
    "UTF-8''Customer%27s%20pump.pdf",
  ]);
  const words = draft("Wartung der Abfüllanlage 😀 in Halle 7").match(/=\?UTF-8\?B\?\S+\?=/g)!;
  expect(Math.max(...words.map((word) => word.length))).toBeLessThanOrEqual(75);
  expect(words.map((word) => Buffer.from(word.slice(10, -2), "base64")).join("")).toBe(
    "Wartung der Abfüllanlage 😀 in Halle 7",
  );
});
