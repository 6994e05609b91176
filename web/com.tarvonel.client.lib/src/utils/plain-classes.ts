/**
 * Classes declared from plain members, as scripts bring them that are written without `class`. Their constructor is the
 * member `__constructor`, and an overriding operation reaches the one it replaces through `this.__base`.
 */
import type { AnyClass } from "#lib/utils/classes";

export type Members = Record<string, unknown>;

type Operation = (this: Members, ...args: unknown[]) => unknown;
type Constructor = new (...args: unknown[]) => Members;

/** Stands on every plain class, and on native ones below them by inheritance only. */
const IS_PLAIN = Symbol("is made by its __constructor");

/**
 * What a native class does with an object once all its fields are there. Plain classes have it done before their `__base`
 * comes back: what follows in their `__constructor` works with a complete object.
 */
export const complete = Symbol("completes a new object");

/** An object that its `__constructor` is making, from the call of `__base` until the native classes above have taken it. */
let unfinished: object | undefined;

/** For the root of all native classes: the object to work on, where a plain class has made it already. */
export function takeUnfinished(nativeClass: unknown): object | undefined {
  if (unfinished?.constructor !== nativeClass) return undefined;
  const taken = unfinished;
  unfinished = undefined;
  return taken;
}

export function deriveClass(base: AnyClass | undefined, members: Members = {}, statics: Members = {}): AnyClass {
  const derived = subclass((base ?? class {}) as unknown as Constructor);
  override(derived.prototype, members);
  override(derived as unknown as Members, statics);
  return derived as unknown as AnyClass;
}

function subclass(base: Constructor): Constructor {
  if (IS_PLAIN in base) {
    return class extends base {
      static readonly [IS_PLAIN] = true;
    };
  }

  const finished = new WeakSet<object>();
  /** Runs the native constructor on this very object. */
  function finish(object: Members, args: unknown[]): void {
    finished.add(object);
    unfinished = object;
    try {
      const made = Reflect.construct(base, args, object.constructor);
      if (made !== object) Object.assign(object, made); // by a class that has another root
      uncoverMembers(object, args);
    } finally {
      unfinished = undefined;
    }
    // a native class that is built on this one has yet to add its fields
    if (Object.hasOwn(object.constructor, IS_PLAIN)) (object as { [complete]?(): void })[complete]?.();
  }

  class First extends base {
    static readonly [IS_PLAIN] = true;

    /** What the last `__base` of a chain calls, with the arguments that the classes below have chosen. */
    __constructor(...args: unknown[]): void {
      finish(this, args);
    }
  }
  // by itself the language would run the native constructor first
  const plain = new Proxy(First, {
    construct(_, args: unknown[], { prototype }) {
      const object: Members = Object.create(prototype);
      (object["__constructor"] as Operation).apply(object, args);
      if (!finished.has(object)) {
        const own = { ...object };
        finish(object, []); // its operations need what the native classes keep
        Object.assign(object, own);
      }
      return object;
    },
  });
  First.prototype.constructor = plain;
  return plain;
}

/**
 * Native classes keep values, and some operations, on each object, where they hide those of the plain classes. They give way,
 * unless the constructor was given them; a member without a value only says that there is one.
 */
function uncoverMembers(object: Members, args: unknown[]): void {
  const members: Members = Object.getPrototypeOf(object);
  for (const name in members) {
    const [member, native] = [members[name], object[name]];
    if ((member ?? undefined) === undefined || !Object.hasOwn(object, name) || isGiven(name, native, args)) continue;
    if (typeof member === "function" && typeof native === "function") {
      object[name] = withBase(member as Operation, native as Operation);
    } else delete object[name];
  }
}

/**
 * Whether the constructor was given this value. It may keep a setting under another name; but truth values and empty ones may be
 * equal by chance, so these count only under their own name.
 */
function isGiven(name: string, value: unknown, args: unknown[]): boolean {
  const isTelling = Boolean(value) && value !== true;
  const isMeant = ([key, setting]: [string, unknown]) => setting === value && (isTelling || key === name);
  return args.some((arg) => arg === value || (typeof arg === "object" && Object.entries(arg ?? {}).some(isMeant)));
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
    // what is replaced may itself have one to call: that of the native class, which each object keeps
    return callWith(this, (...given: unknown[]) => callWith(this, outer, replaced, given), operation, args);
  };
}

function callWith(object: Members, base: unknown, operation: Operation, args: unknown[]): unknown {
  const before = object["__base"];
  object["__base"] = base;
  try {
    return operation.apply(object, args);
  } finally {
    object["__base"] = before;
  }
}
