import { type Deferred, NUMBER_TYPES } from "#lib/utils";
import type { DPXSearchDetailMetaModel } from "#modules/com.tarvonel.client.dpxsearchdelivery/src/engine";
import { idOf } from "#modules/com.tarvonel.client.dpxsearchdelivery/src/screens";
import type { SearchResult } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxsearchdeliveryoperations";
import { KLORModel } from "#modules/com.tarvonel.client.ui.components.modern/src/data";
import { define, type Row } from "#toolkit/toolkit";

/** The state of the download of a record that only the server has. */
export type DownloadStatus = "" | "downloading" | "downloaded" | "error" | "offline";

/**
 * A found record. Its data are the shown fields, by their full names. For a reference, the name with "__key" added holds its
 * id; for a choice, the name with "__label" added holds the text that people read.
 */
export class ResultRow extends KLORModel {
  /** If this is rejected, the running download is cancelled. */
  dodDefer?: Deferred;

  get recordId(): string {
    return this.textOf("Id");
  }

  /** Whether only the server has the record. */
  get isOnline(): boolean {
    return this.textOf("online") === "true";
  }

  get status(): DownloadStatus {
    return this.textOf("dodstatus") as DownloadStatus;
  }

  override sortValueOf(field: string): unknown {
    return this.get(`${field}__label`) ?? this.get(field);
  }

  textOf(field: string): string {
    return String(this.get(field) ?? "");
  }

  /**
   * Called when the connection is lost or restored. A running download reports its end by itself. Returns whether the row has
   * changed, so that the grid can draw all changed rows at once.
   */
  setConnected(isConnected: boolean): boolean {
    if (!this.isOnline || isConnected === (this.status !== "offline")) return false;
    this.data["dodstatus"] = isConnected ? (this.dodDefer ? "downloading" : "") : "offline";
    return true;
  }
}

export function rowOf(record: SearchResult, { fields }: Pick<DPXSearchDetailMetaModel, "fields">): Row {
  const row: Row = {};
  for (const { key, value, value1, type } of record.valueMap) {
    const text = String(value ?? "");
    const label = fields.find((field) => field.getFullFieldName() === key)?.labelOf(text);
    row[key] = inOrder(text, type ?? "");
    row[`${key}__key`] = value1;
    row[`${key}__label`] = label === text ? undefined : label;
  }
  return { ...row, Id: idOf(record) };
}

/** Turns texts into numbers for number fields: sorted as texts, 10 would come before 9. */
function inOrder(text: string, type: string): string | number {
  const isNumber = text !== "" && NUMBER_TYPES.includes(type.toLowerCase()) && Number.isFinite(Number(text));
  return isNumber ? Number(text) : text;
}

define("com.tarvonel.client.dpxsearchdelivery.ui.largemodern.api.ResultRow", undefined, ResultRow);
