import { KLOR } from "#lib/utils";
import { Configurable, type OptionOf } from "./configurable.ts";

type Creatable = typeof Configurable & { create(settings?: object): Configurable };

const types = new Map<string, Creatable>();
const names = new WeakMap<object, { className: string; typeName?: string }>();

/** A class whose `options` name everything that it has accessors for. */
export interface Definable<Declaring> {
  readonly prototype?: Declaring;
  readonly options?: Record<OptionOf<Declaring>, unknown>;
}

/**
 * Registers a class under its full name, also on its package, and under a type name if it has one. A later class may take over
 * a type name; by their full names, both can still be created.
 */
export function define<Declaring>(
  className: string,
  typeName: string | undefined,
  declared: Definable<Declaring>,
): void {
  const point = className.lastIndexOf(".");
  const onPackage = KLOR.Package(className.slice(0, point)).Class(className.slice(point + 1), declared as never);
  if (typeName) types.set(typeName, onPackage);
  names.set(onPackage, { className, typeName });
}

/** A class by its full name or its type name, which may have "widget." in front. */
export function findClass(name: string): Creatable | undefined {
  const found = types.get(name.replace(/^widget\./, ""));
  return found ? inPlaceOf(found) : findOnPackage(name);
}

/** The class that stands on the package by now: another module may have put its own in the place of ours. */
export function inPlaceOf<Declared extends object>(declared: Declared): Declared {
  const { className } = namesOf(declared);
  return (findOnPackage(className) as Declared | undefined) ?? declared;
}

/** Modules that are written as plain scripts only put their classes on a package. */
function findOnPackage(className: string): Creatable | undefined {
  const found = KLOR.getClass(className, true) as Creatable | undefined;
  if (!(found?.prototype instanceof Configurable)) return undefined;
  if (!names.has(found)) {
    const replaced = namesOf(Object.getPrototypeOf(found));
    names.set(found, replaced.className === className ? replaced : { className });
  }
  return found;
}

/** Whether the toolkit can create a widget by this name. */
export function isKnown(name: string): boolean {
  return findClass(name) !== undefined;
}

export function namesOf(declared: object): { className: string; typeName?: string } {
  return names.get(declared) ?? { className: "unknown" };
}

export function create<T extends Configurable = Configurable>(name: string, settings: object = {}): T {
  const found = findClass(name);
  if (!found) throw new Error(`There is no widget ${name}`);
  return found.create(settings) as T;
}
