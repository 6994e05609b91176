import type { AnyClass } from "#lib/utils";
import { complete } from "#lib/utils/plain-classes";
import { Observable } from "./observable.ts";
import { namesOf } from "./registry.ts";

/** `getTitle` and `setTitle` for an option `title`. */
export type Accessors<Options> = {
  [Name in keyof Options & string as `get${Capitalize<Name>}`]-?: () => Options[Name];
} & {
  [Name in keyof Options & string as `set${Capitalize<Name>}`]-?: (value: Options[Name]) => void;
};

type Hook = (value: unknown, old: unknown) => unknown;

/**
 * An object with options. A class lists its options with their defaults in the static `options`, and gets `getTitle` and
 * `setTitle` for each. It may take part in a change with two methods:
 *
 * - `applyTitle(title, old)` comes first; what it answers is kept.
 * - `updateTitle(title, old)` comes after a change, and shows it.
 *
 * Objects are made by `create`, never by `new` alone: a class's own fields have to be there before its options are set.
 */
export class Configurable<Options extends object = object> extends Observable {
  static readonly options: object = {};

  readonly #values: Record<string, unknown> = {};
  /** What is still to be set while the object is being made. */
  #pending: Record<string, unknown> = {};
  #isComplete = false;

  /** Whatever a screen gives, also what no option declares: that becomes a member. */
  constructor(readonly settings: Options = {} as Options) {
    super();
  }

  static create<Class extends new (settings: never) => Configurable>(
    this: Class,
    settings?: ConstructorParameters<Class>[0],
  ): InstanceType<Class> {
    const created = new this((settings ?? {}) as never);
    created[complete]();
    return created as InstanceType<Class>;
  }

  /** Classes that were written without `class` have done it by now. */
  [complete](): void {
    if (this.#isComplete) return;
    this.#isComplete = true;
    this.construct();
  }

  /** What this object begins with: the class's defaults, and over them what the screen gives. */
  protected prepare(settings: Options): Options {
    return settings;
  }

  protected construct(): void {
    const settings = this.prepare(this.settings) as Record<string, unknown>;
    const declared = optionsOf(this.constructor as typeof Configurable);
    for (const name in settings) {
      if (!(name in declared) && settings[name] !== undefined) this.takeMember(name, settings[name]);
    }
    for (const name of Object.keys(declared)) {
      const value = settings[name] === undefined ? copied(declared[name]) : settings[name];
      if (value !== undefined) this.#pending[name] = value;
    }
    // a value is corrected by what the other options say, and so comes last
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

  /** The object is complete; bindings to itself are made here. */
  protected initialize(): void {}

  protected takeMember(name: string, value: unknown): void {
    (this as Record<string, unknown>)[name] = value;
  }

  /** An option that is asked for while the object is being made is set then, whatever its turn. */
  readOption(name: string): unknown {
    this.#settle(name);
    return this.#values[name];
  }

  /** Keeps a value that is shown already: no hook takes part. */
  protected keepOption(name: string, value: unknown): void {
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
      else this.takeMember(name, value);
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
    // a field shows its value anew each time it is told to be read-only
    if (applied !== old || name === "readOnly") update?.call(this, applied, old);
  }
}

const known = new WeakMap<object, Record<string, unknown>>();

/** The options of a class and all that it is built on; those of the base come first. */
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

/** Gives a class `getX` and `setX` for its own options, where it has no such methods itself. */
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

/** Gives a class `getX` and `setX` also for members that it keeps itself, so that others ask for them as for options. */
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

/** What a screen gives, and before it what a class says in its body that was written without `class`. */
export function withBodyOf<Settings extends object>(declaring: AnyClass, settings: Settings): Settings {
  const body = bodyOf(declaring);
  if (body.length === 0) return settings;
  return { ...Object.fromEntries(body.map(([name, value]) => [name, copied(value)])), ...settings };
}

/** Only such classes have members that can be listed. One without a value just says that there is one. */
function bodyOf(declaring: AnyClass): [name: string, value: unknown][] {
  let body = bodies.get(declaring);
  if (!body) {
    const base = Object.getPrototypeOf(declaring) as AnyClass;
    const isSetting = ([, member]: [string, unknown]) =>
      typeof member !== "function" && (member ?? undefined) !== undefined;
    const own = Object.entries(declaring.prototype).filter(isSetting);
    body = base.prototype ? [...bodyOf(base), ...own] : own;
    bodies.set(declaring, body);
  }
  return body;
}

/** Each object has lists of its own. */
function copied(value: unknown): unknown {
  if (Array.isArray(value)) return [...value];
  return Object.getPrototypeOf(value ?? "") === Object.prototype ? { ...(value as object) } : value;
}
