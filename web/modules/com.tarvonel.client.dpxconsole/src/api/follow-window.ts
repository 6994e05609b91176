import { KLOR } from "#lib/utils";

export interface Size {
  width: number;
  height: number;
}

/** For an engine that draws its own screen on a page without a console: fits the screen to the window, unless the deployment does. */
export function followWindow(engine: { onResize(size: Size): void }): void {
  if (KLOR.getClient().getApplicationParameter("klor-dpx-no-window-resize")) return;
  KLOR.onWindowResize(() => {
    const { clientWidth: width, clientHeight: height } = document.body;
    engine.onResize({ width, height });
  });
}
