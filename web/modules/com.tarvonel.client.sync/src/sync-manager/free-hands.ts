const LOOK_AGAIN = 250;
/** The screen takes at most so long to show what a finger has led to, such as the question after a drop. */
const ANSWER = 1000;

/** In the page's own time. */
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

/** Waits until the technician neither holds anything on the screen nor has a dialog before them. */
export async function untilHandsAreFree(): Promise<void> {
  while (isTouchedUntil > performance.now() || globalThis.document?.querySelector("dialog:modal")) {
    await new Promise((pass) => setTimeout(pass, LOOK_AGAIN));
  }
}
