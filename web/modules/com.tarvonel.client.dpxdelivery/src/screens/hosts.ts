/** The interfaces between pages, their editors, their lines and the views around them. */

import type { KLORStore } from "#toolkit/shared/data";
import type { Component, ItemSettings, Model, Store } from "#toolkit/toolkit";
import type {
  ChangedLine,
  DPXPageDetail,
  DPXPageHeader,
  DPXPageSection,
  FlatLines,
  LineGrid,
  Validation,
} from "../engine.ts";
import type { WrongLine } from "./edit/issue-indicator.ts";
import type { TransactionView } from "./transaction-view.ts";

/** A group of fields: a section of a page, a header without sections, or a line. */
export type FieldGroup = DPXPageSection | DPXPageHeader | DPXPageDetail;

/** Holds the editors of a page, of a line or of a checklist; the section builder fills it. */
export interface EditorHost extends Component {
  getView(): TransactionView;
  getReadOnly(): boolean;
  /** Gets the finished editors of a group, and may leave them out. */
  addSectionContent(fieldSet: ItemSettings, group: FieldGroup, index: number): void;
}

/** What the page shows in a line section: all lines, one that has changed, or the places of removed ones. */
export type ShownLines = FlatLines | ChangedLine | { rowIndex: number }[];

/** The grid of a line section. The page shows, reads and checks its lines through the three handlers. */
export interface LineSection extends Component, LineGrid {
  setValueHandler(lines: ShownLines, notice?: { type: string }): void;
  getValueHandler(): FlatLines;
  validationHandler(): Validation;
  /** Leads to what is wrong. */
  errorCorrectionhandler(params?: unknown): void;
  getStore(): KLORStore;
  getSectionModel(): DPXPageDetail;
  /** A view whose lines can be changed is a `LineEditingView`. */
  getView(): TransactionView;
  __openLine(line: WrongLine): void;
}

/** Options for a save, and for what happens after it. */
export interface SaveParameters {
  /** Whether the page then opens another process for one of its lines. */
  inPlaceNavigation?: boolean;
  recordId?: string;
  processId?: string;
  /** The rows of the line's section, and the line's position among them. */
  store?: Store;
  recordIndex?: number;
  /** Whether a checklist's answers are saved without being checked. */
  toModelOnly?: boolean;
}

/** A view on which lines can be changed. */
export interface LineEditingView extends TransactionView {
  addNew(section: LineSection, sectionModel: DPXPageDetail): void;
  /** Removes the line at this position in the page's own list, if the technician agrees. */
  deleteRecord(layoutId: string, rowIndex: number): void;
  /** Brings the section into view. */
  errorCorrectionhandler(section: LineSection, params?: unknown): void;
  save(parameters?: SaveParameters): void;
}

/** The options with which "editdetails" and "linedetails" are opened. */
export interface LineOptions {
  detailId: string;
  /** The line's id. */
  recordId?: string;
  rowIndex: number;
  /** The grid's own rows, in their order on screen. By default, they are those of the page below. */
  detailStore?: Model[] | KLORStore;
  /** The field that was tapped. */
  fieldName?: string;
}
