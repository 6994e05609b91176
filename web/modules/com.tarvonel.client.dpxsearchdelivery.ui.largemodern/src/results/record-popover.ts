import { html, render, type TemplateResult } from "lit-html";
import { KLOR } from "#lib/utils";
import type { View } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import { ConnectionWatch } from "#modules/com.tarvonel.client.dpxconsole/src/utils";
import type {
  DPXSearchDetailFieldMetaModel,
  DPXSearchDetailMetaModel,
} from "#modules/com.tarvonel.client.dpxsearchdelivery/src/engine";
import { openRecord, readable } from "#modules/com.tarvonel.client.dpxsearchdelivery/src/screens";
import { KLORPanel } from "#modules/com.tarvonel.client.ui.components.modern/src/controls";
import { translateSearchWords } from "#toolkit/core/texts";
import { type Button, type Component, define, type PanelOptions } from "#toolkit/toolkit";
import { cancelDownloadRecord, downloadRecord } from "./download-record.ts";
import { type RecordRow, stateOf, textOf } from "./row-state.ts";

export interface RecordPopoverOptions extends PanelOptions {
  record: RecordRow;
  currentSearchDetails: DPXSearchDetailMetaModel;
  /** Closes the popover and opens a record in its place. Without this function, the popover stays open. */
  open?(recordId: string): void;
}

/** Shows all fields that a search has returned for a record. */
export function showRecordPopover(record: RecordRow, currentSearchDetails: DPXSearchDetailMetaModel, view: View): void {
  const open = (recordId: string) => {
    dialog.destroy();
    void openRecord(recordId, view);
  };
  const popover = RecordViewPopOver.create({ record, currentSearchDetails, open });
  const dialog = KLOR.showDialog(popover as unknown as Component, {
    width: undefined,
    height: undefined,
    hideOnMaskTap: true,
    ariaLabel: translateSearchWords("Info"),
  });
}

/** All fields of a record, and a button that opens the record, or downloads it first. */
export class RecordViewPopOver extends KLORPanel<RecordPopoverOptions> {
  readonly record!: RecordRow;
  readonly currentSearchDetails!: DPXSearchDetailMetaModel;
  readonly open: (recordId: string) => void = (key) => {
    KLOR.getClient().getServiceInstance("com.tarvonel.client.dpxsearch.platformspecifics")!.showRecord({ key });
  };
  #isConnected = true;
  readonly #watch = new ConnectionWatch((isConnected) => {
    this.#isConnected = isConnected;
    this.#showState();
  });

  protected override initialize(): void {
    super.initialize();
    this.addCls("dpxsearch-popover");
    const { fields } = this.currentSearchDetails;
    render(
      fields.map((field) => this.#drawField(field)),
      this.innerElement,
    );
    this.add({
      xtype: "klor.button",
      itemId: "popoverRecordViewOpenLink",
      docked: "bottom",
      cls: "x-main-button",
      handler: (_button: Button, event: Event) => this.#tap(event),
    });
    this.#showState();
    this.record.on("change", this.#showState, this);
    this.#watch.start();
  }

  #drawField(field: DPXSearchDetailFieldMetaModel): TemplateResult {
    const name = field.getFullFieldName();
    const linked = textOf(this.record, `${name}__key`);
    const value = readable(field, textOf(this.record, name));
    const link = () => html`<button
      type="button"
      class="dpxsearch-record-view-reference-field"
      @click=${() => this.open(linked)}
    >${value}</button>`;
    return html`<div class="dpxsearch-field">
      <div class="x-field-label">${field.fieldLabel}</div>
      <div class="dpxsearch-value">${value && linked && field.displayType === "REFERENCE" ? link() : value}</div>
    </div>`;
  }

  get #button(): Button {
    return this.down<Button>("#popoverRecordViewOpenLink")!;
  }

  /** Hides the button while there is no connection, unless the record is on the device. */
  #showState(): void {
    const { isOnline, status } = stateOf(this.record);
    this.#button.setHidden(isOnline && (status === "offline" || !this.#isConnected));
    this.#button.setText(buttonText(this.record));
    this.#button.setDisabled(status === "error");
  }

  #tap(event: Event): void {
    const { isOnline, status, recordId } = stateOf(this.record);
    // a key press hits the whole button, never the text for cancelling alone
    const isCancelled = event.type === "click" || (event.target as Element).closest(".cancel-download-text") !== null;
    if (!isOnline) this.open(recordId);
    else if (status === "") void downloadRecord(this.record, this.currentSearchDetails);
    else if (status === "downloading" && isCancelled) cancelDownloadRecord(this.record);
  }

  override destroy(): void {
    this.#watch.stop();
    this.record.un("change", this.#showState, this);
    super.destroy();
  }
}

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
