import { type Component, viewport } from "#toolkit/toolkit";

/** What the console hears of everything that the back key closes first. */
export interface TransientState {
  /** The popup itself. */
  state: Component;
  type: "open" | "close";
  /** Closes the popup. */
  handler?: () => void;
  scope?: unknown;
}

/** From now on the console knows when the popup opens and closes, and how the back key closes it. */
export function reportTransientState(popup: Component, close: () => void, scope: Component = popup): void {
  scope.enableBubble("transientState");
  popup.on("show", () => reportOpen(scope, close), undefined, { own: true });
  popup.on("hide", () => reportClose(scope), undefined, { own: true });
}

/** The back key takes the popup off the console's list. One that asks first, and then stays, has to be on it again. */
export function reportOpen(state: Component, close: () => void, through = state): void {
  const handler = () => {
    reportOpen(state, close, through);
    close();
  };
  through.fire("transientState", { state, type: "open", handler, scope: state } satisfies TransientState);
}

/** A field may have left its page before what it has opened closes: nothing above it would hear of that. */
export function reportClose(state: Component): void {
  const closed: TransientState = { state, type: "close" };
  state.fire("transientState", closed);
  viewport().fire("transientState", closed);
}
