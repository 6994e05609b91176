import { BaseObject } from "#lib/api";
import { KLOR } from "#lib/utils";
import type { DPXPageField } from "#modules/com.tarvonel.client.dpxdelivery/src/engine";
import { isNumber } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/edit/section-lines";
import type { TransactionView } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/transaction-view";
import { cellTexts } from "#toolkit/fields/cell-texts";
import { KLORPicklistModel } from "#toolkit/shared/form";
import type { Column, Store } from "#toolkit/toolkit";
import { type ActingSection, type ActionColumn, createActionColumn } from "./action-column.ts";
import { recordLink, webLink } from "./links.ts";

/** What a column needs to know about its field. */
export interface ShownField extends Pick<DPXPageField, "fieldName" | "fieldLabel" | "datatype" | "scale"> {
  /** The label of a stored choice; empty if the choice is unknown. */
  getPicklistEntryLabelFor?(value: unknown): string;
  getPicklistValues?: DPXPageField["getPicklistValues"];
}

/** The average width of a letter in a heading. */
const CHARACTER = 7.5;
const PADDING = 16;
/** Has room for "12,345.67". */
const AMOUNT = 108;
/** Room for "12/31/2026". A time may follow on the next line. */
const DAY = 120;
/** Room for "Maintenance" and "Staircase", which would otherwise be broken in the middle if the heading is short. */
const WORD = 112;
/** Room for "FM-20 No.", with "1001" on the second line, which identifies the machine. */
const NAME = 98;
/** Room for "Usage/Consumption", the most common record type. */
const RECORD_TYPE = 168;

/** The minimum width for each type's values, even if the heading is shorter. */
const LEAST: Record<string, number | undefined> = {
  date: DAY,
  datetime: DAY,
  picklist: WORD,
  string: WORD,
  reference: NAME,
  recordtype: RECORD_TYPE,
};

/** The kind of editor for each type of value. All other types get a text field. */
const CELL_EDITORS: Record<string, string | undefined> = {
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

const CHOICES = ["picklist", "multipicklist", "recordtype"];

/** The method that creates the column for each type. Factories of other modules replace some. All other types get a text column. */
const CREATORS = {
  double: "createNumberColumnDefinition",
  int: "createIntegerColumnDefinition",
  reference: "createLookupColumnDefinition",
  string: "createTextColumnDefinition",
  datetime: "createDatetimeColumnDefinition",
  date: "createDateColumnDefinition",
  picklist: "createPicklistColumnDefinition",
  boolean: "createCheckboxColumnDefinition",
  textarea: "createTextAreaColumnDefinition",
  currency: "createCurrencyColumnDefinition",
  percent: "createPercentColumnDefinition",
  url: "createUrlColumnDefinition",
  recordtype: "createRecordTypeColumnDefinition",
  multipicklist: "createMultiPicklistColumnDefinition",
} as const;

type Type = keyof typeof CREATORS;
type Creators = Record<(typeof CREATORS)[Type], (field: ShownField, column?: Column) => Column>;

/** Creates the columns for the lines of a page. */
export interface ColumnDefFactory extends Creators {}
export class ColumnDefFactory extends BaseObject {
  static {
    for (const [type, creator] of Object.entries(CREATORS) as [Type, keyof Creators][]) {
      ColumnDefFactory.prototype[creator] = function (field, column) {
        return this.#show(field, type, column);
      };
    }
  }

  /** Whether record names and web addresses are links. In a grid whose rows can be tapped, they aren't. */
  isDisplayOnly = false;

  /** Factories of other modules may need the view. */
  constructor(readonly view?: TransactionView) {
    super();
  }

  getIsDisplayOnly(): boolean {
    return this.isDisplayOnly;
  }

  setIsDisplayOnly(isDisplayOnly: boolean): void {
    this.isDisplayOnly = isDisplayOnly;
  }

  createColumnDefinition(field: ShownField, column?: Column): Column {
    return this.createColumnDefinitionReadOnly(field, column);
  }

  /** A column that shows a field. The settings in `column` take precedence. */
  createColumnDefinitionReadOnly(field: ShownField, column?: Column): Column {
    return this[CREATORS[field.datatype as Type] ?? CREATORS.string](field, column);
  }

  #show(field: ShownField, type: Type, column?: Column): Column {
    const renderer = this.#rendererOf(field, type);
    return {
      ...headingOf(field),
      ...(isNumber({ datatype: type })
        ? { align: "right", flex: 1, minWidth: Math.max(AMOUNT, widthOf(field.fieldLabel)) }
        : { flex: type === "boolean" ? 1 : 2, minWidth: Math.max(LEAST[type] ?? 0, widthOf(field.fieldLabel)) }),
      ...(renderer && { renderer }),
      ...column,
    };
  }

  /** A column in which a field can also be edited. */
  createColumnDefinitionWidget(field: ShownField, column?: Column): Column {
    return this.createWidgetColumnDefinition(field, column, `dpx.field.${CELL_EDITORS[field.datatype] ?? "text"}`);
  }

  /** The same with an editor of this type. */
  createWidgetColumnDefinition(field: ShownField, column: Column | undefined, xtype: string): Column {
    return {
      ...headingOf(field),
      minWidth: 130,
      maxWidth: 300,
      align: "center",
      widget: {
        xtype: "dpx.editablewidgetcell",
        fieldName: field.fieldName,
        editor: { xtype, ...(CHOICES.includes(field.datatype) && { store: choicesOf(field) }) },
      },
      ...column,
    };
  }

  /** The column with what can be done with a line. */
  createActionColumnWithNavigationBtnDefinition(column: ActionColumn, section: ActingSection): Column {
    return createActionColumn(column, section);
  }

  #rendererOf(field: ShownField, type: Type): Column["renderer"] {
    const { fieldName, scale } = field;
    const textOf = cellTexts[type];
    if (textOf) return (value) => textOf(value, scale);
    // lines of pages already hold the label, with the stored value beside it; other records have only the stored value
    if (CHOICES.includes(type) && field.getPicklistEntryLabelFor) {
      return (value, line) => (line.get(`${fieldName}__key`) ? value : field.getPicklistEntryLabelFor!(value) || value);
    }
    if (!this.isDisplayOnly) return undefined;
    if (type === "url") return webLink;
    if (type === "reference") return (value, line) => recordLink(value, line, fieldName);
    return undefined;
  }
}

/** All that a field ever offers, since each line may have another record type. Several choices need no empty one. */
function choicesOf(field: ShownField): Store {
  const choices = field.getPicklistValues?.(null, true) ?? [];
  const data = field.datatype === "multipicklist" ? choices.slice(1) : choices;
  return KLOR.create("klor.store", { model: KLORPicklistModel, data });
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
