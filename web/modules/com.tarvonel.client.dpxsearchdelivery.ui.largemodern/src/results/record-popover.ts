/*
 * Shows one record in a sheet, with its fields above a single button. What the button says and
 * does follows from the state of the row, which the sheet shares with the grid and the running
 * download. #showState redraws the button whenever the row or the connection changes, and #tap
 * reads the state afresh. The sheet lives for one showing: hiding it destroys it.
 */
import { html, render, type TemplateResult } from "lit-html";
import { ConnectionWatch } from "#modules/com.tarvonel.client.dpxconsole/src/utils";
import type { DPXSearchDetailMetaModel } from "#modules/com.tarvonel.client.dpxsearchdelivery/src/engine";
import { openRecord } from "#modules/com.tarvonel.client.dpxsearchdelivery/src/screens";
import { translateSearchWords } from "#toolkit/core/texts";
import { KLORSheet } from "#toolkit/shared/popups/messages";
import { type Button, type Column, type Defaults, define, type PanelOptions } from "#toolkit/toolkit";
import type { FieldColumn } from "./columns.ts";
import { cancelDownloadRecord, downloadRecord } from "./download-record.ts";
import { type RecordRow, stateOf, textOf } from "./row-state.ts";

export interface RecordPopoverOptions extends PanelOptions {
  record: RecordRow;
  /** A column for each field to show. */
  columns: Column[];
  /**
   * Passed on to downloadRecord, which takes the name of the object to ask for from it.
   */
  currentSearchDetails: DPXSearchDetailMetaModel;
}

/** All fields of a record, and a button that opens the record, or downloads it first. */
export class RecordViewPopOver extends KLORSheet<RecordPopoverOptions> {
  static override readonly options: Defaults<RecordViewPopOver> = {
    ...KLORSheet.options,
    cls: "dpxsearch-popover",
    hideOnMaskTap: true,
  };

  readonly record!: RecordRow;
  readonly columns!: (Column & Partial<FieldColumn>)[];
  readonly currentSearchDetails!: DPXSearchDetailMetaModel;
  /**
   * Assumes a connection until the watch reports, so the button isn't hidden at first for lack of
   * news.
   */
  #isConnected = true;
  readonly #watch = new ConnectionWatch((isConnected) => {
    this.#isConnected = isConnected;
    this.#showState();
  });

  override initialize(): void {
    super.initialize();
    render(
      this.columns.filter(({ skipInViewRecord }) => !skipInViewRecord).map((column) => this.#drawField(column)),
      this.innerElement,
    );
    this.add({
      xtype: "klor.button",
      itemId: "popoverRecordViewOpenLink",
      docked: "bottom",
      cls: "x-main-button",
      handler: (_button: Button, event: Event) => this.#tap(event),
    });
    // Needs the button, so it comes after add.
    this.#showState();
    // Passed as method and scope rather than as an arrow, so that destroy can name the same pair
    // to remove it.
    this.record.on("change", this.#showState, this);
    this.#watch.start();
    this.on("hide", () => this.destroy());
  }

  #drawField(column: Column & Partial<FieldColumn>): TemplateResult {
    const { text, dataIndex = "", renderer, columnObj } = column;
    // The id of the linked record is kept beside the shown value: for a dataIndex of Owner, it is
    // in Owner__key.
    const linked = textOf(this.record, `${dataIndex}__key`);
    const stored = textOf(this.record, dataIndex);
    const value = renderer ? renderer(stored, this.record, dataIndex, undefined, column) : stored;
    const isLink = columnObj?.fld.displayType === "REFERENCE";
    const link = () => html`<button
      type="button"
      class="dpxsearch-record-view-reference-field"
      @click=${() => this.#open(linked)}
    >${value}</button>`;
    return html`<div class="dpxsearch-field">
      <div class="x-field-label">${text}</div>
      <div class="dpxsearch-value">${value && linked && isLink ? link() : value}</div>
    </div>`;
  }

  #open(recordId: string): void {
    // The id was read before, so nothing from the sheet is needed once it is gone.
    this.destroy();
    void openRecord(recordId);
  }

  get #button(): Button {
    return this.down<Button>("#popoverRecordViewOpenLink")!;
  }

  /** Hides the button while there is no connection, unless the record is on the device. */
  #showState(): void {
    const { isOnline, status } = stateOf(this.record);
    // A record on the device can be opened without a connection, so isOnline is checked first.
    this.#button.setHidden(isOnline && (status === "offline" || !this.#isConnected));
    this.#button.setText(buttonText(this.record));
    this.#button.setDisabled(status === "error");
  }

  /**
   * A record on the device is opened, one on the server is downloaded, and a running download is
   * cancelled. After an error, or while offline, a tap does nothing.
   */
  #tap(event: Event): void {
    const { isOnline, status, recordId } = stateOf(this.record);
    // a key press hits the whole button, never the text for cancelling alone
    const isCancelled = event.type === "click" || (event.target as Element).closest(".cancel-download-text") !== null;
    if (!isOnline) this.#open(recordId);
    else if (status === "") void downloadRecord(this.record, this.currentSearchDetails);
    else if (status === "downloading" && isCancelled) cancelDownloadRecord(this.record);
  }

  override destroy(): void {
    this.#watch.stop();
    // The row outlives the sheet. If it kept the listener, its next change would make #showState
    // look for a button that no longer exists.
    this.record.un("change", this.#showState, this);
    super.destroy();
  }
}

/**
 * Returns markup, because #tap finds the cancelling part by the class cancel-download-text. While
 * a record is offline the text is Open too, but #showState hides the button then.
 */
function buttonText(row: RecordRow): string {
  const { isOnline, status } = stateOf(row);
  if (status === "error") return translateSearchWords("Error Downloading");
  if (status === "downloading") {
    const cancel = `<span class="cancel-download-text">${translateSearchWords("Cancel Download ")}</span>`;
    return `${translateSearchWords("Downloading...")} | ${cancel}`;
  }
  return isOnline && status === "" ? translateSearchWords("Download") : translateSearchWords("Open");
}

define(
  "com.tarvonel.client.dpxsearchdelivery.ui.largemodern.api.RecordViewPopOver",
  "dpxsearch.recordviewpopover",
  RecordViewPopOver,
);
