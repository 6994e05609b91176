import type { AnyClass } from "#lib/utils";
import { complete } from "#lib/utils/plain-classes";
import { type Listeners, Observable } from "./observable.ts";
import { namesOf } from "./registry.ts";

/** `getTitle` and `setTitle` for an option `title`. */
export type Accessors<Options> = {
  [Name in keyof Options & string as `get${Capitalize<Name>}`]-?: OptionGetter<Options[Name]>;
} & {
  [Name in keyof Options & string as `set${Capitalize<Name>}`]-?: (value: Options[Name]) => void;
};

declare const isOption: unique symbol;
/** Bears a mark, since classes also write methods of their own that begin with "get". */
type OptionGetter<Value> = (() => Value) & { [isOption]?: never };

/** The names of the options that a class has accessors for. */
export type OptionOf<Declaring> = keyof {
  [Name in keyof Declaring as typeof isOption extends keyof Declaring[Name]
    ? Name extends `get${infer Option}`
      ? Uncapitalize<Option>
      : never
    : never]: unknown;
};

/** The options of a class with their defaults. An accessor whose option isn't among them wouldn't exist, so it doesn't compile. */
export type Defaults<Declaring extends Configurable> = Partial<Declaring["__settings"]> &
  Record<OptionOf<Declaring>, unknown>;

type Hook = (value: unknown, old: unknown) => unknown;

/**
 * An object with options. A class lists its options with their defaults in the static `options`, after those of its base class,
 * and gets `getTitle` and `setTitle` for each. It may take part in a change with two methods:
 *
 * - `applyTitle(title, old)` is called first, and its result becomes the value.
 * - `updateTitle(title, old)` is called after a change, to show it.
 *
 * Objects are created with `create`, never with `new` alone: a class's own fields have to exist before its options are set, and
 * another module may have put a class of its own in the place of this one.
 */
export class Configurable<Options extends object = object> extends Observable {
  static readonly options: object = {};

  readonly __settings: Options;
  readonly #values: Record<string, unknown> = {};
  /** The options that are still to be set while the object is being created. */
  #pending: Record<string, unknown> = {};
  #isComplete = false;

  /** Takes what a screen gives. Settings that no option declares become members. */
  constructor(settings?: Options | null) {
    super();
    this.__settings = settings ?? ({} as Options);
  }

