import {
  elementScroll,
  observeElementOffset,
  observeElementRect,
  type VirtualItem,
  Virtualizer,
} from "@tanstack/virtual-core";

export interface RowWindowOptions {
  rowHeight: number;
  /** How many rows are drawn above and below those in view. */
  rowsAround: number;
  /** The height of what covers the first row. */
  headroom: number;
}

/** Decides which rows of a long list are drawn: those in view, and a few around them. */
export class RowWindow {
  readonly #virtualizer: Virtualizer<HTMLElement, HTMLElement>;
  readonly #unmount: () => void;
  #measure?: () => void;

  constructor(scroller: HTMLElement, onChange: () => void, { rowHeight, rowsAround, headroom }: RowWindowOptions) {
    this.#virtualizer = new Virtualizer<HTMLElement, HTMLElement>({
      count: 0,
      getScrollElement: () => scroller,
      estimateSize: () => rowHeight,
      overscan: rowsAround,
      scrollPaddingStart: headroom,
      scrollToFn: elementScroll,
      observeElementRect: (virtualizer, onMeasure) => {
        this.#measure = () => onMeasure({ width: scroller.offsetWidth, height: scroller.offsetHeight });
        return observeElementRect(virtualizer, onMeasure);
      },
      observeElementOffset,
      onChange: (_, isSync) => {
        // a scroll is drawn in its own frame; other changes can wait for the caller
        if (isSync !== undefined) onChange();
      },
    });
    this.#unmount = this.#virtualizer._didMount();
  }

  setCount(count: number): void {
    this.#virtualizer.setOptions({ ...this.#virtualizer.options, count });
    this.#virtualizer._willUpdate();
  }

  setHeights({ rowHeight, headroom }: Omit<RowWindowOptions, "rowsAround">): void {
    const { options } = this.#virtualizer;
    this.#virtualizer.setOptions({ ...options, estimateSize: () => rowHeight, scrollPaddingStart: headroom });
    this.#virtualizer.measure();
  }

  get rows(): VirtualItem[] {
    return this.#virtualizer.getVirtualItems();
  }

  get height(): number {
    return this.#virtualizer.getTotalSize();
  }

  /** Scrolls to a row. A view that has just appeared is measured first, so that it has its rows at once. */
  scrollToRow(index: number, align?: "start" | "center"): void {
    this.#measure?.();
    this.#virtualizer.scrollToIndex(index, { align });
  }

  /** Measures a row whose height depends on its content, after it was drawn. */
  measure(row: HTMLElement): void {
    this.#virtualizer.measureElement(row);
  }

  end(): void {
    this.#unmount();
  }
}
