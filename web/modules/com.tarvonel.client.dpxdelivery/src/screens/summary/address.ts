import { escapeMarkup, KLOR } from "#lib/utils";
import { translatePage } from "#toolkit/core/texts";
import type { Place } from "./requests.ts";

/** The address as markup, in the usual order for the technician's language. Missing parts leave no gaps. */
export function addressOf({ street, city, state, zipcode }: Place): string {
  const given = Object.entries({ street, city, state, zipcode });
  const parts = given.map(([name, text]) => [name, escapeMarkup(text ?? "")]);
  const template = translatePage("TAG0026", "{{street}}<br/>{{city}}, {{state}} {{zipcode}}");
  const lines = KLOR.string.substitute(template, Object.fromEntries(parts)).split(/<br\s*\/?>|\n/);
  return lines
    .map((line) => line.replace(/\s+/g, " ").replace(/^[ ,]+|[ ,]+$/g, ""))
    .filter((line) => line)
    .join("<br>");
}
