/**
 * Where somebody has scrolled to: the first field or button in sight, its distance from the upper edge, and the width of the
 * page at that time.
 */
interface Place {
  mark: Element;
  distance: number;
  width: number;
}

/**
 * Keeps the same part of a page in sight when the device is turned, or when its keyboard takes half of the screen. A page that
 * is covered meanwhile is back in its place when it is shown again.
 */
export function keepPlace(screen: Element, signal: AbortSignal): void {
  const places = new WeakMap<Element, Place>();
  let typed: Element | undefined; // the field that is being edited, until somebody scrolls away from it
  let size = sizeOf(screen); // the size to which all pages have been adjusted
  const sizes = new ResizeObserver((changed) => {
    size = sizeOf(screen);
    for (const { target } of changed) bringBack(target, places.get(target));
    typed?.scrollIntoView({ block: "nearest" });
  });
  sizes.observe(screen);
  signal.addEventListener("abort", () => sizes.disconnect());

  const noteTyping = () => {
    typed = typedField();
  };
  document.addEventListener("focusin", noteTyping, { signal });
  const noteScrolling = ({ target }: Event) => {
    if (!(target instanceof Element)) return;
    if (sizeOf(screen) !== size) return; // a screen that has just changed scrolls by itself
    const field = typedField();
    if (field && target.contains(field)) typed = isWhole(field, target) ? field : undefined;
    const place = placeIn(target);
    if (place) places.set(target, place);
    else places.delete(target);
    sizes.observe(target);
  };
  document.addEventListener("scrollend", noteScrolling, { capture: true, signal });
}

function typedField(): Element | undefined {
  const { activeElement } = document;
  return (activeElement?.matches("input, textarea") && activeElement.closest(".x-field")) || undefined;
}

function sizeOf({ clientWidth, clientHeight }: Element): string {
  return `${clientWidth} ${clientHeight}`;
}

/** Allows for one pixel, since pages scroll by whole pixels only. */
function isWhole(field: Element, scroller: Element): boolean {
  const { top, bottom } = field.getBoundingClientRect();
  const edges = scroller.getBoundingClientRect();
  return top > edges.top - 1 && bottom < edges.bottom + 1;
}

/** Undefined at the top of a page, which then stays there. */
function placeIn(scroller: Element): Place | undefined {
  if (scroller.scrollTop === 0) return undefined;
  const edge = scroller.getBoundingClientRect().top;
  const marks = [...scroller.querySelectorAll(".x-field, .x-button")];
  const mark = marks.find((it) => it.getBoundingClientRect().bottom > edge);
  return mark && { mark, distance: distanceOf(mark, scroller), width: scroller.clientWidth };
}

/** Does nothing if the width is the same as before, since nothing has moved then. */
function bringBack(scroller: Element, place?: Place): void {
  if (!place?.mark.checkVisibility() || place.width === scroller.clientWidth) return;
  scroller.scrollTop += distanceOf(place.mark, scroller) - place.distance;
  place.width = scroller.clientWidth;
}

function distanceOf(mark: Element, scroller: Element): number {
  return mark.getBoundingClientRect().top - scroller.getBoundingClientRect().top;
}
