/** More than anybody goes back without touching anything in between. */
const STEPS = 10;

/**
 * Makes the browser's way back the device's back key: it leads to the screen before, not out of the application. Browsers pass
 * over steps in their history that a page has laid while nobody touched it, so each touch lays anew what was used up.
 */
export function catchWayBack(): void {
  const stepOf = (state: unknown) => (state as { step?: number } | null)?.step ?? 0;
  let step = stepOf(history.state);
  const lay = () => {
    while (step < STEPS) history.pushState({ step: ++step }, "");
  };
  for (const touch of ["click", "keydown"]) window.addEventListener(touch, lay, { capture: true });
  window.addEventListener("popstate", ({ state }) => {
    const isBack = stepOf(state) < step;
    step = stepOf(state);
    if (isBack) document.dispatchEvent(new Event("backbutton"));
  });
}
