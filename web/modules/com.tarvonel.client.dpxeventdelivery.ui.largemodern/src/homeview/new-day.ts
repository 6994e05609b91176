import { isSameDay, userNow } from "#modules/com.tarvonel.client.ui.components.largemodern.calendar/src/days";

const MINUTE = 60_000;
/** Whoever works past midnight keeps the evening in view until they have paused for so long. */
const PAUSE = 5 * MINUTE;

/** Tells that a day has passed, with a date of it, as soon as nobody is at work on the screen. */
export function onNewDay(tell: (yesterday: Date) => void, signal: AbortSignal): void {
  let today = userNow();
  let touched = Date.now();
  const touch = () => (touched = Date.now());
  for (const event of ["pointerdown", "keydown"]) window.addEventListener(event, touch, { signal, capture: true });

  const look = () => {
    if (isSameDay(today, userNow()) || Date.now() - touched < PAUSE) return;
    const yesterday = today;
    today = userNow();
    tell(yesterday);
  };
  const clock = setInterval(look, MINUTE);
  signal.addEventListener("abort", () => clearInterval(clock));
  document.addEventListener("visibilitychange", look, { signal }); // a tablet that slept
}
