/*
 * Shows the lines of one page section in a grid and passes on what the technician does with them.
 * A `SectionLines` object holds the store, the fields and the title, and also opens, reads and
 * validates the lines; the section model says what is allowed, and the view carries out adding and
 * deleting. A tap runs from the grid through `doItemTap` and `onDetailRecordSelect` to
 * `SectionLines`, which opens the line. `initialize` has to create the grid before anything
 * listens to it or adds controls below it. The arrangement options decide which columns
 * `buildColumns` makes.
 */
import { escapeMarkup } from "#lib/utils";
import type {
  DeliveryEngineImpl,
  DPXPageDetail,
  DPXPageField,
  FlatLines,
  Validation,
} from "#modules/com.tarvonel.client.dpxdelivery/src/engine";
import type { WrongLine } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/edit";
import { SectionLines } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/edit/section-lines";
import type { LineEditingView, LineSection } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/hosts";
import type { TransactionView } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/transaction-view";
import type { LinkedProcess } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import type { PageDataSet } from "#modules/com.tarvonel.client.offline.sal.model/src/impl";
import { KLORGrid, KLORPanel } from "#modules/com.tarvonel.client.ui.components.modern/src/controls";
import type { KLORStore } from "#modules/com.tarvonel.client.ui.components.modern/src/data";
import { translatePage } from "#toolkit/core/texts";
import { type Accessors, type Column, type Defaults, define, type Model, type PanelOptions } from "#toolkit/toolkit";
import { ColumnDefFactory } from "../columndeffactory.ts";

declare module "#lib/utils" {
  interface Classes {
    "dpx.delivery.editlineitems": typeof DetailSection;
  }
}

interface Arrangement {
  readOnly?: boolean;
  /** True for laptops, which have room for all columns, but no swipes. */
  isDesktop?: boolean;
  /**
   * On laptops this includes the action column in front; elsewhere the action column comes on top
   * of it.
   */
  maxCols?: number;
  /** False leaves out the last of the `maxCols` columns. */
  showLastColumn?: boolean;
}

export interface DetailSectionOptions extends PanelOptions, Arrangement {
  sectionModel: DPXPageDetail;
  /** A view whose lines can be changed is a `LineEditingView`. */
  view: TransactionView;
}

/**
 * Merges with the class below, so that getters such as `getMaxCols` and `getIsDesktop` are typed
 * there without being written out.
 */
export interface DetailSection extends Accessors<Required<Arrangement>> {}

/** A line section of a page, such as its parts: the number of lines, a grid with them, and what can be done with each. */
export class DetailSection extends KLORPanel<DetailSectionOptions> implements LineSection {
  static override readonly options: Defaults<DetailSection> = {
    ...KLORPanel.options,
    cls: "dpx-lines",
    layout: { type: "vbox", align: "stretch" },
    readOnly: false,
    isDesktop: false,
    maxCols: 4,
    showLastColumn: true,
  };

  /** New lines open to be filled in, unless they were chosen in a lookup. */
  readonly #lines = new SectionLines(this, !this.getSectionModel().multiAddSearchField);
  /**
   * Undefined until `initialize` has run, which is why `updateMaxCols` asks before it sets
   * columns.
   */
  #grid!: KLORGrid;

