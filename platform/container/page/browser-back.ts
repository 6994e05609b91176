/** Steps in the browser's history: more than anybody goes back without touching the page in between. */
const STEPS = 10;
const TOUCHES = ["click", "keydown"];
/** The event by which a page inside this one reports a touch. */
const TOUCHED_INSIDE = "touchedinside";

/**
 * Turns the browser's back button into the device's back key: it leads to the previous screen, not out of the application.
 * Browsers skip steps of their history that a page has added while nobody touched it, so each touch replaces the steps that
 * were used up.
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
    if (shown === undefined) return mark(); // somebody has followed a link within the page; some reports have such links
    const isBack = shown < step;
    step = shown;
    if (isBack) document.dispatchEvent(new Event("backbutton"));
  });
}

/** For a page inside another one. The outer page handles the back button for both, but doesn't notice touches in here. */
export function passOnTouches(): void {
  const passOn = () => parent.dispatchEvent(new Event(TOUCHED_INSIDE));
  for (const touch of TOUCHES) window.addEventListener(touch, passOn, { capture: true });
}
