import { escapeMarkup } from "#lib/utils";
import { translateSearch } from "#toolkit/core/texts";

export interface Counts {
  /** The greatest number of records for each object. */
  limit: number;
  includesOnline: boolean;
  shown: number;
  /** The number of matches on the device, including those beyond the limit. */
  total: number;
}

/** The title above an object's results, as markup. If some results are missing, it tells the technician what to do. */
export function resultTitle(label: string, { shown, total, limit, includesOnline }: Counts): string {
  const name = escapeMarkup(label);
  if (total <= limit || includesOnline) return `${name} (${shown})`;
  const [showing, of] = [translateSearch("TAG0018", "Showing"), translateSearch("TAG0019", "of")].map(escapeMarkup);
  const hint = escapeMarkup(translateSearch("TAG0020", "Refine search to narrow results"));
  return `${name} (${showing} ${shown} ${of} ${total}) <span class="dpxsearch-title-hint">${hint}</span>`;
}
