import { expect, it } from "vitest";
import { bytesToSize } from "./file-size.ts";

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
