/*
 * Provides the choices for match operators and record limits. Both functions turn their input into
 * records with a label to show and a value to work with, and create a store under a fixed id.
 */
import type { MatchOperator } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxsearchdeliveryoperations";
import { KLORStore } from "#modules/com.tarvonel.client.ui.components.modern/src/data";
import { translateSearch, WITHOUT_TAG } from "#toolkit/core/texts";
import { define, type StoreOptions } from "#toolkit/toolkit";

/** The choices in a field of the search bar, each with its text and its value. */
export class KeyValueStore extends KLORStore {
  protected override __prepare(settings: StoreOptions): StoreOptions {
    // The settings come last, so a caller can replace the two fields.
    return { fields: ["opLabel", "opValue"], ...settings };
  }
}

/**
 * The value stays the same in every language, and only the text is translated: "Exact Match" is
 * shown as "Exactly".
 */
const OPERATORS: [opValue: MatchOperator, tag: string, text: string][] = [
  ["Contains", "COMM001_TAG013", "Contains"],
  ["Starts With", "COMM001_TAG015", "Starts With"],
  ["Ends With", "COMM001_TAG014", "Ends With"],
  ["Exact Match", WITHOUT_TAG, "Exactly"],
];

export function operatorStore(): KeyValueStore {
  const data = OPERATORS.map(([opValue, tag, text]) => ({ opValue, opLabel: translateSearch(tag, text) }));
  return KeyValueStore.create({ storeId: "operatorStore", data });
}

export function recordLimitStore(limits: number[]): KeyValueStore {
  // The value stays a number and only the label becomes text: 25 gives { opValue: 25, opLabel:
  // "25" }.
  const data = limits.map((limit) => ({ opValue: limit, opLabel: String(limit) }));
  return KeyValueStore.create({ storeId: "recordLimitStore", data });
}

define(
  "com.tarvonel.client.dpxsearchdelivery.ui.largemodern.api.KeyValueStore",
  "dpxsearch.keyvaluestore",
  KeyValueStore,
);
