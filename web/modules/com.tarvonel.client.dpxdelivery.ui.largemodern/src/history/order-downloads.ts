import { News } from "#lib/api";
import { Deferred, KLOR, packageName } from "#lib/utils";
import type { ShellApplication } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import { openRecord } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/open-record";
import type { TransactionView } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/transaction-view";
import { request } from "#modules/com.tarvonel.client.mvc/src/api";
import { translatePageWords } from "#toolkit/core/texts";
import { Configurable, define, type Model } from "#toolkit/toolkit";

/** The application's event for each start and end of a download. */
export const STATUS_CHANGED = "DPXDELIVERY.DOWNLOAD_STATUS_CHANGED";

/** A row with the `Id` of an order, in this module's lists or in those of others. */
export interface OrderRow extends Model {
  /** Cancels the row's latest download. Missing if the order was never requested. */
  cancellation?: Deferred;
}

export interface DownloadStatus {
  status: "downloading" | "downloaded" | "error" | "cancel";
  record: OrderRow;
}

const LIMIT = 3;
/** The cancellations of all running downloads, in all sections and on all pages. */
const running = new Set<Deferred>();

/** Downloads earlier work orders to the device, or cancels their downloads. */
export class OrderDownloads extends Configurable {
  downloadRecord(row: OrderRow): void {
    if (running.size >= LIMIT) {
      const text = translatePageWords("You can download maximum of {{most}} record(s) at a time.");
      KLOR.Msg.toast({ text: KLOR.string.substitute(text, { most: LIMIT }) });
      this.triggerDownloadStatusEvent("cancel", row);
      return;
    }
    row.cancellation = new Deferred();
    void this.#download(row, row.cancellation);
  }

  async #download(row: OrderRow, cancellation: Deferred): Promise<void> {
    running.add(cancellation);
    row.set("dodstatus", "downloading");
    this.triggerDownloadStatusEvent("downloading", row);
    const data = { recordId: String(row.get("Id")), objectName: packageName("Service_Order__c") };
    try {
      const ask = { data, dodDefer: cancellation.promise() };
      await request(KLOR.getCurrentApplication()!, "DPXDELIVERY.DOWNLOAD_RECORD_ON_DEMAND", ask);
      row.set({ dodstatus: "downloaded", online: "" });
      this.triggerDownloadStatusEvent("downloaded", row);
    } catch {
      if (!running.has(cancellation)) return;
      row.set("dodstatus", "error");
      this.triggerDownloadStatusEvent("error", row);
    } finally {
      running.delete(cancellation);
    }
  }

  /** If the order was already stored, it is removed again. */
  cancelDownloadRecord(row: OrderRow): void {
    const { cancellation } = row;
    if (cancellation) running.delete(cancellation);
    row.set({ dodstatus: "", online: "true" });
    cancellation?.reject();
    this.triggerDownloadStatusEvent("cancel", row);
  }

  openRecord(row: OrderRow): void {
    const view = KLOR.getCurrentApplication<ShellApplication>()!.getCurrentView();
    void openRecord(view as TransactionView, String(row.get("Id")), "com.tarvonel.client.platformspecifics");
  }

  triggerDownloadStatusEvent(status: DownloadStatus["status"], record: OrderRow): void {
    KLOR.getCurrentApplication()?.triggerEvent(new News(STATUS_CHANGED, this, { status, record }));
  }
}

const historyview = "com.tarvonel.client.dpxdelivery.ui.largemodern.historyview";
for (const name of ["DPXDeliveryDownloadOnDemandHelper", "dpx.delivery.dodhelper"]) {
  define(`${historyview}.DPXDeliveryDownloadOnDemandHelper`, name, OrderDownloads);
}
