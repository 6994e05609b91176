let line: HTMLElement | undefined;
let height = 0;
const changes = new EventTarget();

/** How high a line of text is on this device. */
export function lineHeight(): number {
  if (!line?.isConnected) {
    line = Object.assign(document.createElement("div"), {
      className: "x-component",
      textContent: "A",
      ariaHidden: "true",
    });
    Object.assign(line.style, { position: "fixed", visibility: "hidden" });
    document.body.append(line); // to stay: each new one would have the whole page laid out
    height = line.getBoundingClientRect().height;
    new ResizeObserver(noteChange).observe(line);
  }
  return height;
}

/** Calls back when people change their letters, as they may at any time. */
export function followLineHeight(onChange: () => void, signal: AbortSignal): void {
  changes.addEventListener("change", onChange, { signal });
}

function noteChange(): void {
  const before = height;
  height = line!.getBoundingClientRect().height;
  if (height !== before) changes.dispatchEvent(new Event("change"));
}
