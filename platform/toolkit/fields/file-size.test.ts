/*
 * Checks sizes at the borders between units, and that the largest unit keeps growing past 1024.
 */
import { expect, it } from "vitest";
import { bytesToSize } from "./file-size.ts";
import { adoptNumberFormat } from "./number-format.ts";

it.each([
  [0, "n/a"],
  ["1023", "1023 Bytes"],
  [1024, "1.0 KB"],
  [1024 * 1024 - 1, "1024.0 KB"],
  [26_214_400, "25.0 MB"],
  [5 * 1024 ** 5, "5120.0 TB"],
])("%s bytes are shown as %s", (bytes, text) => {
  expect(bytesToSize(bytes)).toBe(text);
});

// 1536 / 1024 is 1.5, written with the adopted comma.
it("writes sizes as the device writes numbers", () => {
  adoptNumberFormat({ DecimalSeparator: ",", ThousandSeparator: "." });
  expect(bytesToSize(1536)).toBe("1,5 KB");
});
