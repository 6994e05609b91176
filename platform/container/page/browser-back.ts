/** More than anybody goes back without touching anything in between. */
const STEPS = 10;
const TOUCHES = ["click", "keydown"];
/** A page in a window of this one was touched. */
const TOUCHED_INSIDE = "touchedinside";

/**
 * Makes the browser's way back the device's back key: it leads to the screen before, not out of the application. Browsers pass
 * over steps in their history that a page has laid while nobody touched it, so each touch lays anew what was used up.
 */
export function catchBrowserBack(): void {
  const stepShown = () => (history.state as { step: number } | null)?.step;
  let step = stepShown() ?? 0;
  const mark = () => history.replaceState({ step }, "");
  mark();
  const lay = () => {
    while (step < STEPS) history.pushState({ step: ++step }, "");
  };
  for (const touch of [...TOUCHES, TOUCHED_INSIDE]) window.addEventListener(touch, lay, { capture: true });
  window.addEventListener("popstate", () => {
    const shown = stepShown();
    if (shown === undefined) return mark(); // a link has led to another place on the page, as some reports have them
    const isBack = shown < step;
    step = shown;
    if (isBack) document.dispatchEvent(new Event("backbutton"));
  });
}

/** For a page in a window of another: that one has the way back for both, and doesn't hear what is touched in here. */
export function passOnTouches(): void {
  const passOn = () => parent.dispatchEvent(new Event(TOUCHED_INSIDE));
  for (const touch of TOUCHES) window.addEventListener(touch, passOn, { capture: true });
}
