import { swallowClick } from "#toolkit/toolkit";

interface Notice {
  element: HTMLElement;
  hide(): void;
  shownAt: number;
  /** Whether the technician has done something since the notice appeared. */
  isRead: boolean;
}

/** Milliseconds. Somebody who taps sooner was about to do so anyway, and hasn't read the notice. */
const READING = 2000;

/** The notice that is shown, or was shown last. */
let latest: Notice | undefined;

/** Makes a notice take the place of the last one. The returned function removes it before its time, if it is still the latest. */
export function replaceNotice(element: HTMLElement, hide: () => void): () => void {
  if (latest?.element !== element) latest?.hide();
  const notice = { element, hide, shownAt: performance.now(), isRead: false };
  latest = notice;
  for (const input of ["pointerdown", "keydown", "backbutton"]) {
    window.addEventListener(input, noteReading, { capture: true });
  }
  return () => {
    if (latest === notice) hide();
  };
}

function noteReading(input: Event): void {
  if (latest) latest.isRead = true;
  if (input instanceof PointerEvent) hideTappedNotice(input);
}

/** Hides a notice that is tapped. The tap also reaches the element below. A dialog below the notice isn't closed by it. */
export function hideTappedNotice({ target, clientX: x, clientY: y }: PointerEvent): void {
  const { left, right, top, bottom } = latest?.element.getBoundingClientRect() ?? new DOMRect();
  if (x < left || x > right || y < top || y > bottom) return;
  latest?.hide();
  if (target instanceof HTMLDialogElement) swallowClick();
}

/**
 * Removes a notice that has been read; called when another screen, save or search begins, to which it doesn't apply. "Saved"
 * stays, since it appears while a screen closes by itself.
 */
export function endReadNotice(reading = READING): void {
  const notice = latest;
  if (notice?.isRead)
    setTimeout(() => notice === latest && notice.hide(), notice.shownAt + reading - performance.now());
}

/** Calls back as soon as there was time to read the latest notice; for news that nobody waits for. */
export function afterReading(show: () => void): void {
  const left = latest ? latest.shownAt + READING - performance.now() : 0;
  if (left > 0) setTimeout(() => afterReading(show), left);
  else show();
}
