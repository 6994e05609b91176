/** Whoever types goes on seeing the field when the device is turned, or when its keyboard takes half of the screen. */
export function keepFieldInSight(signal: AbortSignal): void {
  const show = () => {
    const { activeElement } = document;
    if (activeElement?.matches("input, textarea"))
      activeElement.closest(".x-field")?.scrollIntoView({ block: "nearest" });
  };
  // after the page has taken its new shape
  window.addEventListener("resize", () => requestAnimationFrame(show), { signal });
}
