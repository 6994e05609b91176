import { html, nothing, render, type TemplateResult } from "lit-html";
import { repeat } from "lit-html/directives/repeat.js";
import { captionMarkup } from "../core/captions.ts";
import { Component, type ComponentOptions } from "../core/component.ts";
import type { Accessors, Defaults } from "../core/configurable.ts";
import { listenToGestures, swallowClick } from "../core/gestures.ts";
import { Scroller } from "../core/scroller.ts";
import type { Model, Row } from "../data/model.ts";
import { Store, type StoreSettings, storeOf } from "../data/store.ts";
import { letFingerScrollSideways } from "./finger-pan.ts";
import { followLineHeight, lineHeight } from "./line-height.ts";
import { RowWindow } from "./row-window.ts";

export interface RecordViewOptions extends ComponentOptions {
  store?: Store;
  /** Plain records, instead of a store. */
  data?: (Model | Row)[];
  /** In pixels. With null, the content decides. */
  itemHeight?: number | null;
  itemCls?: string;
  striped?: boolean;
  /** Markup shown when there are no rows. */
  emptyText?: string;
  /** Shows no `emptyText` before the first records are there. */
  deferEmptyText?: boolean;
  /** Markup shown below the last row. */
  endText?: string;
  disableSelection?: boolean;
  mode?: "SINGLE" | "SIMPLE" | "MULTI";
  scrollToTopOnRefresh?: boolean;
  /** How many rows are drawn above and below those in view. */
  bufferSize?: number;
  /** False makes headings scroll with their rows. */
  pinHeaders?: boolean;
}

export interface RecordView<Options extends RecordViewOptions = RecordViewOptions>
  extends Accessors<Omit<RecordViewOptions, keyof ComponentOptions>> {
  readonly __settings: Options;
}

/** What single rows show besides their records, such as a button after a swipe. */
export interface RowAddition {
  elementFor(record: Model): HTMLElement | undefined;
  rowClassOf(record: Model): string;
  /** Called before all rows are drawn again, since the store may have read its records anew. */
  follow(): void;
}

/**
 * How far the rows are drawn: "new" until the view is complete, since only then it knows how many are in view; "outdated" if they
 * have changed while they were being drawn.
 */
type Drawing = "new" | "running" | "outdated" | "drawn";

/** The designed height of a line, in pixels. It tells how many lines a row has room for. */
const LINE = 24;

interface DrawnRow {
  index: number;
  /** Pixels from the top of all rows, if only those in view are drawn. */
  start?: number;
}

/**
 * Shows the records of a store, one row each, and draws only those in view. A tap fires "itemtap" (view, index, row element,
 * record, event) before it selects the row; a listener that stops the event prevents the selection. Each change of the
 * selection fires "selectionchange" (view, records that were selected or deselected).
 */
export abstract class RecordView<Options extends RecordViewOptions = RecordViewOptions> extends Component<Options> {
  static override readonly options: Defaults<RecordView> = {
    ...Component.options,
    itemHeight: 50,
    itemCls: "",
    striped: false,
    emptyText: "",
    deferEmptyText: true,
    endText: "",
    disableSelection: false,
    mode: "SINGLE",
    scrollToTopOnRefresh: true,
    bufferSize: 12,
    pinHeaders: true,
    data: undefined,
    store: undefined,
  };

  /** The element that scrolls. It contains `__bodyElement`, which is as high as all rows together. */
  readonly viewElement = Object.assign(document.createElement("div"), { className: "x-rows-view" });
  protected readonly __bodyElement = Object.assign(document.createElement("div"), { className: "x-rows" });
  protected readonly __addition?: RowAddition;
  #end?: HTMLElement;
  #window?: RowWindow;
  #scroller?: Scroller;
  #selected: Model[] = [];
  #rowToFocus?: number;
  /** The record on which a finger was last put down. */
  #pressed?: Model;
  /** The row that had the focus last, and its record. */
  #focusedRow?: number;
  #focused?: Model;
  /** The height of a row that the screen has set, for letters of the usual size. */
  #designedHeight: number | null = null;
  /** How many lines of text a row of a given height has room for. */
  #lines = 1;
  #drawing: Drawing = "new";

