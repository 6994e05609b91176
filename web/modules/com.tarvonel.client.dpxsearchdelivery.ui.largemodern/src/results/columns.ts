/*
 * Builds the columns of the result grids: one for each field, one for the state of online records
 * and one with an info button. The renderers read the row's state through stateOf at each drawing,
 * so a row must be redrawn when its state changes. The info button handles its own click, whereas
 * taps on the download signs are left to the grid, which knows them by their CSS classes.
 */
import { html, type TemplateResult } from "lit-html";
import type { DPXSearchDetailFieldMetaModel } from "#modules/com.tarvonel.client.dpxsearchdelivery/src/engine";
import { readable } from "#modules/com.tarvonel.client.dpxsearchdelivery/src/screens";
import { translateSearchWords } from "#toolkit/core/texts";
import type { Column, Model } from "#toolkit/toolkit";
import { stateOf } from "./row-state.ts";

/** The columns that say something about the record, but show none of its fields. */
const SIGN: Column = { width: 56, sortable: false, cls: "x-cell-sign", skipInViewRecord: true };

/**
 * Keeps the field with its column, since the popover must know the displayType to draw references
 * as links.
 */
export interface FieldColumn extends Column {
  columnObj: { fld: DPXSearchDetailFieldMetaModel };
}

export function fieldColumn(field: DPXSearchDetailFieldMetaModel): FieldColumn {
  return {
    text: field.fieldLabel ?? "",
    dataIndex: field.getFullFieldName(),
    // A missing value becomes an empty text, while 0 and false stay "0" and "false".
    renderer: (value) => readable(field, String(value ?? "")),
    columnObj: { fld: field },
  };
}

/** Marks the records that are only on the server, and downloads them. */
export function onlineColumn(): Column {
  return { ...SIGN, renderer: (_value, row) => drawOnline(row) };
}

/** The button that shows all fields of a record. */
export function infoColumn(show: (row: Model) => void): Column {
  const renderer: Column["renderer"] = (_value, row) => {
    const onClick = (event: Event) => {
      // Without this, the tap would also reach the grid, which opens the record if it is on the
      // device.
      event.stopPropagation();
      show(row);
    };
    return drawButton("", "fa-info", translateSearchWords("Info"), onClick);
  };
  return { ...SIGN, renderer };
}

function drawOnline(row: Model): TemplateResult | string {
  const { isOnline, status } = stateOf(row);
  // Checked first, so a record on the device shows no sign, whatever its status.
  if (!isOnline) return "";
  if (status === "downloading") {
    // These buttons get no handler. SearchResultGrid.onItemTap looks for this class and for
    // dpxsearch-download-icon, so the names must change together.
    return drawButton("dpxsearch-dod-cancel-link", "dpxsearch-spinner", translateSearchWords("Cancel Download"));
  }
  if (status === "error") return drawState("dpxsearch-dod-error", "icon-cloud-error", "Error Downloading");
  if (status === "offline") return drawState("dpxsearch-dod-offline", "icon-cloud-download", "No Connectivity");
  return drawButton("dpxsearch-download-icon", "icon-cloud-download", translateSearchWords("Download"));
}

function drawState(state: string, sign: string, text: string): TemplateResult {
  const label = translateSearchWords(text);
  return html`<span class="x-tap-sign ${state}" role="img" aria-label=${label} title=${label}>
    <span class="x-sign ${sign}"></span>
  </span>`;
}

function drawButton(cls: string, sign: string, label: string, onClick?: (event: Event) => void): TemplateResult {
  // lit-html adds no listener when onClick is undefined.
  return html`<button type="button" class="x-tap-sign ${cls}" aria-label=${label} @click=${onClick}>
    <span class=${sign.endsWith("spinner") ? `x-spinner ${sign}` : `x-sign ${sign}`} aria-hidden="true"></span>
  </button>`;
}
