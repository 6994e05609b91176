import { answerOthers } from "#lib/utils/answer";
import { KLOR } from "#lib/utils/klor";
import { deriveClass, type Members } from "#lib/utils/plain-classes";

/**
 * Classes that can be created by name. A module adds those that it offers to others:
 *
 *     declare module "#lib/utils/classes" {
 *       interface Classes {
 *         "klor.list": typeof List;
 *       }
 *     }
 */
// biome-ignore lint/suspicious/noEmptyInterface: other modules add its members
export interface Classes {}

export type AnyClass = abstract new (...args: never[]) => object;

/** A class as it is found on its package. */
export type NamedClass<C extends AnyClass = AnyClass> = C & { __className?: string };

/** Holds classes, and is found by its dotted name, starting at the page's global object. */
export interface Package {
  /** The full dotted name. */
  name: string;
  /** Puts a class on the package, so that configuration can refer to it by name. */
  Class<C extends AnyClass>(name: string, nativeClass: C): C;
  /** Declares a class from plain members, for scripts that don't use `class`: see plain-classes.ts. */
  Class(name: string, base: AnyClass, members: Members, statics?: Members): AnyClass;
  Class(name: string, members: Members, statics?: Members): AnyClass;
  [member: string]: unknown;
}

/** Lets `KLOR.create` make objects of other kinds of classes, such as the widgets of a screen toolkit. */
export interface CreateHelper {
  canCreate(fullClassName: string): boolean;
  doCreate(fullClassName: string, ...args: unknown[]): object;
}

declare module "#lib/utils/klor" {
  interface Klor {
    Package(name: string): Package;
    getClass(name: string, failSilently?: boolean): AnyClass | undefined;
    create: typeof create;
    registerCreateHelper(helper: CreateHelper): void;
    getCreateHelper(name: string): CreateHelper | null;
    getPackageCount(): number;
    getClassCount(): number;
  }
}

const createHelpers: CreateHelper[] = [];
let packageCount = 0;
let classCount = 0;

Object.assign(KLOR, {
  Package: declarePackage,
  getClass,
  create,
  registerCreateHelper: (helper: CreateHelper) => void createHelpers.push(helper),
  getCreateHelper,
  getPackageCount: () => packageCount,
  getClassCount: () => classCount,
} satisfies Partial<typeof KLOR>);

type Node = Record<string, unknown>;

function declarePackage(name: string): Package {
  packageCount++;
  let node = globalThis as unknown as Node;
  for (const part of name.split(".")) {
    node[part] ??= {};
    node = node[part] as Node;
  }
  const declared = node as Package;
  declared.name = name;
  declared.Class = declareClass;
  return declared;
}

function declareClass(this: Package, name: string, ...description: unknown[]): AnyClass {
  const [first, ...members] = description as [AnyClass | Members, ...Members[]];
  if (!first) throw new Error(`The base of the class ${this.name}.${name} doesn't exist`); // its name may be misspelt
  let declared: NamedClass;
  if (typeof first !== "function") declared = deriveClass(undefined, first, members[0]);
  else if (members.length > 0 || hasOtherName(first, name)) declared = deriveClass(first, members[0], members[1]);
  else declared = first;

  declared.__className = name;
  keepOwnStatics(declared);
  answerOthers(declared);
  this[name] = declared;
  places.set(declared, { on: this, name });
  classCount++;
  return declared;
}

/** On which package each class was declared, and by which name. */
const places = new WeakMap<object, { on: Package; name: string }>();

/** The name under which a class stands on its package. */
export function fullNameOf(declared: object): string | undefined {
  const place = places.get(declared);
  return place && `${place.on.name}.${place.name}`;
}

/** The class that stands on the package by now: another module may have put its own in the place of this one. */
export function inPlaceOf<Declared extends object>(declared: Declared): Declared {
  const place = places.get(declared);
  return (place?.on[place.name] as Declared | undefined) ?? declared;
}

/** Whether the class is declared already by another name. Then it is the base of a new one. */
function hasOtherName(given: NamedClass, name: string): boolean {
  return Object.hasOwn(given, "__className") && given.__className !== name;
}

/** Copies the base's static values, so that changing them later on one of the two classes doesn't affect the other. */
function keepOwnStatics(declared: AnyClass): void {
  const base = Object.getPrototypeOf(declared);
  for (const name in base) {
    if (!Object.hasOwn(declared, name)) Reflect.set(declared, name, base[name], declared);
  }
}

function getClass(name: string, failSilently = false): AnyClass | undefined {
  const parts = name.split(".");
  let found: unknown = globalThis;
  try {
    for (const part of parts) {
      if (failSilently && (found === undefined || found === null)) return undefined;
      found = (found as Node)[part];
    }
  } catch (error) {
    KLOR.getLoggingService().getLogger().error(`Error while resolving class <${name}> :${error}`);
    throw error;
  }
  if (typeof found === "function") return found as unknown as AnyClass;
  if (!failSilently) KLOR.getLoggingService().getLogger().error(`Cannot find definition for class : ${name}`);
  return undefined;
}

function getCreateHelper(name: string): CreateHelper | null {
  return createHelpers.find((helper) => helper.canCreate(name)) ?? null;
}

/** Creates an object of a class by its name, which may come from configuration. */
function create<N extends keyof Classes>(
  name: N,
  ...args: Classes[N] extends AnyClass ? ConstructorParameters<Classes[N]> : never
): Classes[N] extends AnyClass ? InstanceType<Classes[N]> : never;
function create<T = object>(name: string, ...args: unknown[]): T;
function create(): null;
function create(name?: string, ...args: unknown[]): unknown {
  if (name === undefined) return null;
  try {
    const helper = getCreateHelper(name);
    if (helper) return helper.doCreate(name, ...args);
    const found = getClass(name);
    if (!found) throw new Error(`There is no class ${name}`);
    return Reflect.construct(found as unknown as new () => object, args);
  } catch (error) {
    KLOR.getLoggingService().getLogger().error(`Error while creating class <${name} > : ${error}`);
    throw error;
  }
}
