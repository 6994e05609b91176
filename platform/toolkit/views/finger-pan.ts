/** The rows of each element whose size is observed. */
const rowsOf = new WeakMap<Element, HTMLElement>();

/**
 * One observer for all, which measures everything before it changes anything. Otherwise the browser would lay out the page for
 * each of them.
 */
let observer: ResizeObserver | undefined;

/** Lets a finger scroll sideways if the rows are wider than the screen. If they aren't, it swipes a row. */
export function letFingerScrollSideways(rows: HTMLElement, frame: HTMLElement, until: AbortSignal): void {
  observer ??= new ResizeObserver((changes) => {
    const changed = new Set(changes.map(({ target }) => rowsOf.get(target)!));
    const decided = [...changed].map((each) => [each, canPan(each)] as const);
    for (const [each, isWide] of decided) each.style.touchAction = isWide ? "manipulation" : "pan-y";
  });
  for (const element of [rows, frame]) {
    rowsOf.set(element, rows);
    observer.observe(element);
    until.addEventListener("abort", () => observer!.unobserve(element));
  }
}

/** Whether the element, or something around it, can be scrolled sideways. */
function canPan(element: HTMLElement): boolean {
  for (let around: HTMLElement | null = element; around; around = around.parentElement) {
    const isWider = around.scrollWidth > around.clientWidth;
    if (isWider && /auto|scroll/.test(getComputedStyle(around).overflowX)) return true;
  }
  return false;
}
