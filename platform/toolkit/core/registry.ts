import { KLOR } from "#lib/utils";
import { fullNameOf, inPlaceOf } from "#lib/utils/classes";
import { Configurable, type OptionOf } from "./configurable.ts";

type Creatable = typeof Configurable & { create(settings?: object | null): Configurable };

/** By type name. */
const types = new Map<string, Creatable>();
/** By full name of the class. */
const typeNames = new Map<string, string>();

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
  if (!typeName) return;
  types.set(typeName, onPackage);
  typeNames.set(className, typeName);
}

/** A class by its full name or its type name, which may have "widget." in front. */
export function findClass(name: string): Creatable | undefined {
  const found = types.get(name.replace(/^widget\./, ""));
  if (found) return inPlaceOf(found);
  // modules that are written as plain scripts only put their classes on a package
  const onPackage = KLOR.getClass(name, true);
  return onPackage?.prototype instanceof Configurable ? (onPackage as Creatable) : undefined;
}

/** Whether the toolkit can create a widget by this name. */
export function isKnown(name: string): boolean {
  return findClass(name) !== undefined;
}

export function namesOf(declared: object): { className: string; typeName?: string } {
  const className = fullNameOf(declared) ?? "unknown";
  return { className, typeName: typeNames.get(className) };
}

export function create<T extends Configurable = Configurable>(name: string, settings?: object | null): T {
  const found = findClass(name);
  if (!found) throw new Error(`There is no widget ${name}`);
  return found.create(settings) as T;
}
