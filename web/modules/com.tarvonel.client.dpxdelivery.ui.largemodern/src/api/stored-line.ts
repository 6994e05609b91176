/*
 * Turns a grid row back into a record line. It starts from a copy of the raw line, lays the grid's
 * values over it, and then sets or removes the "__key" pair beside each field according to its
 * datatype.
 */
import { isEmpty } from "#lib/utils";
import { Constants } from "#modules/com.tarvonel.client.dpxdelivery/src/constants";
import type { DPXPageField, FlatLine, Pair } from "#modules/com.tarvonel.client.dpxdelivery/src/engine";
import type { Model } from "#toolkit/toolkit";

const PLAIN = ["currency", "percent", "double", "int", "id"];

/** A line as the page takes it back from its grid: what the grid doesn't show stays as it came. */
export function storedLine({ data, raw }: Model, fields: DPXPageField[]): FlatLine {
  const line: FlatLine = { ...raw };
  for (const { fieldName, datatype } of fields) {
    const key = `${fieldName}__key`;
    // Only null and undefined fall back to the raw value; an empty string, 0 or false from the
    // grid is kept.
    line[fieldName] = data[fieldName] ?? line[fieldName];
    const pair = storedPair(datatype, (data[key] ?? line[key]) as Pair | undefined, line[fieldName]);
    if (pair) line[key] = pair;
    else delete line[key];
  }
  return line;
}

function storedPair(datatype: string, pair: Pair | undefined, value: unknown): Pair | undefined {
  // Without a pair the caller deletes the "__key" entry, even one that came with the raw line.
  if (PLAIN.includes(datatype)) return undefined;
  // A missing pair counts as "false", and the result holds text, not a boolean.
  if (datatype === "boolean") return same(String(pair?.value === true || pair?.value === "true"));
  if (datatype === "date" || datatype === "datetime") return same(isEmpty(pair?.value) ? value : pair?.value);
  if (datatype !== "picklist" && datatype !== "multipicklist") return pair;
  return !pair || pair.value === Constants.NO_VALUE ? same(null) : pair;
}

function same(value: unknown): Pair {
  return { key: value, value } as Pair;
}
