/** Runs in the browser: the same rows in our grid and in the bare virtualiser that the grid is built on. */
import { elementScroll, observeElementOffset, observeElementRect, Virtualizer } from "@tanstack/virtual-core";
import { html, render, type TemplateResult } from "lit-html";
import { clearScreen, prepareWidgets, show } from "#modules/com.tarvonel.client.ui.components.modern/src/testing/page";

export const ROWS = 50_000;
const HEIGHT = 50;
const STEPS = 120;
const FIELDS = ["name", "customer", "city", "status", "technician", "hours"] as const;

type Order = Record<(typeof FIELDS)[number], string>;

const orders: Order[] = Array.from({ length: ROWS }, (_, index) => {
  const values = FIELDS.map((field) => [field, `${field} ${index}`]);
  return Object.fromEntries(values) as Order;
});

export interface Times {
  /** Milliseconds from the first line of code to the rows on the screen. */
  paint: number;
  /** Milliseconds for a fixed number of steps down the list. */
  scroll: number;
}

export async function inOurGrid(): Promise<Times> {
  prepareWidgets();
  await nextFrame(); // otherwise the wait for the next frame would be measured, too
  const start = performance.now();
  const columns = FIELDS.map((field) => ({ text: field, dataIndex: field, sortable: false }));
  const grid = show("klor.grid", { data: orders, columns, width: "100%", height: "100%" });
  await painted(grid.element);
  const paint = performance.now() - start;
  const scroll = await scrolled(grid.element.querySelector(".x-rows-view")!);
  clearScreen();
  return { paint, scroll };
}

export function inBareRows(): Promise<Times> {
  return drawBare(HEIGHT, (index, place) => {
    const cells = FIELDS.map((field) => html`<div class="x-cell" style="flex: 1 1 0">${orders[index]![field]}</div>`);
    return html`<div class="x-row" style=${place}>${cells}</div>`;
  });
}

/** Draws all rows in the bare virtualiser. `row` gets the index of a row and the style that puts it in its place. */
export async function drawBare(height: number, row: (index: number, place: string) => TemplateResult): Promise<Times> {
  prepareWidgets();
  await nextFrame();
  const start = performance.now();
  const frame = Object.assign(document.createElement("div"), { className: "x-grid" });
  frame.style.cssText = "position: fixed; inset: 0; overflow: auto";
  const body = frame.appendChild(document.createElement("div"));
  body.style.position = "relative";
  document.body.append(frame);
  const rows = new Virtualizer<HTMLElement, HTMLElement>({
    count: ROWS,
    getScrollElement: () => frame,
    estimateSize: () => height,
    overscan: 6,
    scrollToFn: elementScroll,
    observeElementRect,
    observeElementOffset,
    onChange: () => draw(),
  });
  const draw = () => {
    body.style.height = `${rows.getTotalSize()}px`;
    const place = `position: absolute; inset: 0 0 auto; height: ${height}px;`;
    render(
      rows.getVirtualItems().map(({ index, start }) => row(index, `${place} transform: translateY(${start}px)`)),
      body,
    );
  };
  const end = rows._didMount();
  rows._willUpdate();
  draw();
  await painted(frame);
  const paint = performance.now() - start;
  const scroll = await scrolled(frame);
  end();
  frame.remove();
  return { paint, scroll };
}

/** Waits for the first frame that shows rows. */
export async function painted(element: HTMLElement): Promise<void> {
  do {
    await nextFrame();
    await new Promise((done) => setTimeout(done));
  } while (!element.textContent?.includes("customer 1"));
}

export async function scrolled(element: Element): Promise<number> {
  const start = performance.now();
  for (let step = 1; step <= STEPS; step++) {
    element.scrollTop = step * HEIGHT * 7;
    await nextFrame();
  }
  return performance.now() - start;
}

export function nextFrame(): Promise<unknown> {
  return new Promise(requestAnimationFrame);
}

/** Opens and closes a form again and again. */
export async function openForms(times: number): Promise<void> {
  prepareWidgets();
  const types = [
    "text",
    "textarea",
    "number",
    "currency",
    "picklist",
    "checkbox",
    "datetime",
    "date",
    "lookup",
    "phone",
  ];
  for (let count = 0; count < times; count++) {
    const items = Array.from({ length: 60 }, (_, index) => ({
      xtype: `klor.field.${types[index % types.length]}`,
      label: `Field ${index}`,
      readOnly: index % 7 === 0,
    }));
    show("klor.fieldset", { items });
    if (count % 10 === 0) await nextFrame();
    clearScreen();
  }
  await nextFrame();
}
