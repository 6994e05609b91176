/** Wide screens have room for two columns: those of laptops, and of tablets held sideways. */
export type ScreenClass = "wideScreen" | "narrowScreen";

const WIDE = 600;

export function screenClass(): ScreenClass {
  return innerWidth >= WIDE && innerWidth > innerHeight ? "wideScreen" : "narrowScreen";
}

/** Calls back when the screen turns or changes its size. */
export function followScreen(onChange: () => void, signal: AbortSignal): void {
  let width = innerWidth;
  const follow = () => {
    // a keyboard that comes up takes height from the page, and must not rearrange it under the fingers
    if (innerWidth === width && document.activeElement?.matches("input, textarea")) return;
    width = innerWidth;
    onChange();
  };
  window.addEventListener("resize", follow, { signal });
}
