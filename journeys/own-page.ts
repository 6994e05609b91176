import { AsyncLocalStorage } from "node:async_hooks";
import { vi } from "vitest";
import { adjustClock } from "#modules/com.tarvonel.client.offline.sal.model/src/testing/own-clock";

/** Globals that the application puts on its page. */
const GLOBALS = ["KLOR", "com", "$EXPR", "parent"] as const;

const current = new AsyncLocalStorage<OwnPage>();

/** Gives each of several devices, which work at the same time in one process, a page with its own code, globals and clock. */
export class OwnPage {
  /** How many milliseconds the device's clock is fast. */
  ahead = 0;
  readonly globals: Partial<Record<(typeof GLOBALS)[number], unknown>> = {};

  /** Loads a fresh copy of a module, with everything that it imports. */
  load<Module>(load: () => Promise<Module>): Promise<Module> {
    vi.resetModules();
    return this.run(load);
  }

  /** Runs work on this page, including everything that it starts for later. */
  run<Answer>(work: () => Answer): Answer {
    return current.run(this, work);
  }
}

const outside: OwnPage["globals"] = {};
for (const name of GLOBALS) {
  const place = () => current.getStore()?.globals ?? outside;
  Object.defineProperty(globalThis, name, {
    configurable: true,
    get: () => place()[name],
    set: (value) => {
      place()[name] = value;
    },
  });
}

adjustClock(() => current.getStore()?.ahead ?? 0);
