import { KLOR } from "#lib/utils";
import type { DPXPageField } from "#modules/com.tarvonel.client.dpxdelivery/src/engine";
import type { Column } from "#toolkit/toolkit";
import { cellTexts } from "./cell-texts.ts";

const NUMBERS = ["double", "currency", "int", "percent"];

/** Makes the columns in which the lines of a page stand. */
export class ColumnDefFactory {
  /** A column that shows a field. What `column` says comes first. */
  createColumnDefinition({ fieldName, fieldLabel, datatype, scale }: DPXPageField, column: Column = {}): Column {
    const textOf = cellTexts[datatype];
    return {
      text: fieldLabel,
      dataIndex: fieldName,
      ...(NUMBERS.includes(datatype) ? { align: "right", flex: 1 } : { flex: 2 }),
      ...(textOf && { renderer: (value) => textOf(value, scale) }),
      ...column,
    };
  }
}

KLOR.Package("com.tarvonel.client.dpxdelivery.ui.largemodern.columndeffactory").Class(
  "ColumnDefFactory",
  ColumnDefFactory,
);
