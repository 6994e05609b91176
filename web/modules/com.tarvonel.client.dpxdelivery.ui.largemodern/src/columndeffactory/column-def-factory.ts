import { KLOR } from "#lib/utils";
import type { DPXPageField } from "#modules/com.tarvonel.client.dpxdelivery/src/engine";
import { cellTexts } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/cell-texts";
import { isNumber } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/edit/section-lines";
import type { TransactionView } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/transaction-view";
import type { Column } from "#toolkit/toolkit";
import { recordLink, webLink } from "./links.ts";

/** What a column has to know of its field. */
export type ShownField = Pick<DPXPageField, "fieldName" | "fieldLabel" | "datatype" | "scale">;

/** Of a heading, on average. */
const CHARACTER = 7.5;
const PADDING = 16;
/** Has room for "12,345.67". */
const AMOUNT = 108;
/** Has room for "12/31/2026". A time may stand below it. */
const DAY = 120;
/** Has room for "Maintenance" and "Staircase", which would break in the middle below a short heading. */
const WORD = 112;
/** Has room for "FM-20 No.", and the second line for "1001", which tells machines apart. */
const NAME = 98;
/** Has room for "Usage/Consumption", as most lines are. */
const RECORD_TYPE = 168;

/** What the values of a type need, however short their heading is. */
const LEAST: Record<string, number | undefined> = {
  date: DAY,
  datetime: DAY,
  picklist: WORD,
  string: WORD,
  reference: NAME,
  recordtype: RECORD_TYPE,
};

/** With which field a type is edited; all others are texts. */
const EDITORS: Record<string, string | undefined> = {
  double: "double",
  int: "number",
  currency: "currency",
  percent: "number",
  date: "date",
  datetime: "datetime",
  boolean: "checkbox",
  picklist: "picklist",
  multipicklist: "multipicklist",
  recordtype: "recordtype",
  reference: "lookup",
  textarea: "textarea",
  url: "url",
};

/** Makes the columns in which the lines of a page stand. */
export class ColumnDefFactory {
  /** Whether names of records and addresses lead there. In a grid whose rows open something they don't. */
  isDisplayOnly = false;

  constructor(private readonly view?: TransactionView) {}

  /** A column that shows a field. What `column` says comes first. */
  createColumnDefinition(field: ShownField, column: Column = {}): Column {
    const renderer = this.#rendererOf(field);
    return {
      ...headingOf(field),
      ...(isNumber(field)
        ? { align: "right", flex: 1, minWidth: Math.max(AMOUNT, widthOf(field.fieldLabel)) }
        : { flex: 2, minWidth: Math.max(LEAST[field.datatype] ?? 0, widthOf(field.fieldLabel)) }),
      ...(renderer && { renderer }),
      ...column,
    };
  }

  /** A column in which a field is also edited. */
  createColumnDefinitionWidget(field: ShownField, column: Column = {}): Column {
    const { fieldName, datatype } = field;
    return {
      ...headingOf(field),
      minWidth: 130,
      maxWidth: 300,
      align: "center",
      widget: {
        xtype: "dpx.editablewidgetcell",
        fieldName,
        editor: { xtype: `dpx.field.${EDITORS[datatype] ?? "text"}`, compositionMetamodel: field },
      },
      ...column,
    };
  }

  #rendererOf({ fieldName, datatype, scale }: ShownField): Column["renderer"] {
    const { view } = this;
    const textOf = cellTexts[datatype];
    if (textOf) return (value) => textOf(value, scale);
    if (!this.isDisplayOnly) return undefined;
    if (datatype === "url") return webLink;
    if (datatype === "reference" && view) return (value, line) => recordLink(value, line, fieldName, view);
    return undefined;
  }
}

function headingOf({ fieldLabel, fieldName }: ShownField): Column {
  return { text: fieldLabel, dataIndex: fieldName };
}

/** Long headings take two lines. */
function widthOf(heading: string): number {
  return Math.max(Math.min(heading.length, 14), 9) * CHARACTER + PADDING;
}

KLOR.Package("com.tarvonel.client.dpxdelivery.ui.largemodern.columndeffactory").Class(
  "ColumnDefFactory",
  ColumnDefFactory,
);
