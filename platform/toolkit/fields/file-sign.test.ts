/*
 * Checks that only the text behind the last point counts, so "Plan.v2.docx" is judged by "docx".
 */
import { expect, it } from "vitest";
import { fileSign } from "./file-sign.ts";

it.each([
  ["Plan.v2.docx", "icon-file-doc"],
  ["prices.xlsx", "icon-file-sheet"],
  ["photo.jpeg", "icon-file"],
  ["PUMP.PDF", "icon-file"],
  ["my pdf file", "icon-file-pdf"],
  ["", "icon-file"],
])("%s gets the sign %s", (name, sign) => {
  expect(fileSign(name)).toBe(sign);
});
