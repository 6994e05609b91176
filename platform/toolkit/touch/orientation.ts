interface Device {
  KLORPlugin?: { setOrientation?(orientation: string, success: () => void, failure: () => void): void };
  isTablet?: boolean;
}

/** For what needs the width of the screen. Laptops can't be turned. */
export function holdLandscape(): Promise<void> {
  return turn("LANDSCAPE");
}

export function holdPortrait(): Promise<void> {
  return turn("PORTRAIT");
}

export function releaseOrientation(): Promise<void> {
  return turn((globalThis as Device).isTablet ? "BOTH" : "PORTRAIT");
}

/** A device that doesn't turn keeps nobody from their work. */
function turn(orientation: string): Promise<void> {
  const { KLORPlugin } = globalThis as Device;
  return new Promise((go) => (KLORPlugin?.setOrientation ? KLORPlugin.setOrientation(orientation, go, go) : go()));
}
