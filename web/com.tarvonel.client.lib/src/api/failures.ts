import type { AbstractApplication } from "#lib/api/application";
import "#lib/services/log-targets";
import { KLOR } from "#lib/utils";

/** A screen that can be covered while it waits. */
export interface BlockableScreen {
  isApplicationBlocked(): boolean;
  /** Removes one cover. */
  unblockApplication(): void;
  done(): void;
}

interface ScreenApplication extends AbstractApplication {
  getCurrentView?(): Partial<BlockableScreen> | undefined;
}

/** The visible screen, if it is one that can be covered. */
export function getBlockableScreen(): BlockableScreen | undefined {
  const screen = KLOR.getCurrentApplication<ScreenApplication>()?.getCurrentView?.();
  return screen?.isApplicationBlocked && (screen as BlockableScreen);
}

/**
 * Errors that have been reported. One may arrive twice: from the code that settles the work, and from the code that awaits it.
 */
const known = new WeakSet<object>();

/**
 * Logs a failure that no other code has caught, and uncovers the screen, which may be waiting for the callback that has failed.
 * The screen stays open with everything that was typed, since the failure may have nothing to do with it.
 */
export function reportFailure(error: unknown): void {
  if (error instanceof Error) {
    if (known.has(error)) return;
    known.add(error);
  }
  KLOR.getLoggingService().getLogger("UNCAUGHT").error(error);
  const screen = getBlockableScreen();
  if (screen?.isApplicationBlocked() && !covered.includes(screen)) screen.unblockApplication();
}

/** The screens that wait for work that ends whatever fails, once for each such work. Then its caller uncovers them. */
const covered: (BlockableScreen | undefined)[] = [];

/** Keeps the visible screen covered until such work has ended: it would replace what is typed meanwhile. */
export async function keepCovered<Result>(work: PromiseLike<Result>): Promise<Result> {
  const screen = getBlockableScreen();
  covered.push(screen);
  try {
    return await work;
  } finally {
    covered.splice(covered.indexOf(screen), 1);
  }
}

/** Reports every failure on the page that no other code catches. */
export function catchFailures(): void {
  addEventListener("error", hearError);
  addEventListener("unhandledrejection", hearRejection);
}

/** Ignores warnings, which browsers send as events without an error. */
function hearError({ error }: ErrorEvent): void {
  if (error) reportFailure(error);
}

function hearRejection({ reason }: PromiseRejectionEvent): void {
  reportFailure(reason);
}
