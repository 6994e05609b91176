import { explorer } from "#modules/com.tarvonel.client.asterwell.offline.model/src/explorer";
import type { Values } from "#modules/com.tarvonel.client.asterwell.offline.model/src/requests";
import { type Grid, tellFound } from "#toolkit/toolkit";

/**
 * Fills a grid with the results for a text. Only the results of the latest search are shown, even if an earlier one answers
 * last. Ticked rows stay at the top, so that the technician can search for several things before taking them.
 */
export function fillByText(
  grid: Grid,
  find: (text: string) => PromiseLike<Values[]>,
): (text?: string) => Promise<Values[]> {
  let latest = 0;
  return async (text = "") => {
    const search = ++latest;
    explorer().blockUI();
    try {
      const rows = await find(text);
      if (search === latest && !grid.isDestroyed) {
        const ticked = grid.getSelections();
        const ids = new Set(ticked.map((record) => record.get("Id")));
        grid.getStore()!.loadData([...ticked, ...rows.filter(({ Id }) => !ids.has(Id))]);
        tellFound(grid, rows.length);
      }
      return rows;
    } finally {
      explorer().unblockUI();
    }
  };
}
