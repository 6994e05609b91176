import { KLOR } from "#lib/utils";
import type { DPXPageField } from "#modules/com.tarvonel.client.dpxdelivery/src/engine";
import type { Column } from "#toolkit/toolkit";
import { cellTexts } from "./cell-texts.ts";

/** What a column has to know of its field. */
export type ShownField = Pick<DPXPageField, "fieldName" | "fieldLabel" | "datatype" | "scale">;

const NUMBERS = ["double", "currency", "int", "percent"];
/** Of a heading, on average. */
const CHARACTER = 7.5;
const PADDING = 16;

/** Makes the columns in which the lines of a page stand. */
export class ColumnDefFactory {
  /** A column that shows a field. What `column` says comes first. */
  createColumnDefinition(field: ShownField, column: Column = {}): Column {
    const { fieldName, fieldLabel, datatype, scale } = field;
    const textOf = cellTexts[datatype];
    return {
      text: fieldLabel,
      dataIndex: fieldName,
      minWidth: widthOf(fieldLabel),
      ...(isNumber(field) ? { align: "right", flex: 1 } : { flex: 2 }),
      ...(textOf && { renderer: (value) => textOf(value, scale) }),
      ...column,
    };
  }
}

export function isNumber({ datatype }: ShownField): boolean {
  return NUMBERS.includes(datatype);
}

/** Long headings take two lines. */
function widthOf(heading: string): number {
  return Math.max(Math.min(heading.length, 15), 9) * CHARACTER + PADDING;
}

KLOR.Package("com.tarvonel.client.dpxdelivery.ui.largemodern.columndeffactory").Class(
  "ColumnDefFactory",
  ColumnDefFactory,
);
