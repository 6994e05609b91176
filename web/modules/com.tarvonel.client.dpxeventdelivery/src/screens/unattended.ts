const MINUTE = 60_000;
/** Long enough not to disturb technicians who read the evening's appointments, or work past midnight. */
const PAUSE = 15 * MINUTE;

/** Calls `tell` every minute once nobody has touched the screen for a while, and at once when a tablet wakes up after that. */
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
