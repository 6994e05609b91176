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
  const creatable = declared as unknown as Creatable;
  if (typeName) types.set(typeName, creatable);
  names.set(declared, { className, typeName });
  const point = className.lastIndexOf(".");
  KLOR.Package(className.slice(0, point)).Class(className.slice(point + 1), creatable as never);
}

/** A class by its full name or its type name, which may have "widget." in front. */
export function findClass(name: string): Creatable | undefined {
  return types.get(name.replace(/^widget\./, "")) ?? findOnPackage(name);
}

/** Modules that are written as plain scripts only put their classes on a package, sometimes in place of ours. */
function findOnPackage(className: string): Creatable | undefined {
  const found = KLOR.getClass(className, true) as Creatable | undefined;
  if (!(found?.prototype instanceof Configurable)) return undefined;
  if (!names.has(found)) names.set(found, { className });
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
