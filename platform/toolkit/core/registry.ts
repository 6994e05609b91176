import { KLOR } from "#lib/utils";
import { Configurable } from "./configurable.ts";

type Creatable = typeof Configurable & { create(settings?: object): Configurable };

const types = new Map<string, Creatable>();
const names = new WeakMap<object, { className: string; typeName?: string }>();

/**
 * Makes a class known by its full name and, if it has one, by its type name. A later class takes a type name over; by their
 * full names all stay reachable. The class also stands on its package.
 */
export function define(className: string, typeName: string | undefined, declared: object): void {
  const creatable = declared as Creatable;
  if (typeName) types.set(typeName, creatable);
  names.set(declared, { className, typeName });
  const point = className.lastIndexOf(".");
  KLOR.Package(className.slice(0, point)).Class(className.slice(point + 1), creatable as never);
}

/** A class by its full name or its type name, which may have "widget." in front. */
export function findClass(name: string): Creatable | undefined {
  return types.get(name.replace(/^widget\./, "")) ?? findOnPackage(name);
}

/** Modules of others only put theirs there, be it in the place of ours. */
function findOnPackage(className: string): Creatable | undefined {
  const found = KLOR.getClass(className, true) as Creatable | undefined;
  if (!(found?.prototype instanceof Configurable)) return undefined;
  if (!names.has(found)) names.set(found, { className });
  return found;
}

/** Whether a name is one that `KLOR.create` leaves to the toolkit. */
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
