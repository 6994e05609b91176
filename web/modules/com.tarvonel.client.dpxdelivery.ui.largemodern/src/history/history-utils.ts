import { BaseObject } from "#lib/api";
import { DatetimeUtil } from "#lib/datetimeutils";
import { KLOR } from "#lib/utils";
import type { HistoryRow } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";

/** Helps both sections with earlier orders, and other modules with their own lists of them. */
export class HistoryUtils extends BaseObject {
  /** Of what the server has told, the orders that aren't on the device. */
  filterRecords(found: HistoryRow[], stored: HistoryRow[]): HistoryRow[] {
    return found.filter(({ Id }) => !stored.some((order) => order.Id === Id));
  }

  /** Orders the list itself, the greatest first. */
  sort<Sorted extends object>(rows: Sorted[], key: keyof Sorted): Sorted[] {
    return rows.sort((a, b) => Number(a[key] < b[key]) - Number(a[key] > b[key]));
  }

  getFormatedDate(value: unknown): string {
    const format = DatetimeUtil.getLocale() === "en" ? "MMMM DD, YYYY" : "LL";
    return DatetimeUtil.getFormattedDatetime(String(value ?? ""), format);
  }

  /** Answers a function that takes the notice away again. */
  displayToast({ message, duration }: { message: string; duration?: number }): () => void {
    return KLOR.Msg.toast({ text: message, duration });
  }
}

KLOR.Package("com.tarvonel.client.dpxdelivery.ui.largemodern.historyview").Class("Utils", HistoryUtils);
