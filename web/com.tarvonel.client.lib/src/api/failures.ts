import type { AbstractApplication } from "#lib/api/application";
import "#lib/services/log-targets";
import { KLOR } from "#lib/utils";

/** A screen that can be covered while it waits. */
export interface BlockableScreen {
  isApplicationBlocked(): boolean;
  /** Takes one cover away. */
  unblockApplication(): void;
  done(): void;
}

interface ScreenApplication extends AbstractApplication {
  getCurrentView?(): Partial<BlockableScreen> | undefined;
}

/** The screen in front, if it is one that can be covered. */
export function getBlockableScreen(): BlockableScreen | undefined {
  const screen = KLOR.getCurrentApplication<ScreenApplication>()?.getCurrentView?.();
  return screen?.isApplicationBlocked && (screen as BlockableScreen);
}

/** One failure may come on two roads: to who settled the work, and to who awaits it. */
const known = new WeakSet<object>();

/**
 * The net below all callbacks: the failure is logged, and the screen, which may wait for just this callback, is
 * uncovered. It stays open with all that was typed, since the failure may have nothing to do with it.
 */
export function reportFailure(error: unknown): void {
  if (error instanceof Error) {
    if (known.has(error)) return;
    known.add(error);
  }
  KLOR.getLoggingService().getLogger("UNCAUGHT").error(error);
  const screen = getBlockableScreen();
  if (screen?.isApplicationBlocked()) screen.unblockApplication();
}

/** Spreads the net under the whole page. */
export function catchFailures(): void {
  addEventListener("error", hearError);
  addEventListener("unhandledrejection", hearRejection);
}

/** Browsers also send warnings this way, which carry no error. */
function hearError({ error }: ErrorEvent): void {
  if (error) reportFailure(error);
}

function hearRejection({ reason }: PromiseRejectionEvent): void {
  reportFailure(reason);
}
