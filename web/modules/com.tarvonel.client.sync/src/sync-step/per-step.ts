import type { SyncStep } from "./sync-step.ts";

/** A value for each step, which only the code of one file knows. Offices' steps have members of their own: none can collide. */
export function perStep<Value>(create: () => Value): (step: SyncStep) => Value {
  const values = new WeakMap<SyncStep, Value>();
  return (step) => {
    const value = values.get(step) ?? create();
    values.set(step, value);
    return value;
  };
}
