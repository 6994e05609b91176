interface Device {
  KLORPlugin?: { setOrientation?(orientation: string, success: () => void, failure: () => void): void };
  isTablet?: boolean;
}

/** Milliseconds that the device has for turning its screen. */
const PATIENCE = 2000;

/** Turns the screen sideways for pages that need its width. Does nothing on laptops. */
export function holdLandscape(): Promise<void> {
  return turn("LANDSCAPE");
}

export function holdPortrait(): Promise<void> {
  return turn("PORTRAIT");
}

export function releaseOrientation(): Promise<void> {
  return turn((globalThis as Device).isTablet ? "BOTH" : "PORTRAIT");
}

/** Also resolves if the device can't turn its screen, or doesn't say that it has. */
function turn(orientation: string): Promise<void> {
  const { KLORPlugin } = globalThis as Device;
  return new Promise((go) => {
    if (!KLORPlugin?.setOrientation) return go();
    setTimeout(go, PATIENCE);
    KLORPlugin.setOrientation(orientation, go, go);
  });
}
