import { BaseObject } from "#lib/api";
import { DatetimeUtil } from "#lib/datetimeutils";
import { KLOR } from "#lib/utils";
import type { HistoryRow } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";

/** Helpers for both sections, and for other modules' own lists of earlier orders. */
export class HistoryUtils extends BaseObject {
  /** The orders found on the server that aren't on the device. */
  filterRecords(found: HistoryRow[], stored: HistoryRow[]): HistoryRow[] {
    return found.filter(({ Id }) => !stored.some((order) => order.Id === Id));
  }

  /** Sorts the list itself, in descending order. */
  sort<Sorted extends object>(rows: Sorted[], key: keyof Sorted): Sorted[] {
    return rows.sort((a, b) => Number(a[key] < b[key]) - Number(a[key] > b[key]));
  }

  getFormatedDate(value: unknown): string {
    const format = DatetimeUtil.getLocale() === "en" ? "MMMM DD, YYYY" : "LL";
    return DatetimeUtil.getFormattedDatetime(String(value ?? ""), format);
  }

  /** Returns a function that removes the notice. */
  displayToast({ message, duration }: { message: string; duration?: number }): () => void {
    return KLOR.Msg.toast({ text: message, duration });
  }
}

KLOR.Package("com.tarvonel.client.dpxdelivery.ui.largemodern.historyview").Class("Utils", HistoryUtils);
