/** Where somebody has scrolled to: the first field in sight, and how far below the edge it begins. */
interface Place {
  scroller: Element;
  field: Element;
  distance: number;
}

/** Whoever types or reads goes on seeing the field when the device is turned, or when its keyboard takes half of the screen. */
export function keepFieldInSight(signal: AbortSignal): void {
  let place: Place | undefined;
  const remember = ({ target }: Event) => {
    // a list beside the fields may scroll along with them
    if (target instanceof Element && target.querySelector(".x-field")) place = placeIn(target);
  };
  const keep = () => {
    const before = place; // the page may scroll elsewhere while it takes its new shape
    requestAnimationFrame(() => show(before));
  };
  document.addEventListener("scrollend", remember, { capture: true, signal });
  window.addEventListener("resize", keep, { signal });
}

function show(place?: Place): void {
  const { activeElement } = document;
  if (activeElement?.matches("input, textarea"))
    activeElement.closest(".x-field")?.scrollIntoView({ block: "nearest" });
  else if (place?.field.checkVisibility())
    place.scroller.scrollTop += distanceOf(place.field, place.scroller) - place.distance;
}

/** None at the top of a page: it stays there. */
function placeIn(scroller: Element): Place | undefined {
  if (scroller.scrollTop === 0) return undefined;
  const edge = scroller.getBoundingClientRect().top;
  const field = [...scroller.querySelectorAll(".x-field")].find((it) => it.getBoundingClientRect().bottom > edge);
  return field && { scroller, field, distance: distanceOf(field, scroller) };
}

function distanceOf(field: Element, scroller: Element): number {
  return field.getBoundingClientRect().top - scroller.getBoundingClientRect().top;
}
