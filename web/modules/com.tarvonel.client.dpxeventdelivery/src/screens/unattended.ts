const MINUTE = 60_000;
/** Whoever reads the evening's appointments, or works past midnight, is not disturbed. */
const PAUSE = 15 * MINUTE;

/** Tells each minute that nobody has touched the screen for a while, and at once when a tablet wakes up after that. */
export function whileUnattended(tell: () => void, signal: AbortSignal): void {
  let touched = Date.now();
  const touch = () => (touched = Date.now());
  for (const event of ["pointerdown", "wheel", "keydown"])
    window.addEventListener(event, touch, { signal, capture: true });

  const look = () => {
    if (Date.now() - touched >= PAUSE) tell();
  };
  const clock = setInterval(look, MINUTE);
  signal.addEventListener("abort", () => clearInterval(clock));
  document.addEventListener("visibilitychange", look, { signal });
}