  override initialize(): void {
    this.element.classList.add("x-record-view");
    this.viewElement.append(this.__bodyElement);
    this.element.append(this.viewElement);
    const { __lifetime: signal } = this;
    this.__bodyElement.addEventListener("pointerdown", (event) => this.#rememberPress(event), { signal });
    this.__bodyElement.addEventListener("click", (event) => this.#refuseOthers(event), { signal, capture: true });
    this.__initializeRows();
    this.__bodyElement.addEventListener("click", (event) => this.#tap(event), { signal });
    this.__bodyElement.addEventListener("keydown", (event) => this.#moveByKey(event), { signal });
    this.__bodyElement.addEventListener("focusin", (event) => this.#rememberFocus(event), { signal });
    letFingerScrollSideways(this.__bodyElement, this.element, signal);
    followLineHeight(() => this.setItemHeight(this.#designedHeight), signal);
    listenToGestures(this.__bodyElement, { swipe: (direction, event) => this.#swipe(direction, event) }, signal);
    if (this.__isScrolling()) {
      this.viewElement.dataset["scroll"] = "vertical";
      this.#scroller = new Scroller(this.viewElement);
      if (!this.__drawsAllRows()) {
        this.#window = new RowWindow(this.viewElement, () => this.__draw(), {
          rowHeight: this.getItemHeight() ?? 50,
          rowsAround: Math.ceil(this.getBufferSize()! / 2),
          headroom: this.__headroom,
        });
      }
    }
    super.initialize();
    this.#drawing = "drawn";
    this.refresh();
  }

  protected override get __namedElement(): HTMLElement {
    return this.__bodyElement;
  }

  /** Makes rows grow with the size of letters that people set on their device. Otherwise their texts would overlap. */
  protected applyItemHeight(height: number | null): number | null {
    this.#designedHeight = height;
    if (!height) return height;
    this.#lines = Math.max(Math.floor(height / LINE), 1);
    return Math.round(height * Math.max(lineHeight() / LINE, 1));
  }

  protected updateItemHeight(height: number | null): void {
    if (this.#drawing === "new") return;
    if (height) this.#window?.setHeights({ rowHeight: height, headroom: this.__headroom });
    this.__draw();
  }

  protected updateEndText(markup: string): void {
    this.#end?.remove();
    if (!markup) return;
    this.#end = Object.assign(document.createElement("p"), {
      className: "x-empty-text",
      innerHTML: captionMarkup(markup),
    });
    this.viewElement.append(this.#end);
  }

  protected updatePinHeaders(arePinned: boolean): void {
    this.element.classList.toggle("x-free-headings", !arePinned);
  }

  /** Called before the view adds its own listeners to the rows. */
  protected __initializeRows(): void {}

  /** A view that doesn't scroll is as high as its rows and draws them all. */
  protected __isScrolling(): boolean {
    return true;
  }

  /** Whether rows out of sight are drawn too. */
  protected __drawsAllRows(): boolean {
    return false;
  }

  /** Whether rows hold components. If so, each record keeps the elements of its row when the row moves. */
  protected __holdsComponents(): boolean {
    return false;
  }

  /** The height of what covers the first row. Rows that are scrolled into sight stay clear of it. */
  protected get __headroom(): number {
    return 0;
  }

  protected abstract __drawRow(record: Model, index: number): TemplateResult;

  /** Draws the heading above a row. */
  protected __drawHeading(_record: Model, _index: number): TemplateResult | undefined {
    return undefined;
  }

  getScrollable(): Scroller | undefined {
    return this.#scroller;
  }

  protected updateData(data: (Model | Row)[]): void {
    this.setStore(Store.create({ data }));
  }

  protected applyStore(store?: Store | StoreSettings): Store | undefined {
    return storeOf(store);
  }

  protected updateStore(store: Store, old?: Store): void {
    old?.un("refresh", this.refresh, this);
    old?.un("update", this.__draw, this);
    store?.on("refresh", this.refresh, this);
    store?.on("update", this.__draw, this);
    this.refresh();
  }

  /** Draws all rows again, and scrolls to the top unless `scrollToTopOnRefresh` is off. */
  refresh(): void {
    if (this.isDestroyed || this.#drawing === "new") return;
    this.__addition?.follow();
    const count = this.getStore()?.getCount() ?? 0;
    const gone = this.#selected.filter((record) => !this.__isPresent(record));
    this.#selected = this.#selected.filter((record) => !gone.includes(record));
    this.#window?.setCount(count);
    if (this.getScrollToTopOnRefresh()) this.#scroller?.scrollTo(null, 0);
    this.#drawAroundFocus();
    if (gone.length > 0) this.fire("selectionchange", this, gone);
    this.fire("refresh", this);
  }

  /** Draws the rows and keeps the focus on its record, even if others have come above it. */
  #drawAroundFocus(): void {
    const row = this.#focused ? this.#placeOf(this.#focused) : -1;
    const hasMoved = row >= 0 && row !== this.#focusedRow;
    const isInUse = hasMoved && this.#isRowFocused;
    if (hasMoved) this.#focusedRow = row;
    if (isInUse) this.focusRow(row);
    else this.__draw();
  }

  /** The position of a record, even if it has been read again meanwhile. */
  #placeOf(record: Model): number {
    const store = this.getStore();
    const place = store?.indexOf(record) ?? -1;
    const id = record.__identity;
    if (!store || place >= 0 || id === undefined || !this.#isRowFocused) return place;
    return store.findBy((each) => each.__identity === id);
  }

  get #isRowFocused(): boolean {
    const row = this.#rowAt(this.#focusedRow);
    return row !== null && row === document.activeElement;
  }

  /** Whether the focus is in the list: on a row, or on a control within one. */
  get #isFocusWithin(): boolean {
    return this.__bodyElement.contains(document.activeElement);
  }

  #rowAt(index: number | undefined): HTMLElement | null {
    return this.__bodyElement.querySelector(`[data-index="${index}"]`);
  }

  /** Whether a selected record is still there, and can stay selected. */
  protected __isPresent(record: Model): boolean {
    return (this.getStore()?.indexOf(record) ?? -1) >= 0;
  }

  /**
   * Draws the rows. A field that leaves the screen with its row may change its record during this; then the rows are drawn once
   * more.
   */
  __draw(): void {
    if (this.#drawing === "new") return;
    const isRunning = this.#drawing !== "drawn";
    this.#drawing = "outdated";
    if (isRunning) return;
    try {
      while (this.#drawing === "outdated") {
        this.#drawing = "running";
        this.__drawRows();
      }
    } finally {
      this.#drawing = "drawn";
    }
  }

  protected __drawRows(): void {
    const store = this.getStore();
    if (this.isDestroyed || !store) return;
    const count = store.getCount();
    const rows: DrawnRow[] = this.#window
      ? this.#window.rows.map(({ index, start }) => ({ index, start }))
      : Array.from({ length: count }, (_, index) => ({ index }));
    const height = this.getItemHeight();
    this.__bodyElement.style.setProperty("--lines", String(this.#lines));
    // without rows, the height is that of `emptyText`
    this.__bodyElement.style.height = this.#window && count > 0 ? `${this.#window.height}px` : "";
    this.__bodyElement.dataset["drawn"] = this.#window ? "window" : "all";
    const emptyText = count === 0 && (store.isLoaded || !this.getDeferEmptyText()) ? this.getEmptyText() : "";
    const tabStop = this.#tabStopIn(rows);
    const wasRowFocused = this.#isRowFocused;
    const wasFocusWithin = this.#isFocusWithin;
    const keyOf = ({ index }: DrawnRow, position: number) =>
      this.__holdsComponents() ? store.getAt(index)!.internalId : position;
    render(
      emptyText
        ? this.__drawEmptyText(emptyText)
        : repeat(rows, keyOf, (row) => this.#row(store.getAt(row.index), row, row.index === tabStop)),
      this.__bodyElement,
    );
    if (this.#window && height === null && count > 0) {
      for (const row of this.__bodyElement.children) this.#window.measure(row as HTMLElement);
    }
    this.#keepTabStops();
    // elements of rows that are out of sight are reused for other rows, and the last row may have been removed by a control
    // within it
    if ((wasRowFocused && !this.#isRowFocused) || (wasFocusWithin && !this.#isFocusWithin)) {
      this.#rowAt(Math.min(this.#focusedRow ?? 0, count - 1))?.focus({ preventScroll: true });
    }
    if (this.#rowToFocus !== undefined) this.#focusDrawnRow();
  }

  /**
   * Makes the tab key stop only at one row and the controls in it, and then leave the list. The arrow keys lead to the other
   * rows.
   */
  #keepTabStops(): void {
    for (const sign of this.__bodyElement.querySelectorAll<HTMLElement>("button.x-tap-sign")) {
      sign.tabIndex = sign.closest<HTMLElement>(".x-row")!.tabIndex;
    }
  }

  protected __drawEmptyText(markup: string): TemplateResult {
    return html`<p class="x-empty-text" role=${this.__rowRole} .innerHTML=${captionMarkup(markup)}></p>`;
  }

  /** Keeps a text within its row if all rows have the same height. */
  protected __withinLines(text: unknown): unknown {
    return this.getItemHeight() ? html`<div class="x-lines">${text}</div>` : text;
  }

  /** The row at which the tab key stops: the one that had the focus last, or the selected one, or the first in view. */
  #tabStopIn(rows: DrawnRow[]): number | undefined {
    const isLast = ({ index }: DrawnRow) => index === this.#focusedRow;
    const last = rows.find(isLast) ?? rows.find(({ index }) => this.#isSelectedAt(index));
    if (last || rows[0]?.start === undefined) return (last ?? rows[0])?.index;
    const top = this.viewElement.scrollTop; // reading this makes the browser lay out the page
    return (rows.find(({ start }) => start! >= top) ?? rows[0]).index;
  }

  #isSelectedAt(index: number): boolean {
    const record = this.getStore()?.getAt(index);
    return record !== undefined && this.isSelected(record);
  }

  #rememberFocus(event: FocusEvent): void {
    const row = this.__rowOf(event.target);
    this.#focused = row?.record;
    if (row?.index === this.#focusedRow) return;
    this.#focusedRow = row?.index;
    this.__draw();
  }

  /** Style classes that a row has for its record. */
  protected __rowClassesOf(record: Model): string[] {
    return [this.getItemCls() ?? "", this.isSelected(record) ? "x-selected" : ""];
  }

  #row(record: Model | undefined, { index, start }: DrawnRow, isTabStop: boolean): TemplateResult | undefined {
    if (!record) return undefined;
    const height = this.getItemHeight();
    const parity = this.getStriped() && index % 2 ? "x-row-odd" : "";
    const classes = ["x-row", parity, ...this.__rowClassesOf(record), this.__addition?.rowClassOf(record)];
    const isSelected = this.isSelected(record);
    const style = `${start === undefined ? "" : `transform: translateY(${start}px);`}${height ? `height: ${height}px` : ""}`;
    return html`${this.__drawHeading(record, index)}<div
      class=${classes.filter(Boolean).join(" ")}
      role=${this.__rowRole}
      aria-selected=${this.getDisableSelection() ? nothing : String(isSelected)}
      aria-rowindex=${this.__rowRole === "row" ? index + 2 : nothing}
      data-index=${index}
      tabindex=${isTabStop ? "0" : "-1"}
      style=${style}
    >${this.__drawRow(record, index)}${this.__addition?.elementFor(record)}</div>`;
  }

  protected get __rowRole(): string {
    return "option";
  }

  /** The row on screen that an element belongs to. */
  protected __rowOf(target: EventTarget | null): { element: HTMLElement; index: number; record: Model } | undefined {
    const element = (target as HTMLElement | null)?.closest<HTMLElement>(".x-row");
    const index = Number(element?.dataset["index"]);
    const record = element ? this.getStore()?.getAt(index) : undefined;
    return element && record ? { element, index, record } : undefined;
  }

  #rememberPress({ target }: PointerEvent): void {
    this.#pressed = this.__rowOf(target)?.record;
  }

  #refuseOthers(event: MouseEvent): void {
    if (event.detail === 0 || this.#isMeant(this.__rowOf(event.target)?.record)) return; // a click by key has no touch before it
    event.stopImmediatePropagation();
    event.preventDefault();
  }

  /**
   * Whether a touch ends on the record on which it began. If new records arrive meanwhile, another one may be under the finger,
   * which nobody has chosen.
   */
  #isMeant(touched?: Model): boolean {
    const [pressed, other] = [this.#pressed?.__identity, touched?.__identity];
    return !pressed || !other || pressed === other;
  }

  #tap(event: MouseEvent): void {
    const row = this.__rowOf(event.target);
    if (!row || event.cancelBubble || !this.__isForRow(event.target as HTMLElement, event)) return;
    const isGoingOn = this.fire("itemtap", this, row.index, row.element, row.record, event);
    if (!isGoingOn || event.cancelBubble || this.getDisableSelection()) return;
    this.doItemSelect(row.record);
  }

  /** Whether a tap on this element is meant for the row, and not for something in it. */
  protected __isForRow(_touched: HTMLElement, _tap: MouseEvent): boolean {
    return true;
  }

  #swipe(direction: string, event: PointerEvent): void {
    const row = this.__rowOf(event.target);
    if (!row || !this.#isMeant(row.record)) return;
    swallowClick(); // a mouse also sends a click after a swipe
    this.fire("itemswipe", this, row.index, row.element, row.record, Object.assign(event, { direction }));
  }

  #moveByKey(event: KeyboardEvent): void {
    const row = this.__rowOf(event.target);
    if (!row || row.element !== event.target) return;
    const step = event.key === "ArrowDown" ? 1 : event.key === "ArrowUp" ? -1 : 0;
    if (event.key === "Enter" || event.key === " ") row.element.click();
    else if (step === 0) return;
    else this.focusRow(row.index + step);
    event.preventDefault();
  }

  focusRow(index: number): void {
    if (index < 0 || index >= (this.getStore()?.getCount() ?? 0)) return;
    this.#rowToFocus = index;
    this.__showRow(index);
  }

  /** Scrolls a row into sight, and leaves the focus where it is. */
  protected __showRow(index: number, align?: "start" | "center"): void {
    this.#window?.scrollToRow(index, align);
    this.__draw();
    if (!this.#window && align) this.#rowAt(index)?.scrollIntoView({ block: align });
  }

  /** Gives a row the focus once it is drawn. A view that has just appeared draws its rows a moment later. */
  #focusDrawnRow(): void {
    const row = this.#rowAt(this.#rowToFocus);
    if (!row) return;
    this.#rowToFocus = undefined;
    row.focus({ preventScroll: true });
    row.scrollIntoView({ block: "nearest" }); // the page around the view may have to scroll, too
  }

  /** Selects the record of a tapped row, or deselects it if several can be selected. */
  doItemSelect(record: Model): void {
    if (this.getMode() !== "SINGLE" && this.isSelected(record)) this.deselect(record);
    else this.select(record, this.getMode() !== "SINGLE");
  }

  select(records: Model | Model[], keepExisting = false, suppressEvent = false): void {
    const wanted = [records].flat();
    const old = this.#selected;
    const kept = keepExisting ? old.filter((record) => !wanted.includes(record)) : [];
    this.#selected = [...kept, ...wanted];
    this.__draw();
    if (suppressEvent) return;
    for (const record of wanted) this.fire("select", this, record);
    const left = old.filter((record) => !this.isSelected(record));
    const chosen = wanted.filter((record) => !old.includes(record));
    if (left.length + chosen.length > 0) this.fire("selectionchange", this, [...left, ...chosen]);
  }

  deselect(records: Model | Model[], suppressEvent = false): void {
    const removed = [records].flat().filter((record) => this.isSelected(record));
    if (removed.length === 0) return;
    this.#selected = this.#selected.filter((record) => !removed.includes(record));
    this.__draw();
    if (suppressEvent) return;
    for (const record of removed) this.fire("deselect", this, record);
    this.fire("selectionchange", this, removed);
  }

  deselectAll(suppressEvent = false): void {
    this.deselect([...this.#selected], suppressEvent);
  }

  isSelected(record: Model): boolean {
    return this.#selected.includes(record);
  }

  /** In the order of selection. */
  getSelections(): Model[] {
    return [...this.#selected];
  }

  getSelectionCount(): number {
    return this.#selected.length;
  }

  override destroy(): void {
    if (this.isDestroyed) return;
    this.#window?.end();
    const store = this.getStore();
    store?.un("refresh", this.refresh, this);
    store?.un("update", this.__draw, this);
    super.destroy();
  }
}
