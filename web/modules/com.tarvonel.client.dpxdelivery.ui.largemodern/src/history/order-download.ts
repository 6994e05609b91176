import { Event } from "#lib/api";
import { Deferred, KLOR, packageName } from "#lib/utils";
import { translate } from "#modules/com.tarvonel.client.dpxdelivery/src/translate";
import { request } from "#modules/com.tarvonel.client.mvc/src/api";
import type { HistoryModel } from "./earlier-order.ts";

/** What the application fires when an earlier order has come to the device. */
export const DOWNLOADED = "DPXDELIVERY.DOWNLOAD_STATUS_CHANGED";

const LIMIT = 3;
/** Of all sections on all pages. */
const running = new Set<OrderDownload>();

/** Brings an earlier work order to the device, unless it is given up. */
export class OrderDownload {
  readonly #cancellation = new Deferred();

  static start(row: HistoryModel): void {
    if (running.size >= LIMIT) {
      const text = translate("TODO", "You can download maximum of {{most}} record(s) at a time.");
      KLOR.Msg.toast({ text: KLOR.string.substitute(text, { most: LIMIT }) });
      return;
    }
    row.download = new OrderDownload(row);
    void row.download.#run();
  }

  private constructor(private readonly row: HistoryModel) {}

  async #run(): Promise<void> {
    running.add(this);
    this.row.set("dodstatus", "downloading");
    const data = { recordId: this.row.order.Id, objectName: packageName("Service_Order__c") };
    try {
      await request(KLOR.getCurrentApplication()!, "DPXDELIVERY.DOWNLOAD_RECORD_ON_DEMAND", {
        data,
        dodDefer: this.#cancellation.promise(),
      });
      this.row.set({ dodstatus: "downloaded", online: "" });
      KLOR.getCurrentApplication()?.triggerEvent(new Event(DOWNLOADED, this));
    } catch {
      if (running.has(this)) this.row.set("dodstatus", "error");
    }
    running.delete(this);
  }

  /** What has been stored meanwhile is taken back. */
  cancel(): void {
    running.delete(this);
    this.row.set("dodstatus", "");
    this.#cancellation.reject();
  }
}
