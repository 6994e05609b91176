/** What pages, their editors, their lines and the views around them expect of each other. */

import type { Component, ItemSettings } from "#toolkit/toolkit";
import type { KLORStore } from "#toolkit/touch/data";
import type { DPXPageDetail, DPXPageHeader, DPXPageSection, LineGrid } from "../engine.ts";
import type { WrongLine } from "./edit/issue-indicator.ts";
import type { TransactionView } from "./transaction-view.ts";

/** Fields that stand together: a section of a page, a header without sections, or a line. */
export type FieldGroup = DPXPageSection | DPXPageHeader | DPXPageDetail;

/** Holds the editors of a page, of a line or of a checklist; the section builder fills it. */
export interface EditorHost extends Component {
  getView(): TransactionView;
  getReadOnly(): boolean;
  /** Takes the finished editors of a group, or leaves them out. */
  addSectionContent(fieldSet: ItemSettings, group: FieldGroup, index: number): void;
}

/** The grid of a line section. */
export interface LineSection extends Component, LineGrid {
  getStore(): KLORStore;
  getSectionModel(): DPXPageDetail;
  /** A view whose lines can be changed is a `LineEditingView`. */
  getView(): TransactionView;
  openLine(line: WrongLine): void;
}

/** What happens after a save. */
export interface SaveParameters {
  /** The page opens another process for one of its lines. */
  inPlaceNavigation?: boolean;
  recordId?: string;
  processId?: string;
  /** The section of the line, its rows, and where it stands among them. */
  layoutId?: string;
  store?: KLORStore;
  recordIndex?: number;
  /** The answers of a checklist are saved without being checked. */
  toModelOnly?: boolean;
}

/** A view on which lines can be changed. */
export interface LineEditingView extends TransactionView {
  addNew(section: LineSection, sectionModel: DPXPageDetail): void;
  /** Removes the line at this place of the page's own list, once the technician has agreed. */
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
  /** The grid's own rows, in their order on screen. */
  detailStore: KLORStore;
}
