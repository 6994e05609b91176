import type { HistoryRow } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import { KLORModel } from "#modules/com.tarvonel.client.ui.components.modern/src/data";
import { define, type Row } from "#toolkit/toolkit";

/** An earlier work order as a row shows it. */
export interface EarlierOrder extends Omit<HistoryRow, "online"> {
  /** "true" while only the server has it. */
  online?: "true" | "";
  dodstatus?: "" | "downloading" | "downloaded" | "error";
}

export class HistoryModel extends KLORModel {
  static override readonly fields = ["name", "productDesc", "createdDate"];

  get __order(): EarlierOrder {
    return this.data as Row & EarlierOrder;
  }
}

define("com.tarvonel.client.dpxdelivery.ui.largemodern.historyview.HistoryModel", undefined, HistoryModel);