  override initialize(): void {
    super.initialize();
    this.innerElement.tabIndex = -1; // the tab key skips the scrolling area, but reaches its headings and rows
    this.#grid = this.add<KLORGrid>(
      KLORGrid.create({
        ariaLabel: this.getSectionModel().title,
        emptyText: this.getSectionModel().__mistake ?? "",
        store: this.getStore(),
        columns: this.buildColumns(this.getMaxCols()),
        autoHeight: true,
        fitsTexts: true,
        disableSelection: true,
      }),
    );
    this.#grid.on("itemtap", this.doItemTap, this);
    // The title comes from the lines, so it is set again whenever the store is refreshed.
    this.getStore().on("refresh", () => this.updateUI(), this);
    // Needs the grid: `#offerChanges` listens to it, and the Add button goes below it in the
    // vertical layout.
    if (!this.getReadOnly()) this.#offerChanges();
    this.#lines.bind();
    this.updateUI(true);
  }

  getStore(): KLORStore {
    return this.#lines.store;
  }

  /**
   * Already needed while the fields of the class are initialized, since `#lines` asks the model
   * for its lookup field. It may therefore rely on the settings only, not on anything that
   * `initialize` makes.
   */
  getSectionModel(): DPXPageDetail {
    return this.__settings.sectionModel;
  }

  /** The section's description in the layout. */
  getData(): unknown {
    return this.getSectionModel().getData();
  }

  /** The section's id in the layout. */
  getDetailId(): string {
    return this.getSectionModel().layoutId;
  }

  getObjectName(): string {
    return this.getSectionModel().objectName;
  }

  getObjectLabel(): string {
    return this.getSectionModel().root.getObjectLabel(this.getObjectName());
  }

  getView(): TransactionView {
    return this.__settings.view;
  }

  getDeliveryEngine(): DeliveryEngineImpl {
    return this.getSectionModel().root.getDeliveryEngine();
  }

  /** The processes that can be opened for a line. */
  getLinkedProcesses(): LinkedProcess[] | undefined {
    return this.getSectionModel().linkedProcesses;
  }

  __openLine(line: WrongLine): void {
    this.#lines.openWrong(line);
  }

  /**
   * A tap that belongs to no column passes no field name, and the line is opened without one.
   */
  doItemTap(grid: KLORGrid, index: number, _row: HTMLElement, line: Model, { target }: Event): void {
    this.onDetailRecordSelect(line, index, grid.columnOf(target as Element)?.dataIndex);
  }

  onDetailRecordSelect(line: Model, _index?: number, fieldName?: string): void {
    this.#lines.open(line, this.getReadOnly() ? "linedetails" : "editdetails", fieldName);
  }

  protected updateMaxCols(): void {
    this.#grid?.setColumns(this.buildColumns(this.getMaxCols()));
  }

  /**
   * `buildColumns` reads this option itself, so building the columns anew is enough.
   */
  protected updateShowLastColumn(): void {
    this.updateMaxCols();
  }

  buildColumns(maxCols: number): Column[] {
    const factory = ColumnDefFactory.create(this.getView());
    const isDesktop = this.getIsDesktop();
    const { allowDeleteLines } = this.getSectionModel();
    // Without swipes, laptops need the action column for deleting too. Elsewhere only linked
    // processes call for it, as deleting goes through the `deleterow` event.
    const canAct = !this.getReadOnly() && (this.getLinkedProcesses()?.length || (isDesktop && allowDeleteLines));
    const actions = canAct
      ? factory.createActionColumnWithNavigationBtnDefinition({ isDesktop, allowDeleteLines }, this)
      : undefined;
    const inFront = actions && isDesktop ? [{ ...actions, heldAt: 0 }] : [];
    // With `maxCols` 4 and actions, a laptop shows 4 - 1 = 3 fields behind the action column, and
    // a phone 4 fields with the actions after them. Without the last column it is one field less
    // in both cases.
    const fields = this.#lines.fields.slice(0, maxCols - inFront.length - (this.getShowLastColumn() ? 0 : 1));
    // Held at the width of the action column, if there is one in front, so that the two stand side
    // by side instead of covering each other.
    const name = { heldAt: inFront[0]?.width ?? 0 }; // the first column identifies the lines, so it stays visible
    const columns = fields.map((field, index) => this.createColumnDefinition(field, index === 0 ? name : {}, factory));
    return [...inFront, ...columns, ...(actions && !isDesktop ? [actions] : [])];
  }

  /** Sections that show a field differently override this. */
  createColumnDefinition(field: DPXPageField, column: Column, factory: ColumnDefFactory): Column {
    return factory.createColumnDefinition(field, column);
  }

  /** `isNew` when the section has just been built. */
  updateUI(_isNew = false): void {
    this.setTitle(escapeMarkup(this.#lines.title));
  }

  // Changes

  #offerChanges(): void {
    const { allowNewLines, allowDeleteLines } = this.getSectionModel();
    if (allowDeleteLines && !this.getIsDesktop()) {
      this.#grid.on("deleterow", this.doDeleteRow, this);
    }
    if (!allowNewLines) return;
    this.add({
      xtype: "klor.horizontalpanel",
      cls: "dpx-add",
      items: [
        {
          xtype: "klor.button",
          text: translatePage("TAG0027", "Add"),
          iconCls: "icon-plus",
          handler: () => this.addNew(this, this.getSectionModel()),
        },
      ],
    });
  }

  /**
   * The cast holds as long as only sections that can be changed get here: the Add button is not
   * made for read-only ones.
   */
  addNew(section: LineSection, sectionModel: DPXPageDetail): void {
    (this.getView() as LineEditingView).addNew(section, sectionModel);
  }

  /** The view asks the technician first. */
  doDeleteRow(_grid: KLORGrid | null, rowIndex: number): void {
    const line = this.getStore().getAt(rowIndex);
    // The row in the grid need not be the line's place in the section, so the place is looked up.
    // No line at that row, or one without a place, gives -1 and nothing is deleted.
    const place = line ? this.#lines.placeOf(line) : -1;
    if (place >= 0) (this.getView() as LineEditingView).deleteRecord(this.getSectionModel().layoutId, place);
  }

  // The lines

  setValueHandler(...lines: Parameters<SectionLines["show"]>): void {
    this.#lines.show(...lines);
  }

  getValueHandler(): FlatLines {
    return this.#lines.read();
  }

  validationHandler(): Validation {
    return this.#lines.validate();
  }

  errorCorrectionhandler(params?: unknown): void {
    (this.getView() as LineEditingView).errorCorrectionhandler(this, params);
  }

  onAddRecordsComplete(_count: number, records: PageDataSet[]): void {
    // The section may be gone by the time the lines have been chosen; then there is nothing to
    // open them in.
    if (!this.isDestroyed) this.#lines.openAdded(records);
  }
}

// The short name must be the same as the key in `Classes` above, or the types no longer describe
// what is created by that name.
define("com.tarvonel.client.dpxdelivery.ui.largemodern.api.DetailSection", "dpx.delivery.editlineitems", DetailSection);
