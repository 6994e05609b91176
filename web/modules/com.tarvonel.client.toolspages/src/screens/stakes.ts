/** Shows what the technician decides about in a conflict. */
import { escapeMarkup } from "#lib/utils";
import { translatePage, translateWords } from "#toolkit/core/texts";
import type { DetailedConflict } from "./conflicts-model.ts";
import { twoVersions } from "./two-versions.ts";

/** The markup of a table with both sides' values. Empty if only the server knows the disputed fields. */
export function differencesOf({ differences = [] }: DetailedConflict): string {
  if (differences.length === 0) return "";
  const heading = (text: string) => `<th scope="col">${escapeMarkup(translateWords(text))}</th>`;
  const more = `<details><summary>${escapeMarkup(translatePage("TAG0054", "more"))}</summary></details>`;
  const rows = differences.map(({ label, ...texts }) => {
    const [mine, theirs] = [texts.mine, texts.theirs].map((text) => text || translatePage("TAG0063", "Not Entered"));
    const long = twoVersions(mine!, theirs!);
    const cells = long ?? [mine!, theirs!].map(escapeMarkup);
    const name = `<th scope="row">${escapeMarkup(label)}${long ? more : ""}</th>`;
    return `<tr>${name}${cells.map((cell) => `<td>${cell}</td>`).join("")}</tr>`;
  });
  return `<table class="tools-differences"><tr><td></td>${heading("You")}${heading("Office")}</tr>${rows.join("")}</table>`;
}

/** What else the server's version costs. */
export function priceOf({ differences = [], others = [] }: DetailedConflict): string {
  if (others.length === 0) return "";
  const fields = others.join(", ");
  return translateWords(differences.length > 0 ? "Also lost: {{fields}}" : "Lost: {{fields}}", { fields });
}
