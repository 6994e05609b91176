/** Between two keys of somebody who is typing, in milliseconds. */
const PAUSE = 1000;

/**
 * A question may come up in the middle of a word. The keys that follow are meant for the text: the next space must not press the
 * button that has the keyboard now. Nor must a key that is still held, which has perhaps brought the question. Arrows press
 * nothing: one that has opened a list goes on through it.
 */
export function missStrayKeys(signal: AbortSignal): void {
  let last: { layer: Element | null; time: number; isTyped: boolean } | undefined;
  const onKey = (event: KeyboardEvent) => {
    const layer = (event.target as Element).closest(".x-floating");
    const isHeld = event.repeat && !event.key.startsWith("Arrow");
    const isGoingOn = isHeld || (last?.isTyped && event.timeStamp - last.time < PAUSE);
    if (last && last.layer !== layer && isGoingOn) {
      last.time = event.timeStamp;
      event.preventDefault();
      event.stopImmediatePropagation();
    } else {
      last = { layer, time: event.timeStamp, isTyped: isTyping(event) };
    }
  };
  const onTouch = () => {
    last = undefined; // what opens now is wanted
  };
  window.addEventListener("keydown", onKey, { signal, capture: true });
  window.addEventListener("pointerdown", onTouch, { signal, capture: true });
}

/** What Safari and Windows say of a key that goes to the language's own keyboard. */
const LANGUAGE_KEY = 229;

/** Japanese and Chinese words are chosen from a list with the arrows, Enter and Escape. These are meant for nothing else then. */
export function missWordKeys(signal: AbortSignal): void {
  let isChoosing = false;
  const onKey = (event: KeyboardEvent) => {
    // the word is over before the key is up again
    if (event.type === "keydown") isChoosing = event.isComposing || event.keyCode === LANGUAGE_KEY;
    if (isChoosing && /^(Enter|Escape|Arrow)/.test(event.key)) event.stopImmediatePropagation();
  };
  window.addEventListener("keydown", onKey, { signal, capture: true });
  window.addEventListener("keyup", onKey, { signal, capture: true });
}

function isTyping({ target, key, ctrlKey, metaKey }: KeyboardEvent): boolean {
  const isText = key.length === 1 || key === "Backspace" || (key === "Enter" && target instanceof HTMLTextAreaElement);
  return isText && !ctrlKey && !metaKey && (target as Element).matches(":read-write");
}
