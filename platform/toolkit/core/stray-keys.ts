/** Milliseconds. Somebody who is typing pauses for less between two keys. */
const PAUSE = 1000;

/**
 * Ignores keys that were meant for a text. When a question comes up in the middle of a word, the next space must not press the
 * button that has the focus by then. Neither must a key that is still held, which may have opened the question. Arrow keys
 * still work: they press nothing, and may move through a list that they have just opened.
 */
export function ignoreStrayKeys(signal: AbortSignal): void {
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
    last = undefined; // whatever opens after a touch is wanted
  };
  window.addEventListener("keydown", onKey, { signal, capture: true });
  window.addEventListener("pointerdown", onTouch, { signal, capture: true });
}

/** The code that some browsers report for keys that an input method handles. */
const LANGUAGE_KEY = 229;

/** Keeps the page from reacting to arrow keys, Enter and Escape while they choose a Japanese or Chinese word from a list. */
export function ignoreInputMethodKeys(signal: AbortSignal): void {
  let isChoosing = false;
  const onKey = (event: KeyboardEvent) => {
    // the word is complete before the key is released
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
