/*
 * Defines the columns of the grid with earlier orders and draws the download cell from an order's
 * state. The cell has no handlers: the section's doItemTap finds the download button by its class,
 * so renaming that class here would stop downloads from starting.
 */
import { html, type TemplateResult } from "lit-html";
import { translatePageWords } from "#toolkit/core/texts";
import type { Column, Model } from "#toolkit/toolkit";
import type { HistoryModel } from "./earlier-order.ts";
import type { HistoryUtils } from "./history-utils.ts";

/** Wide enough for the text during a download. */
const DOWNLOAD_WIDTH = 144;

/** The columns of earlier work orders. The last one offers to download orders that aren't on the device. */
export function historyColumns(utils: HistoryUtils, isConnected: () => boolean): Column[] {
  return [
    { text: translatePageWords("Service Date"), dataIndex: "createdDate", renderer: utils.getFormatedDate },
    { text: translatePageWords("Work Order Number"), dataIndex: "name" },
    { text: translatePageWords("Description"), dataIndex: "productDesc" },
    {
      width: DOWNLOAD_WIDTH,
      align: "right",
      sortable: false,
      // The connection is asked for at each drawing. A value passed once would go stale.
      renderer: (_value, record: Model) => drawDownload(record as HistoryModel, isConnected()),
    },
  ];
}

/**
 * The order of the checks matters: without a connection, even a failed download shows the disabled
 * icon.
 */
function drawDownload({ __order: order }: HistoryModel, isConnected: boolean): TemplateResult | string {
  if (!order.online) return "";
  if (!isConnected) return drawIcon("dpxdelivery-history-dod-disabled", "icon-cloud-download");
  if (order.dodstatus === "error") return drawIcon("dpxdelivery-history-dod-error", "icon-cloud-error");
  if (order.dodstatus !== "downloading") {
    const label = translatePageWords("Download");
    return html`<button type="button" class="x-tap-sign dpxdelivery-history-download-icon" aria-label=${label}>
      <span class="x-sign icon-cloud-download" aria-hidden="true"></span>
    </button>`;
  }
  return html`<div>${translatePageWords("Downloading...")}</div>
    <button type="button" class="dpxdelivery-history-dod-cancel-link">${translatePageWords("Cancel Download ")}</button>`;
}

/**
 * These icons lack the class that doItemTap looks for, so a tap on them starts no download. A
 * failed order gets its button back once #showConnection has cleared its status.
 */
function drawIcon(state: string, icon: string): TemplateResult {
  return html`<span class="x-tap-sign ${state}"><span class="x-sign ${icon}"></span></span>`;
}
