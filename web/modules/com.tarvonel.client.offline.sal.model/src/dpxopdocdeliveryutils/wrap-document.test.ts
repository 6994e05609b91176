/*
 * Checks that a picture address sharing its first folders with the page becomes a path relative to
 * it, while addresses of other hosts stay unchanged.
 */
import { expect, it } from "vitest";
import { withPicturesAround } from "./wrap-document.ts";

it.each([
  ["/files/main/Download/logo.png", "../Download/logo.png"],
  ["//office.example/logo.png", "//office.example/logo.png"],
  ["https://office.example/logo.png", "https://office.example/logo.png"],
])("names %s as %s for other programs", (address, expected) => {
  const markup = withPicturesAround("/files/main/Upload/report.html", `<img src="${address}">`);
  expect(markup).toBe(`<img src="${expected}">`);
});
