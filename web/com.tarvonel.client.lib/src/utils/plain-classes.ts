/**
 * Classes that are declared from plain members, for scripts that don't use `class`. Their constructor is the member
 * `__constructor`, and an overriding operation calls the one that it replaces through `this.__base`.
 */
import type { AnyClass } from "#lib/utils/classes";

export type Members = Record<string, unknown>;

type Operation = (this: Members, ...args: unknown[]) => unknown;
type Constructor = new (...args: unknown[]) => Members;

/** Marks plain classes. Native classes that derive from one only inherit the mark. */
const IS_PLAIN = Symbol("is made by its __constructor");

/**
 * An operation that a native class runs on a new object as soon as all its fields are set. With a plain class, it runs before
 * `__base` returns, so that the rest of `__constructor` works with a complete object.
 */
export const complete = Symbol("completes a new object");

/** The object that a `__constructor` is creating, from the call of `__base` until the native root class has taken it over. */
let unfinished: object | undefined;

/** Called by the root of all native classes. Returns the object to use if a plain class has created it already. */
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
  /** Runs the native constructor on this existing object. */
  function finish(object: Members, args: unknown[]): void {
    finished.add(object);
    unfinished = object;
    try {
      const made = Reflect.construct(base, args, object.constructor);
      if (made !== object) Object.assign(object, made); // the base has another root class, which has made an object of its own
      uncoverMembers(object, args);
    } finally {
      unfinished = undefined;
    }
    // if a native class derives from this one, its fields are still missing
    if (Object.hasOwn(object.constructor, IS_PLAIN)) (object as { [complete]?(): void })[complete]?.();
  }

  class First extends base {
    static readonly [IS_PLAIN] = true;

    /** Called by the last `__base` of a chain, with the arguments that the derived classes have chosen. */
    __constructor(...args: unknown[]): void {
      finish(this, args);
    }
  }
  // without the proxy, the language would run the native constructor first
  const plain = new Proxy(First, {
    construct(_, args: unknown[], { prototype }) {
      const object: Members = Object.create(prototype);
      const other = (object["__constructor"] as Operation).apply(object, args);
      if (typeof other === "object" && other && other !== object) return other; // for example, the only instance that there may be
      if (!finished.has(object)) {
        const own = { ...object };
        finish(object, []); // its operations need the fields of the native classes
        Object.assign(object, own);
      }
      return object;
    },
  });
  First.prototype.constructor = plain;
  return plain;
}

/**
 * Makes members of the plain classes effective again where native classes have set a value or an operation of the same name on
 * the object itself. A native value stays if it was passed to the constructor, or if the plain member has no value.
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
 * Whether this value was passed to the constructor, perhaps as a setting with another name. Empty values and booleans may be
 * equal by chance, so they only count under the same name.
 */
function isGiven(name: string, value: unknown, args: unknown[]): boolean {
  const isTelling = Boolean(value) && value !== true;
  const isMeant = ([key, setting]: [string, unknown]) => setting === value && (isTelling || key === name);
  return args.some((arg) => arg === value || (typeof arg === "object" && Object.entries(arg ?? {}).some(isMeant)));
}

/** A member without a value merely declares a name, so it leaves one alone that the native class computes. */
function override(target: Members, members: Members): void {
  for (const [name, member] of Object.entries(members)) {
    const { value: replaced, get } = descriptorOf(target, name) ?? {};
    if (get && (member ?? undefined) === undefined) continue;
    const both = typeof member === "function" && typeof replaced === "function";
    const value = both ? withBase(member as Operation, replaced as Operation) : member;
    Object.defineProperty(target, name, { value, writable: true, configurable: true, enumerable: true });
  }
}

function descriptorOf(target: object | null, name: string): PropertyDescriptor | undefined {
  return target
    ? (Object.getOwnPropertyDescriptor(target, name) ?? descriptorOf(Object.getPrototypeOf(target), name))
    : undefined;
}

function withBase(operation: Operation, replaced: Operation): Operation {
  const overriding: Operation = function (...args) {
    const outer = this["__base"];
    // the replaced operation may call a `__base` itself: the native class's operation, which each object holds
    return callWith(this, (...given: unknown[]) => callWith(this, outer, replaced, given), operation, args);
  };
  return Object.defineProperty(overriding, "length", { value: operation.length }); // it says whether a callback is expected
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
