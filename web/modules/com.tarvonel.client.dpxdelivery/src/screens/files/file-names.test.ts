/*
 * Checks that only the last extension counts, in upper or lower case, and that a null name means a
 * document.
 */
import { expect, it } from "vitest";
import { isImage, isVideo } from "./file-names.ts";

it.each([
  ["photo.JPG", "image"],
  ["scan.tiff", "image"],
  ["clip.MOV", "video"],
  ["call.ogg", "video"],
  ["old.mpeg4", "video"],
  ["photo.jpg.pdf", "document"],
  ["myjpg", "document"],
  [null, "document"],
])("%s is a kind of %s", (name, kind) => {
  expect(isImage(name) ? "image" : isVideo(name) ? "video" : "document").toBe(kind);
});
