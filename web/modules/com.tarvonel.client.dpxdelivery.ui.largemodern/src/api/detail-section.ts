import { escapeMarkup, KLOR } from "#lib/utils";
import type {
  DPXPageDetail,
  DPXPageField,
  FlatLine,
  FlatLines,
  Validation,
} from "#modules/com.tarvonel.client.dpxdelivery/src/engine";
import type {
  LineEditingView,
  LineOptions,
  LineSection,
} from "#modules/com.tarvonel.client.dpxdelivery/src/screens/hosts";
import type { TransactionView } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/transaction-view";
import { translate } from "#modules/com.tarvonel.client.dpxdelivery/src/translate";
import type { PageDataSet } from "#modules/com.tarvonel.client.offline.sal.model/src/impl";
import { KLORGrid, KLORPanel } from "#modules/com.tarvonel.client.ui.components.modern/src/controls";
import { KLORStore } from "#modules/com.tarvonel.client.ui.components.modern/src/data";
import { type Column, define, type Model, type ModelField, type PanelOptions } from "#toolkit/toolkit";
import { ColumnDefFactory, createActionColumn, isNumber } from "../columndeffactory.ts";
import { changedLine } from "./changed-line.ts";

declare module "#lib/utils" {
  interface Classes {
    "dpx.delivery.editlineitems": typeof DetailSection;
  }
}

export interface DetailSectionOptions extends PanelOptions {
  sectionModel: DPXPageDetail;
  /** A view whose lines can be changed is a `LineEditingView`. */
  view: TransactionView;
  readOnly?: boolean;
  /** Laptops have room for all columns, and no finger that swipes. */
  isDesktop?: boolean;
  maxCols?: number;
}

/** The first column says which line it is. */
const NAME_WIDTH = 150;

/** The lines of a page that belong together, such as its parts: how many, what they are, and what can be done with them. */
export class DetailSection extends KLORPanel<DetailSectionOptions> implements LineSection {
  static override readonly options: Partial<DetailSectionOptions> & Record<string, unknown> = {
    cls: "dpx-lines",
    layout: { type: "vbox", align: "stretch" },
  };

