let line: HTMLElement | undefined;
let height = 0;

/** How high a line of text is on this device. People may change their letters at any time. */
export function lineHeight(): number {
  if (!line?.isConnected) {
    line = Object.assign(document.createElement("div"), {
      className: "x-component",
      textContent: "A",
      ariaHidden: "true",
    });
    Object.assign(line.style, { position: "fixed", visibility: "hidden" });
    document.body.append(line); // to stay: each new one would have the whole page laid out
    const measure = () => {
      height = line!.getBoundingClientRect().height;
    };
    measure();
    new ResizeObserver(measure).observe(line);
  }
  return height;
}
