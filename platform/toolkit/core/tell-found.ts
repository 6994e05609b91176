import { KLOR } from "#lib/utils";
import { texts } from "../own-texts.ts";
import type { Component } from "./component.ts";

/** Milliseconds. Screen readers miss a text that appears together with its element, and one that replaces an equal text. */
const NOTICING = 100;

/** Tells people who can't see the screen that a search has ended, and how many records it has found. */
export function tellFound(
  { element, __lifetime: lifetime }: Pick<Component, "element" | "__lifetime">,
  count: number,
): void {
  const status = element.querySelector(":scope > .x-told") ?? document.createElement("div");
  Object.assign(status, { className: "x-told", role: "status", textContent: "" });
  element.append(status);
  setTimeout(() => {
    if (!lifetime.aborted) status.textContent = KLOR.string.substitute(texts.results, { count });
  }, NOTICING);
}
