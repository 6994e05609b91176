const LOOK_AGAIN = 250;
/** How long the screen takes at most to show the result of a touch, such as the question after a drop. */
const ANSWER = 1000;

/** As a time of `performance.now()`. */
let isTouchedUntil = 0;

const hold = () => {
  isTouchedUntil = Number.POSITIVE_INFINITY;
};
const letGo = () => {
  isTouchedUntil = performance.now() + ANSWER;
};
/** The page doesn't hear of every release, for example while the browser's own menu is open. */
const hover = ({ buttons }: PointerEvent) => {
  if (buttons === 0 && isTouchedUntil === Number.POSITIVE_INFINITY) letGo();
};
const FOLLOWERS = { pointerdown: hold, pointermove: hover, pointerup: letGo, pointercancel: letGo };
for (const [event, follow] of Object.entries(FOLLOWERS)) {
  globalThis.window?.addEventListener(event as keyof typeof FOLLOWERS, follow, { capture: true });
}

/** Waits until the technician isn't touching the screen, and no dialog is open. */
export async function untilHandsAreFree(): Promise<void> {
  while (isTouchedUntil > performance.now() || globalThis.document?.querySelector("dialog:modal")) {
    await new Promise((pass) => setTimeout(pass, LOOK_AGAIN));
  }
}
