import { escapeMarkup } from "#lib/utils";
import type {
  DeliveryEngineImpl,
  DPXPageDetail,
  DPXPageField,
} from "#modules/com.tarvonel.client.dpxdelivery/src/engine";
import type { Issue } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/edit";
import { SectionLines } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/edit/section-lines";
import type { LineEditingView, LineSection } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/hosts";
import type { TransactionView } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/transaction-view";
import { translate } from "#modules/com.tarvonel.client.dpxdelivery/src/translate";
import type { LinkedProcess } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import type { PageDataSet } from "#modules/com.tarvonel.client.offline.sal.model/src/impl";
import { KLORGrid, KLORPanel } from "#modules/com.tarvonel.client.ui.components.modern/src/controls";
import type { KLORStore } from "#modules/com.tarvonel.client.ui.components.modern/src/data";
import { type Column, define, type Model, type PanelOptions } from "#toolkit/toolkit";
import { ColumnDefFactory } from "../columndeffactory.ts";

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
  /** False leaves out the last of so many. */
  showLastColumn?: boolean;
}

/** The first column says which line it is. */
const NAME_WIDTH = 150;

/** The lines of a page that belong together, such as its parts: how many, what they are, and what can be done with them. */
export class DetailSection extends KLORPanel<DetailSectionOptions> implements LineSection {
  static override readonly options: Partial<DetailSectionOptions> & Record<string, unknown> = {
    cls: "dpx-lines",
    layout: { type: "vbox", align: "stretch" },
  };

  /** Lines that were chosen in a lookup say enough already. */
  readonly #lines = new SectionLines(this, !this.getSectionModel().multiAddSearchField);
  readonly #grid = KLORGrid.create({
    store: this.getStore(),
    columns: this.#columns(),
    autoHeight: true,
    disableSelection: true,
  });

  protected override initialize(): void {
    super.initialize();
    this.add(this.#grid);
    const viewId = this.#isReadOnly ? "linedetails" : "editdetails";
    this.#grid.on("itemtap", (_grid, _index, _row, line: Model) => this.#lines.open(line, viewId));
    this.getStore().on("refresh", this.#showCount, this);
    if (!this.#isReadOnly) this.#offerChanges();
    this.#showCount();
  }

  getStore(): KLORStore {
    return this.#lines.store;
  }

  getSectionModel(): DPXPageDetail {
    return this.settings.sectionModel;
  }

  getView(): TransactionView {
    return this.settings.view;
  }

  getDeliveryEngine(): DeliveryEngineImpl {
    return this.getSectionModel().root.getDeliveryEngine();
  }

  /** The processes that can be opened for a line. */
  getLinkedProcesses(): LinkedProcess[] | undefined {
    return this.getSectionModel().linkedProcesses;
  }

  openLine({ id, place }: Pick<NonNullable<Issue["line"]>, "id" | "place">): void {
    const line = id ? this.#lines.find(id) : this.getStore().getAll()[place];
    if (line) this.#lines.open(line);
  }

  get #isReadOnly(): boolean {
    return this.settings.readOnly ?? false;
  }

  #columns(): Column[] {
    const factory = new ColumnDefFactory(this.getView());
    const { isDesktop = false, maxCols = isDesktop ? 200 : 4, showLastColumn = true } = this.settings;
    const actions = this.#isReadOnly
      ? undefined
      : factory.createActionColumnWithNavigationBtnDefinition({ isDesktop }, this);
    const inFront = actions && isDesktop ? [{ ...actions, heldAt: 0 }] : [];
    const fields = this.#lines.fields.slice(0, maxCols - inFront.length - (showLastColumn ? 0 : 1));
    const name = { minWidth: NAME_WIDTH, heldAt: inFront[0]?.width ?? 0 };
    const columns = fields.map((field, index) => this.createColumnDefinition(field, index === 0 ? name : {}, factory));
    return [...inFront, ...columns, ...(actions && !isDesktop ? [actions] : [])];
  }

  /** For sections that show a field in another way. */
  protected createColumnDefinition(field: DPXPageField, column: Column, factory: ColumnDefFactory): Column {
    return factory.createColumnDefinition(field, column);
  }

  #showCount(): void {
    this.setTitle(escapeMarkup(this.#lines.title));
  }

  // Changes

  #offerChanges(): void {
    const { allowNewLines, allowDeleteLines } = this.getSectionModel();
    const view = this.getView() as LineEditingView;
    if (allowDeleteLines && !this.settings.isDesktop) {
      this.#grid.on("deleterow", this.doDeleteRow, this);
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
  doDeleteRow(_grid: KLORGrid | null, rowIndex: number): void {
    const line = this.getStore().getAt(rowIndex);
    const place = line ? this.#lines.placeOf(line) : -1;
    if (place >= 0) (this.getView() as LineEditingView).deleteRecord(this.getSectionModel().layoutId, place);
  }

  onAddRecordsComplete(_count: number, records: PageDataSet[]): void {
    if (!this.isDestroyed) this.#lines.openAdded(records);
  }
}

define("com.tarvonel.client.dpxdelivery.ui.largemodern.api.DetailSection", "dpx.delivery.editlineitems", DetailSection);
