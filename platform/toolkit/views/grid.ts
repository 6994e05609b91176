import { html, nothing, type TemplateResult } from "lit-html";
import { type ChildPart, Directive, directive } from "lit-html/directive.js";
import { TitleBar } from "../controls/title-bar.ts";
import { captionMarkup } from "../core/captions.ts";
import type { Length } from "../core/component.ts";
import type { Accessors, Defaults } from "../core/configurable.ts";
import type { ItemSettings } from "../core/container.ts";
import { measureSoon } from "../core/measure-soon.ts";
import { joinTabStops, SIDEWAYS } from "../core/menu-keys.ts";
import type { Model } from "../data/model.ts";
import type { Sorter } from "../data/store.ts";
import { CellWidgets } from "./cell-widgets.ts";
import { fitColumns } from "./fitted-columns.ts";
import { lineHeight } from "./line-height.ts";
import { RecordView, type RecordViewOptions } from "./record-view.ts";

export interface Column {
  /** The heading. */
  text?: string;
  /** The field whose value a cell shows; any text, never a path. */
  dataIndex?: string;
  width?: Length;
  minWidth?: Length;
  maxWidth?: Length;
  flex?: number;
  hidden?: boolean;
  sortable?: boolean;
  align?: "left" | "center" | "right";
  /** Keeps the column in sight, at this distance from the edge, while the others scroll sideways. */
  heldAt?: Length;
  cls?: string;
  /** What a cell shows: a text, a template or an element. Texts never become markup. */
  renderer?(
    value: unknown,
    record: Model,
    dataIndex: string | undefined,
    cell: HTMLElement | undefined,
    column: Column,
  ): unknown;
  /** Shows a component in each cell, which gets the `record`. A field shows the record's value and writes it back. */
  widget?: ItemSettings;
  [member: string]: unknown;
}

export interface GridOptions extends RecordViewOptions {
  columns?: Column[];
  title?: string;
  hideHeaders?: boolean;
  /** Grows with its rows instead of scrolling. */
  autoHeight?: boolean;
  /** Makes columns without a width as wide as their texts. Only for grids that draw all rows. */
  fitsTexts?: boolean;
  /** Whether a tap on a heading sorts. */
  sortable?: boolean;
  /** The order of the records as they were loaded, if the store doesn't sort them itself. */
  order?: Sorter;
  /** Begins each row with a check mark that shows whether it is chosen. */
  checkColumn?: boolean;
  /** The name of the box above the check marks, which chooses all records or none. Without a name, there is no such box. */
  checkAllLabel?: string;
}

type Widths = Pick<Column, "width" | "minWidth" | "maxWidth" | "align" | "heldAt"> & { flex?: number | string };

/** Pixels. Nobody can read a narrower column, so the grid scrolls sideways instead. */
const LEAST_WIDTH = 80;

/** Records in columns. A tap on a heading sorts the store by it. */
export interface Grid<Options extends GridOptions = GridOptions>
  extends Accessors<Omit<GridOptions, keyof RecordViewOptions>> {
  readonly __settings: Options;
}
export class Grid<Options extends GridOptions = GridOptions> extends RecordView<Options> {
  static override readonly options: Defaults<Grid> = {
    ...RecordView.options,
    hideHeaders: false,
    autoHeight: false,
    fitsTexts: false,
    sortable: true,
    order: undefined,
    title: undefined,
    checkColumn: false,
    checkAllLabel: undefined,
    columns: [],
  };

  #titleBar?: TitleBar;
  readonly #widgets = new CellWidgets();
  #checkAll?: HTMLInputElement;
  /** The texts, and the height of their lines, to which the columns were last fitted. */
  #fitted?: string;