  /** Does its work once: the constructor of a class that was written without `class` may have called it already. */
  [complete](): void {
    if (this.#isComplete) return;
    this.#isComplete = true;
    this.__construct();
  }

  /** The settings that the object is created with. A class may change those that the screen has given. */
  protected __prepare(settings: Options): Options {
    return settings;
  }

  protected __construct(): void {
    const settings = this.__prepare(this.__settings) as Record<string, unknown>;
    const declared = optionsOf(this.constructor as typeof Configurable);
    for (const name in settings) {
      if (!(name in declared) && settings[name] !== undefined) this.__takeMember(name, settings[name]);
    }
    for (const name of Object.keys(declared)) {
      const value = givenOr(declared[name], settings[name]);
      if (value !== undefined) this.#pending[name] = value;
    }
    // other options decide how a value is corrected, so it is set last
    const { value, ...others } = this.#pending;
    this.#pending = others;
    for (const name of Object.keys(others)) this.#settle(name);
    if (value !== undefined) this.writeOption("value", value);
    this.initialize();
  }

  #settle(name: string): void {
    if (!(name in this.#pending)) return;
    const value = this.#pending[name];
    delete this.#pending[name];
    this.writeOption(name, value);
  }

  /** For classes that have this option. Its `scope` is the `this` of all listeners. */
  protected updateListeners(given: Listeners | null): void {
    const { scope, ...listeners } = given ?? {};
    for (const [event, listener] of Object.entries(listeners)) this.on(event, listener, scope);
  }

  /** Called when the object is complete. Classes add their listeners here. */
  initialize(): void {}

  protected __takeMember(name: string, value: unknown): void {
    (this as Record<string, unknown>)[name] = value;
  }

  /** Reads an option. If the object is still being created and the option hasn't been set yet, this sets it first. */
  readOption(name: string): unknown {
    this.#settle(name);
    return this.#values[name];
  }

  /** Stores a value that the widget already shows, without calling the hooks. */
  protected __keepOption(name: string, value: unknown): void {
    this.#values[name] = value;
  }

  override getClassName(): string {
    return namesOf(this.constructor).className;
  }

  override toString(description?: string): string {
    const name = this.getClassName().replace(/^com\.tarvonel\.client\./, "client.");
    return `${name} (${["toolkit", description].filter(Boolean).join(" ")})`;
  }

  /** Sets several options, each through its own setter. */
  configure(options: object): void {
    for (const [name, value] of Object.entries(options)) {
      const { [`set${capitalized(name)}`]: set } = this as unknown as Record<
        string,
        ((value: unknown) => void) | undefined
      >;
      if (set) set.call(this, value);
      else this.__takeMember(name, value);
    }
  }

  writeOption(name: string, value: unknown): void {
    const old = this.#values[name];
    const ending = capitalized(name);
    const { [`apply${ending}`]: apply, [`update${ending}`]: update } = this as unknown as Record<
      string,
      Hook | undefined
    >;
    const applied = apply ? apply.call(this, value, old) : value;
    this.#values[name] = applied;
    // a field has to show its value again each time it is set to read-only
    if (applied !== old || name === "readOnly") update?.call(this, applied, old);
  }
}

const known = new WeakMap<object, Record<string, unknown>>();

/** The options of a class and its base classes; those of the base come first. */
function optionsOf(declaring: typeof Configurable): Record<string, unknown> {
  let options = known.get(declaring);
  if (!options) {
    const base = Object.getPrototypeOf(declaring) as typeof Configurable;
    const inherited = "options" in base ? optionsOf(base) : {};
    options = { ...inherited, ...declaring.options };
    known.set(declaring, options);
    addAccessors(declaring);
  }
  return options;
}

/** Gives a class `getX` and `setX` for its own options, unless it has these methods itself. */
function addAccessors(declaring: typeof Configurable): void {
  for (const name of Object.keys(declaring.options)) {
    addMethod(declaring, `get${capitalized(name)}`, function () {
      return this.readOption(name);
    });
    addMethod(declaring, `set${capitalized(name)}`, function (value) {
      this.writeOption(name, value);
    });
  }
}

/** Gives a class `getX` and `setX` for members that it keeps itself, so that others can use them like options. */
export function offerAsOptions<Offered extends Configurable>(
  declaring: { prototype: Offered },
  ...members: (keyof Offered & string)[]
): void {
  for (const name of members) {
    addMethod(declaring, `get${capitalized(name)}`, function () {
      return Reflect.get(this, name);
    });
    addMethod(declaring, `set${capitalized(name)}`, function (value) {
      Reflect.set(this, name, value);
    });
  }
}

function addMethod(
  { prototype }: { prototype: Configurable },
  method: string,
  value: (this: Configurable, value: unknown) => unknown,
): void {
  if (!(method in prototype)) Object.defineProperty(prototype, method, { value, writable: true, configurable: true });
}

function capitalized(name: string): string {
  return name.charAt(0).toUpperCase() + name.slice(1);
}

const bodies = new WeakMap<object, [name: string, value: unknown][]>();

/** The settings that a screen gives, on top of those in the body of a class that was written without `class`. */
export function withBodyOf<Settings extends object>(declaring: AnyClass, settings: Settings): Settings {
  const body = bodyOf(declaring);
  if (body.length === 0) return settings;
  return { ...Object.fromEntries(body.map(([name, value]) => [name, copied(value)])), ...settings };
}

/**
 * The settings in the body of a class and of its base classes. Only classes that were written without `class` have any. A
 * member without a value merely declares a name, and a function is a setting if it is an option, such as a button's `handler`.
 */
function bodyOf(declaring: AnyClass): [name: string, value: unknown][] {
  let body = bodies.get(declaring);
  if (!body) {
    const base = Object.getPrototypeOf(declaring) as AnyClass;
    const isOption = (name: string) => name in optionsOf(declaring as unknown as typeof Configurable);
    const isMethod = (name: string) => name in base.prototype && !bodyOf(base).some(([known]) => known === name);
    const isSetting = ([name, member]: [string, unknown]) =>
      typeof member === "function" ? isOption(name) && !isMethod(name) : (member ?? undefined) !== undefined;
    const own = Object.entries(declaring.prototype).filter(isSetting);
    body = base.prototype ? [...bodyOf(base), ...own] : own;
    bodies.set(declaring, body);
  }
  return body;
}

/** Scripts write null for what they leave out. Only in place of a default with a single value it may say more: "no title". */
function givenOr(standard: unknown, given: unknown): unknown {
  const saysMore = standard !== undefined && typeof standard !== "object";
  return given ?? (given === null && saysMore ? null : copied(standard));
}

/** Copies lists and plain objects, so that no two widgets share a default. */
function copied(value: unknown): unknown {
  if (Array.isArray(value)) return [...value];
  return Object.getPrototypeOf(value ?? "") === Object.prototype ? { ...(value as object) } : value;
}
