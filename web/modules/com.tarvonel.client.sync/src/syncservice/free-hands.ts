const LOOK_AGAIN = 250;
/** By then the screen shows what a finger has led to, such as the question after a drop. */
const ANSWER = 1000;

/** As the page counts its time. */
let isTouchedUntil = 0;

const hold = () => {
  isTouchedUntil = Number.POSITIVE_INFINITY;
};
const letGo = () => {
  isTouchedUntil = performance.now() + ANSWER;
};
/** The page doesn't hear of each release: the browser's own menu, for one, keeps it to itself. */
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