  protected updateTitle(title: string): void {
    this.#titleBar ??= this.__createTitleBar();
    this.#titleBar.setTitle(title);
    this.element.prepend(this.#titleBar.element);
    this.fire("titlechange", this, title);
  }

  protected __createTitleBar(): TitleBar {
    return TitleBar.create({ titleAlign: "left" });
  }

  getTitleBar(): TitleBar | undefined {
    return this.#titleBar;
  }

  override destroy(): void {
    this.#titleBar?.destroy();
    this.#widgets.keepWithin(undefined);
    super.destroy();
  }

  protected override __drawRows(): void {
    super.__drawRows();
    this.#widgets.keepWithin(this.__bodyElement);
    this.#showWhetherAll();
    // fitting adds texts to the page, so it waits until everybody else has measured; a grid that is out of sight waits for
    // "painted"
    if (this.getFitsTexts() && this.__isPainted) measureSoon(this, () => () => this.#fitColumns());
  }

  /** Does nothing while the grid is out of sight, where nothing can be measured. */
  #fitColumns(): void {
    if (!this.element.checkVisibility()) return;
    const rows = [...this.__bodyElement.querySelectorAll<HTMLElement>(":scope > [data-index]")];
    const first = this.getCheckColumn() ? 1 : 0;
    const columns = this.getVisibleColumns().map(({ text = "" }, index) => ({
      heading: text,
      values: rows.map((row) => row.children[index + first]!.textContent.trim()),
    }));
    const texts = JSON.stringify([lineHeight(), columns]);
    if (texts === this.#fitted) return;
    this.#fitted = texts;
    fitColumns(this.viewElement, columns);
  }

  protected override __holdsComponents(): boolean {
    return this.getVisibleColumns().some((column) => column.widget);
  }

  protected override __isForRow(touched: HTMLElement, _tap: MouseEvent): boolean {
    return !touched.closest(".x-cell-widget > :not(.klor-readonly-editor)");
  }

  override initialize(): void {
    this.element.classList.add("x-grid");
    this.viewElement.setAttribute("role", "grid");
    if (this.#titleBar) this.viewElement.setAttribute("aria-labelledby", this.#titleBar.getId()!);
    this.__bodyElement.setAttribute("role", "rowgroup");
    super.initialize();
    if (this.__isScrolling()) this.viewElement.dataset["scroll"] = "both";
    if (this.getFitsTexts()) this.on("painted", this.#fitColumns, this, { own: true });
    this.#drawHeader();
  }

  protected override get __namedElement(): HTMLElement {
    return this.viewElement;
  }

  protected override __drawEmptyText(markup: string): TemplateResult {
    return html`<div role="row"><p class="x-empty-text" role="gridcell" .innerHTML=${captionMarkup(markup)}></p></div>`;
  }

  protected override __isScrolling(): boolean {
    return !this.getAutoHeight();
  }

  protected override get __rowRole(): string {
    return "row";
  }

  protected updateColumns(): void {
    this.#drawHeader();
    this.__draw();
  }

  protected updateHideHeaders(): void {
    this.#drawHeader();
  }

  protected updateOrder(): void {
    this.#showOrder();
  }

  getVisibleColumns(): Column[] {
    return (this.getColumns() ?? []).filter((column) => !column.hidden);
  }

  /** The column of the cell that an element belongs to. */
  columnOf(element: Element): Column | undefined {
    const cells = [...(this.__rowOf(element)?.element.children ?? [])];
    const place = cells.findIndex((cell) => cell.contains(element));
    return this.getVisibleColumns()[this.getCheckColumn() ? place - 1 : place];
  }

  /** The width of a column. If it fits its texts, it follows them without being drawn again. */
  #widthsOf(column: Column, index: number): Widths {
    if (!this.getFitsTexts() || column.width !== undefined || column.widget) return column;
    const { align, heldAt } = column;
    return { align, heldAt, flex: `var(--column-${index}, 1)`, minWidth: `var(--least-${index}, ${LEAST_WIDTH}px)` };
  }

  /** Shows or hides a column, or changes its heading. */
  changeColumn(column: Column, changes: Partial<Column>): void {
    Object.assign(column, changes);
    this.updateColumns();
  }

  #drawHeader(): void {
    const columns = this.getVisibleColumns();
    const widths = columns.map((column, index) => this.#widthsOf(column, index));
    if (this.getCheckColumn()) widths.push({ width: CHECK_WIDTH });
    this.viewElement.style.setProperty("--columns", leastWidthOf(widths));
    this.viewElement.querySelector(":scope > .x-grid-header")?.remove();
    if (this.getHideHeaders() || !this.__bodyElement.parentElement) return;
    const header = Object.assign(document.createElement("div"), { className: "x-grid-header" });
    header.setAttribute("role", "row");
    if (this.getCheckColumn()) header.append(this.#checkHeading());
    header.append(...columns.map((column, index) => this.#heading(column, widths[index]!)));
    this.viewElement.prepend(header);
    joinTabStops(header, this.__lifetime, SIDEWAYS);
  }

  #checkHeading(): HTMLElement {
    const heading = Object.assign(document.createElement("div"), { className: "x-cell x-cell-sign x-cell-check" });
    heading.style.flex = `0 0 ${CHECK_WIDTH}px`;
    const ariaLabel = this.getCheckAllLabel();
    heading.role = ariaLabel ? "columnheader" : "presentation";
    if (!ariaLabel) return heading;
    const box = Object.assign(document.createElement("input"), { type: "checkbox", className: "x-check", ariaLabel });
    const choose = () => (box.checked ? this.select(this.getStore()?.getRange() ?? []) : this.deselectAll());
    box.addEventListener("change", choose, { signal: this.__lifetime });
    this.#checkAll = box;
    this.#showWhetherAll();
    heading.append(box);
    return heading;
  }

  #showWhetherAll(): void {
    if (!this.#checkAll) return;
    const [chosen, count] = [this.getSelectionCount(), this.getStore()?.getCount() ?? 0];
    this.#checkAll.checked = count > 0 && chosen === count;
    this.#checkAll.indeterminate = chosen > 0 && chosen < count;
    this.#checkAll.disabled = count === 0;
  }

  #heading(column: Column, widths: Widths): HTMLElement {
    const heading = document.createElement("div");
    heading.className = `x-cell ${heldClass(column)}`;
    heading.setAttribute("role", column.text ? "columnheader" : "gridcell"); // for a screen reader, an empty cell is no heading
    heading.style.cssText = styleOf(widths);
    const isSortable = this.getSortable() && column.sortable !== false && column.dataIndex !== undefined;
    const label = document.createElement(isSortable ? "button" : "span");
    label.textContent = column.text ?? "";
    heading.append(label);
    if (isSortable) {
      heading.ariaSort = this.#directionOf(column);
      label.addEventListener("click", () => this.#sortBy(column), { signal: this.__lifetime });
    }
    return heading;
  }

  #directionOf({ dataIndex }: Column): "ascending" | "descending" | "none" {
    const [first = this.getOrder()] = this.getStore()?.getSorters() ?? [];
    if (typeof first !== "object" || first.property !== dataIndex) return "none";
    return first.direction === "DESC" ? "descending" : "ascending";
  }

  /** Shows the order in the existing headings, since one of them may have the focus. */
  #showOrder(): void {
    const headings = this.viewElement.querySelectorAll(":scope > .x-grid-header > :not(.x-cell-check)");
    for (const [index, column] of this.getVisibleColumns().entries()) {
      const heading = headings[index];
      if (heading?.ariaSort) heading.ariaSort = this.#directionOf(column);
    }
  }

  #sortBy(column: Column): void {
    const direction = this.#directionOf(column) === "ascending" ? "DESC" : "ASC";
    this.getStore()?.sort(column.dataIndex!, direction);
    this.#showOrder();
    this.fire("sort", this, column, direction);
  }

  protected __drawRow(record: Model): TemplateResult {
    const check = this.getCheckColumn() ? drawCheck(this.isSelected(record)) : nothing;
    return html`${check}${this.getVisibleColumns().map((column, index) => {
      const kind = column.widget ? "x-cell-widget" : "";
      return html`<div
        class=${["x-cell", kind, heldClass(column), column.cls].filter(Boolean).join(" ")}
        role="gridcell"
        style=${styleOf(this.#widthsOf(column, index))}
      >${within((cell) => this.#drawCell(record, column, cell))}</div>`;
    })}`;
  }

  #drawCell(record: Model, column: Column, cell: HTMLElement): unknown {
    if (column.widget) return this.#widgets.of(record, column).element;
    const value = record.get(column.dataIndex ?? "");
    const content = column.renderer ? column.renderer(value, record, column.dataIndex, cell, column) : value;
    return content instanceof Element ? content : this.__withinLines(content);
  }
}

/** Draws the content of an element that is known only once its template stands. */
const within = directive(
  class extends Directive {
    render(_draw: (element: HTMLElement) => unknown): unknown {
      return nothing;
    }

    override update(place: ChildPart, [draw]: Parameters<this["render"]>): unknown {
      return draw(place.parentNode as HTMLElement);
    }
  },
);

const CHECK_WIDTH = 56;

/** Draws only the picture of a box: the row itself is tapped, and tells screen readers whether it is selected. */
function drawCheck(isSelected: boolean): TemplateResult {
  return html`<div class="x-cell x-cell-sign x-cell-check" role="presentation" style="flex: 0 0 ${CHECK_WIDTH}px">
    <input type="checkbox" class="x-check" tabindex="-1" aria-hidden="true" .checked=${isSelected} />
  </div>`;
}

function length(value: Length): string {
  return typeof value === "number" ? `${value}px` : value;
}

function heldClass({ heldAt }: Column): string {
  return heldAt === undefined ? "" : "x-cell-held";
}

function leastWidthOf(columns: Widths[]): string {
  const widths = columns.map(({ width, minWidth }) => length(width ?? minWidth ?? LEAST_WIDTH));
  return `calc(${["0px", ...widths].join(" + ")})`;
}

function styleOf({ width, minWidth = width ?? LEAST_WIDTH, maxWidth, flex, align, heldAt }: Widths): string {
  const share = width === undefined ? `flex: ${flex ?? 1}` : `flex: 0 0 ${length(width)}`;
  const limits = [
    `min-width: ${length(minWidth)}`,
    maxWidth === undefined ? "" : `max-width: ${length(maxWidth)}`,
    align ? `text-align: ${align}` : "",
    heldAt === undefined ? "" : `left: ${length(heldAt)}`,
  ];
  return [share, ...limits].filter(Boolean).join("; ");
}
