import { type Deferred, NUMBER_TYPES } from "#lib/utils";
import type { DPXSearchDetailMetaModel } from "#modules/com.tarvonel.client.dpxsearchdelivery/src/engine";
import { idOf } from "#modules/com.tarvonel.client.dpxsearchdelivery/src/screens";
import type { SearchResult } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxsearchdeliveryoperations";
import { KLORModel } from "#modules/com.tarvonel.client.ui.components.modern/src/data";
import { define, type Row } from "#toolkit/toolkit";
import { type RecordRow, stateOf } from "./row-state.ts";

/**
 * A found record. Its data are the shown fields, by their full names. For a reference, the name with "__key" added holds its
 * id; for a choice, the name with "__label" added holds the text that people read.
 */
export class ResultRow extends KLORModel implements RecordRow {
  dodDefer?: Deferred;

  override sortValueOf(field: string): unknown {
    return this.get(`${field}__label`) ?? this.get(field);
  }

  /**
   * Called when the connection is lost or restored. A running download reports its end by itself. Returns whether the row has
   * changed, so that the grid can draw all changed rows at once.
   */
  setConnected(isConnected: boolean): boolean {
    const { isOnline, status } = stateOf(this);
    if (!isOnline || isConnected === (status !== "offline")) return false;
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