  readonly #store = KLORStore.create({ fields: this.#numbers() });
  readonly #grid = KLORGrid.create({
    store: this.#store,
    columns: this.#columns(),
    autoHeight: true,
    disableSelection: true,
  });

  protected override initialize(): void {
    super.initialize();
    this.add(this.#grid);
    this.#grid.on("itemtap", (_grid, index: number, _row, record: Model) => this.#open(record, index));
    this.#store.on("refresh", this.#showCount, this);
    if (!this.#isReadOnly) this.#offerChanges();
    this.#showCount();
    const binding = this.getSectionModel().createBinding(this.#show as never, this.#read as never, this);
    binding.setValidator({ handler: this.#validate as never, context: this });
  }

  getStore(): KLORStore {
    return this.#store;
  }

  getSectionModel(): DPXPageDetail {
    return this.settings.sectionModel;
  }

  getView(): TransactionView {
    return this.settings.view;
  }

  get #isReadOnly(): boolean {
    return this.settings.readOnly ?? false;
  }

  get #fields(): DPXPageField[] {
    return this.getSectionModel().getChildNode("fields") as DPXPageField[];
  }

  /** Prices may come as texts, and would be sorted so. */
  #numbers(): ModelField[] {
    return this.#fields.filter(isNumber).map(({ fieldName }) => ({ name: fieldName, type: "number" }));
  }

  #columns(): Column[] {
    const factory = new ColumnDefFactory(this.getView());
    const { isDesktop = false, maxCols = isDesktop ? 200 : 4 } = this.settings;
    const actions = this.#isReadOnly ? undefined : createActionColumn(this, isDesktop);
    const inFront = actions && isDesktop ? [actions] : [];
    const fields = this.#fields.slice(0, maxCols - inFront.length);
    const columns = fields.map((field, index) =>
      factory.createColumnDefinition(field, index === 0 ? { minWidth: NAME_WIDTH } : {}),
    );
    return [...inFront, ...columns, ...(actions && !isDesktop ? [actions] : [])];
  }

  #showCount(): void {
    this.setTitle(`${escapeMarkup(this.getSectionModel().title)} (${this.#store.getCount()})`);
  }

  // Changes

  #offerChanges(): void {
    const { allowNewLines, allowDeleteLines } = this.getSectionModel();
    const view = this.getView() as LineEditingView;
    if (allowDeleteLines && !this.settings.isDesktop) {
      this.#grid.on("deleterow", (_grid, _index, _row, record: Model) => this.deleteLine(record));
    }
    if (!allowNewLines) return;
    this.add({
      xtype: "klor.horizontalpanel",
      cls: "dpx-add",
      items: [
        {
          xtype: "klor.button",
          text: translate("TAG0027", "Add"),
          iconCls: "icon-plus",
          handler: () => view.addNew(this, this.getSectionModel()),
        },
      ],
    });
  }

  /** The view asks first. */
  deleteLine(record: Model): void {
    const place = this.#placeOf(record);
    if (place >= 0) (this.getView() as LineEditingView).deleteRecord(this.getSectionModel().layoutId, place);
  }

  /** Where the page has the line, however the grid is sorted. */
  #placeOf(record: Model): number {
    const id = record.get("Id");
    return id ? this.#pageLines().findIndex((line) => line.Id === id) : this.#store.getAll().indexOf(record);
  }

  #pageLines(): FlatLine[] {
    const { root, layoutId } = this.getSectionModel();
    return root.getDataModel().getDetailValueFromPath(`details.${layoutId}`).lines;
  }

  /** A line that was added alone is filled in at once. */
  onAddRecordsComplete(count: number, records: PageDataSet[]): void {
    if (this.isDestroyed) return;
    this.getView().__selected = false;
    if (count === 0) KLOR.Msg.toast({ text: translate("TODO", "The line could not be added. Please try again.") });
    if (count !== 1 || this.getSectionModel().multiAddSearchField) return;
    const { Id } = records[0]!.sobjectinfo as { Id?: string };
    const index = this.#store.findBy((record) => record.get("Id") === Id);
    if (index >= 0) this.#open(this.#store.getAt(index)!, index);
  }

  #open(record: Model, rowIndex: number): void {
    const view = this.getView();
    if (view.__selected) return;
    view.__selected = true;
    const options: LineOptions = {
      detailId: this.getSectionModel().layoutId,
      recordId: record.get("Id") as string,
      rowIndex,
      detailStore: this.#store,
    };
    try {
      view.showViewInDialog({ view: this.#isReadOnly ? "linedetails" : "editdetails", options: { ...options } });
    } catch (reason) {
      view.__selected = false;
      throw reason;
    }
  }

  // What the page asks

  #show(this: DetailSection, lines: FlatLines | { rowIndex: number }[], notice?: { type: string }): void {
    if (Array.isArray(lines)) this.#remove(lines);
    else if (notice?.type === "ADDED") this.#store.add(lines.lines);
    else this.#store.setData(lines.lines);
  }

  #remove(deleted: { rowIndex: number }[]): void {
    const ids = new Set<unknown>(this.#pageLines().map(({ Id }) => Id));
    const isGone = (record: Model, place: number) => {
      const id = record.get("Id");
      return id ? !ids.has(id) : deleted.some(({ rowIndex }) => rowIndex === place);
    };
    this.#store.remove(this.#store.getAll().filter(isGone));
  }

  /** In the page's own order: to sort a grid changes nothing. */
  #read(this: DetailSection): FlatLines {
    const typeOf = (fieldName: string) => this.getSectionModel().getFieldInfo(fieldName)?.datatype;
    return { lines: this.#store.getAll().map((record) => changedLine(record, typeOf)) };
  }

  #validate(this: DetailSection): Validation {
    const { actionOnZeroLines, objectName, root } = this.getSectionModel();
    const isWarning = actionOnZeroLines === "Warn";
    if (this.#store.getCount() > 0 || !(isWarning || actionOnZeroLines === "Disallow")) return { isValid: true };
    const view = this.getView() as LineEditingView;
    return {
      isValid: isWarning,
      ...(isWarning && { additionalInfo: { isWarning } }),
      message: `${root.getObjectLabel(objectName)}${translate(isWarning ? "TAG053" : "TAG052")}`,
      errorCorrectionhandler: (params?: unknown) => view.errorCorrectionhandler(this, params),
    };
  }
}

define("com.tarvonel.client.dpxdelivery.ui.largemodern.api.DetailSection", "dpx.delivery.editlineitems", DetailSection);
