import { AsyncLocalStorage } from "node:async_hooks";
import { vi } from "vitest";

/** Globals that the application puts on its page. */
const GLOBALS = ["KLOR", "com", "$EXPR", "parent"] as const;

const current = new AsyncLocalStorage<OwnPage>();
const OrdinaryDate = Date;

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

globalThis.Date = class extends OrdinaryDate {
  constructor(...given: unknown[]) {
    super(...((given.length > 0 ? given : [Date.now()]) as [number]));
  }

  static override now(): number {
    return OrdinaryDate.now() + (current.getStore()?.ahead ?? 0);
  }
} as DateConstructor;
