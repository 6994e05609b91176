import { KLOR } from "#lib/utils";

export interface Size {
  width: number;
  height: number;
}

const following = new WeakSet<object>();

/**
 * For an engine that draws its own screen on a page without a console: fits the screen to the window, unless the deployment
 * does. Further calls for the same engine do nothing.
 */
export function followWindow(engine: { onResize(size: Size): void }): void {
  if (following.has(engine) || KLOR.getClient().getApplicationParameter("klor-dpx-no-window-resize")) return;
  following.add(engine);
  KLOR.onWindowResize(() => {
    const { clientWidth: width, clientHeight: height } = document.body;
    engine.onResize({ width, height });
  });
}
