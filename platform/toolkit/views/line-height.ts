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
    document.body.append(line); // the element stays, since the browser would lay out the whole page for each new one
    height = line.getBoundingClientRect().height;
    new ResizeObserver(noteChange).observe(line);
  }
  return height;
}

/** Calls back when people change the size of letters on their device, which they may do at any time. */
export function followLineHeight(onChange: () => void, signal: AbortSignal): void {
  changes.addEventListener("change", onChange, { signal });
}

function noteChange(): void {
  const before = height;
  height = line!.getBoundingClientRect().height;
  if (height !== before) changes.dispatchEvent(new Event("change"));
}
