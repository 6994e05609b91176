const LETTERS = [..."ABCDEFGHIJKLMNOPQRSTUVWXYZ"];

/** The alphabet at the edge of a list. It reports the letter under a finger, even while the finger slides. */
export function createIndexBar(onLetter: (letter: string) => void, signal: AbortSignal): HTMLElement {
  const bar = Object.assign(document.createElement("div"), { className: "x-index-bar" });
  bar.ariaHidden = "true"; // a shortcut for fingers only; the keyboard and screen readers use the rows
  bar.append(...LETTERS.map((letter) => Object.assign(document.createElement("span"), { textContent: letter })));
  let latest: string | undefined;
  const follow = ({ clientY }: PointerEvent) => {
    const { y, height } = bar.getBoundingClientRect();
    const place = Math.floor(((clientY - y) / height) * LETTERS.length);
    const letter = LETTERS[Math.min(Math.max(place, 0), LETTERS.length - 1)]!;
    if (letter !== latest) onLetter(letter);
    latest = letter;
  };
  const begin = (event: PointerEvent) => {
    latest = undefined;
    bar.setPointerCapture(event.pointerId);
    follow(event);
  };
  bar.addEventListener("pointerdown", begin, { signal });
  bar.addEventListener("pointermove", (event) => bar.hasPointerCapture(event.pointerId) && follow(event), { signal });
  return bar;
}
