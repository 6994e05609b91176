/*
 * Keeps the ways of matching a keyword in one table and derives two things from it: a store with
 * translated labels to choose from, and the operator that belongs to a name in the settings.
 */
import { KLOR } from "#lib/utils";
import type { SearchOperator } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import { KLORModel, type KLORStore } from "#modules/com.tarvonel.client.ui.components.modern/src/data";
import { translatePage, WITHOUT_TAG } from "#toolkit/core/texts";
import { define } from "#toolkit/toolkit";

/** A way to compare a keyword with a record. */
export class OperatorModel extends KLORModel {
  static override readonly fields = [
    { name: "opLabel", type: "string" },
    { name: "opValue", type: "string" },
  ];
}

interface Operator {
  opValue: SearchOperator;
  tag: string;
  text: string;
  /** The operator's name in the office's settings. */
  setting: string;
}

/**
 * The store lists the operators in this order.
 */
const OPERATORS: Operator[] = [
  { opValue: "contains", tag: "COMM001_TAG013", text: "Contains", setting: "Contains" },
  { opValue: "sw", tag: "COMM001_TAG015", text: "Starts With", setting: "Starts With" },
  { opValue: "ew", tag: "COMM001_TAG014", text: "Ends With", setting: "Ends With" },
  { opValue: "eq", tag: WITHOUT_TAG, text: "Exactly", setting: "Exact Match" },
];

/**
 * Translates the labels on each call, not when the module loads, and returns a new store each
 * time.
 */
export function operatorStore(): KLORStore {
  const data = OPERATORS.map(({ opValue, tag, text }) => ({ opValue, opLabel: translatePage(tag, text) }));
  return KLOR.create("klor.store", { model: OperatorModel, data });
}

/** The default operator that the office has set. */
export function operatorFor(setting: string | undefined): SearchOperator {
  // Compares the name exactly: "Exact Match" gives "eq", while "exact match", an unknown name or
  // undefined falls back to "contains".
  return OPERATORS.find((operator) => operator.setting === setting)?.opValue ?? "contains";
}

define("com.tarvonel.client.dpxdelivery.ui.largemodern.lookupview.OperatorModel", undefined, OperatorModel);
