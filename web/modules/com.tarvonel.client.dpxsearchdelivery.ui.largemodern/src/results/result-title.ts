import { escapeMarkup } from "#lib/utils";
import { translateSearch } from "#toolkit/core/texts";

export interface Counts {
  /** The greatest number of records for each object. */
  limit: number;
  includesOnline: boolean;
  shown: number;
  /** The number of matches on the device, including those beyond the limit. */
  total: number;
  /** Why the device could not be searched. */
  error?: string;
}

/** Adds the number of results to a title, which is markup. If some results are missing, it tells the technician what to do. */
export function resultTitle(name: string, { shown, total, limit, includesOnline, error }: Counts): string {
  if (error) return `${name} ${hintOf(error)}`; // the results may be folded
  if (total <= limit || includesOnline) return `${name} (${shown})`;
  const [showing, of] = [translateSearch("TAG0018", "Showing"), translateSearch("TAG0019", "of")].map(escapeMarkup);
  const hint = hintOf(translateSearch("TAG0020", "Refine search to narrow results"));
  return `${name} (${showing} ${shown} ${of} ${total}) ${hint}`;
}

function hintOf(text: string): string {
  return `<span class="dpxsearch-title-hint">${escapeMarkup(text)}</span>`;
}
