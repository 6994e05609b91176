import { html, type TemplateResult } from "lit-html";
import { unsafeHTML } from "lit-html/directives/unsafe-html.js";
import { escapeMarkup } from "#lib/utils";
import type { Row } from "../data/model.ts";

/** Draws a record: markup with `{name}` in the places of its values, or a function of its data. */
export type Template = string | string[] | ((data: Row) => TemplateResult | string);

/**
 * Fills a template. Values are text and never become markup, except for `{name:markup}`, which the screen has to escape itself.
 * Other modules' templates may also write `{name:htmlEncode}`, which is the same as `{name}`.
 */
export function fill(template: Template, data: Row): TemplateResult {
  if (typeof template === "function") return html`${template(data)}`;
  const markup = [template].flat().join("");
  return html`${unsafeHTML(
    markup.replace(/{([^{}]+?)(:markup|:htmlEncode)?}/g, (_, name: string, format?: string) => {
      const value = String(data[name] ?? "");
      return format === ":markup" ? value : escapeMarkup(value);
    }),
  )}`;
}
