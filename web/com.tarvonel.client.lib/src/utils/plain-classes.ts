/**
 * Classes declared from plain members, as scripts bring them that are written without `class`. Their constructor is the
 * member `__constructor`, and an overriding operation reaches the one it replaces through `this.__base`.
 */
import type { AnyClass } from "#lib/utils/classes";

export type Members = Record<string, unknown>;

type Operation = (this: Members, ...args: unknown[]) => unknown;
type Constructor = new (...args: unknown[]) => Members;

/** Stands on the first plain class of a chain, and so on all below it: their `__constructor` is run already. */
const RUNS_PLAIN_CONSTRUCTOR = Symbol("runs __constructor");

export function deriveClass(base: AnyClass | undefined, members: Members = {}, statics: Members = {}): AnyClass {
  const derived = subclass((base ?? class {}) as unknown as Constructor);
  override(derived.prototype, members);
  override(derived as unknown as Members, statics);
  return derived as unknown as AnyClass;
}

function subclass(base: Constructor): Constructor {
  if (RUNS_PLAIN_CONSTRUCTOR in base) return class extends base {};

  // A native constructor has to run first, with what the creator gave; `__base(…)` has work left only for other arguments.
  let given: unknown[] = [];
  return class extends base {
    static readonly [RUNS_PLAIN_CONSTRUCTOR] = true;

    constructor(...args: unknown[]) {
      super(...args);
      given = args;
      (this["__constructor"] as Operation).apply(this, args);
    }

    __constructor(...args: unknown[]): void {
      const same = given.length === args.length && given.every((value, index) => value === args[index]);
      if (!same) Object.assign(this, Reflect.construct(base, args, this.constructor));
    }
  };
}

function override(target: Members, members: Members): void {
  for (const [name, member] of Object.entries(members)) {
    const replaced = target[name];
    const both = typeof member === "function" && typeof replaced === "function";
    const value = both ? withBase(member as Operation, replaced as Operation) : member;
    Object.defineProperty(target, name, { value, writable: true, configurable: true, enumerable: true });
  }
}

function withBase(operation: Operation, replaced: Operation): Operation {
  return function (...args) {
    const outer = this["__base"];
    this["__base"] = replaced;
    try {
      return operation.apply(this, args);
    } finally {
      this["__base"] = outer;
    }
  };
}
