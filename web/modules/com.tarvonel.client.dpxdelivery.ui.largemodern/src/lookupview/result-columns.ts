/*
 * Picks the fields that a lookup's result rows show and turns them into grid columns, with one
 * more column for an info button.
 */
import type { DPXPageLookupModel } from "#modules/com.tarvonel.client.dpxdelivery/src/engine";
import { resultFieldsOf } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/lookup";
import { translatePageWords } from "#toolkit/core/texts";
import type { Column, Component, Model } from "#toolkit/toolkit";
import { ColumnDefFactory, type ShownField } from "../columndeffactory.ts";

/** More don't fit on a tablet. */
const MOST = 4;

export function shownFieldsOf(lookup: DPXPageLookupModel): ShownField[] {
  return resultFieldsOf(lookup, MOST);
}

export function columnsOf(fields: ShownField[]): Column[] {
  // One factory serves all columns of a call, and they keep the order of the fields.
  const factory = ColumnDefFactory.create();
  return fields.map((field) => factory.createColumnDefinition(field));
}

/** The icon at the end of a row that shows more of the record. */
export function infoColumn(show: (record: Model, icon: Component) => void): Column {
  return {
    cls: "x-cell-sign",
    width: 56,
    sortable: false,
    widget: {
      xtype: "klor.iconbutton",
      iconName: "fa-info",
      transparent: true,
      ariaLabel: translatePageWords("Info"),
      // Reads the record from the icon at the tap, not when the column is built, because one
      // definition serves all rows.
      handler: (icon: Component & { record: Model }) => show(icon.record, icon),
    },
  };
}
