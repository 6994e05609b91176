/*
 * Matches are partial: "docx" contains "doc", and a name without a dot is searched as a whole.
 */
import { expect, it } from "vitest";
import { fileIcon } from "./file-icon.ts";

it.each([
  ["Plan.v2.docx", "icon-file-doc"],
  ["prices.xlsx", "icon-file-sheet"],
  ["photo.jpeg", "icon-file"],
  ["PUMP.PDF", "icon-file"],
  ["my pdf file", "icon-file-pdf"],
  ["", "icon-file"],
])("%s gets the icon %s", (name, icon) => {
  expect(fileIcon(name)).toBe(icon);
});
