/*
 * Turns HTML into a PDF through `printDocument`, choosing the paper by locale and reading the
 * network state once, at the call.
 */
import { readFile } from "node:fs/promises";
import type { Files } from "#container/files";
import type { Network } from "#container/network";
import { printDocument } from "../print.ts";

/** Prints a document with the technician's pictures, on the paper of their country. */
export function renderPdf(html: string, files: Files, network: Network, locale: string): Promise<Buffer> {
  return printDocument(html, {
    format: usesLetterPaper(locale) ? "Letter" : "A4",
    locale,
    readPicture: (path) => readFile(files.locate(path)),
    isOffline: network.connection() === "none",
  });
}

function usesLetterPaper(locale: string): boolean {
  // `maximize` adds the likely region to a bare language: "en" gives US, so Letter; "de" gives DE,
  // so A4.
  return ["US", "CA", "MX", "PH"].includes(new Intl.Locale(locale).maximize().region ?? "");
}
