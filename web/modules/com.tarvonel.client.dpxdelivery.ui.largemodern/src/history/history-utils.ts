import { BaseObject } from "#lib/api";
import { DatetimeUtil } from "#lib/datetimeutils";
import { KLOR } from "#lib/utils";
import type { HistoryRow } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import { type Component, type Grid, type Store, viewport } from "#toolkit/toolkit";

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

  /** The buttons with this id on all open pages; null if there are none. */
  getIncludeOnlineBtn(itemId: string): Component[] | null {
    const found = viewport().query<Component>(`#${itemId}`);
    return found.length > 0 ? found : null;
  }

  disableButton(buttons?: Component | Component[] | null): void {
    for (const button of [buttons ?? []].flat()) button.setDisabled(true);
  }

  enableButton(buttons?: Component | Component[] | null): void {
    for (const button of [buttons ?? []].flat()) button.setDisabled(false);
  }

  isArray(value: unknown): boolean {
    return Array.isArray(value);
  }

  /** Orders that only the server has can't be downloaded now. */
  disableGridDownloadIcon(store: Store): void {
    for (const row of store.getRange()) if (row.get("online") === "true") row.set("dodstatus", "offline");
  }

  enableGridDownloadIcon(store: Store): void {
    for (const row of store.getRange()) if (row.get("dodstatus") === "offline") row.set("dodstatus", "");
  }

  /** Follows the connection in all lists of earlier orders, and in the buttons with this id. */
  updateOnlineSearchOptionStatus(itemId: string, isConnected: boolean): void {
    const buttons = this.getIncludeOnlineBtn(itemId);
    if (isConnected) this.enableButton(buttons);
    else this.disableButton(buttons);
    const grids = ["#productHistoryGridId", "#accountHistoryGridId"].flatMap((id) => viewport().query<Grid>(id));
    for (const grid of grids) {
      if (isConnected) this.enableGridDownloadIcon(grid.getStore()!);
      else this.disableGridDownloadIcon(grid.getStore()!);
    }
  }

  /** Returns a function that removes the notice. */
  displayToast({ message, duration }: { message: string; duration?: number }): () => void {
    return KLOR.Msg.toast({ text: message, duration });
  }
}

KLOR.Package("com.tarvonel.client.dpxdelivery.ui.largemodern.historyview").Class("Utils", HistoryUtils);
