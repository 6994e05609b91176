import { AsyncLocalStorage } from "node:async_hooks";
import { vi } from "vitest";

/** What the application puts on its page. */
const GLOBALS = ["KLOR", "com", "$EXPR", "parent"] as const;

const current = new AsyncLocalStorage<OwnPage>();
const OrdinaryDate = Date;

/** A page of its own for each of several devices that work at the same time in one process: its code, its globals, its clock. */
export class OwnPage {
  /** Milliseconds by which the device's clock is fast. */
  ahead = 0;
  readonly globals: Partial<Record<(typeof GLOBALS)[number], unknown>> = {};

  /** Loads a module anew, with all that it imports. */
  load<Module>(load: () => Promise<Module>): Promise<Module> {
    vi.resetModules();
    return this.run(load);
  }

  /** Whatever this begins runs on the page, also later. */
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
