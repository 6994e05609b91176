import { KLOR } from "#lib/utils/klor";

declare module "#lib/utils/klor" {
  interface Klor {
    typeOf: typeof typeOf;
    isTypeOf(value: unknown, names: readonly string[]): boolean;
    isObject(value: unknown): value is object;
    forEachProperty: typeof forEachProperty;
    destroy: typeof destroy;
    delayedDestroy(value: unknown): void;
    sort: typeof sort;
    generateGUID(): number;
    getClientProperty<T = unknown>(name: string): T | undefined;
    setClientProperty(name: string, value: unknown): void;
  }
}

/**
 * The class name of one of our objects, otherwise the language's own name for the kind of value: "Array", "number", "string" …
 */
function typeOf(value: unknown): string {
  if (value === null || value === undefined) return "";
  if (typeof value !== "object") return typeof value;
  const { getClassName } = value as { getClassName?(): string };
  return typeof getClassName === "function"
    ? getClassName.call(value)
    : (/ ([A-Za-z]+)/.exec(Object.prototype.toString.call(value))?.[1] ?? "Object");
}

function forEachProperty<T>(
  object: Record<string, T>,
  callback: (name: string, value: T) => void,
  context?: unknown,
): void {
  for (const [name, value] of Object.entries(object)) callback.call(context, name, value);
}

/** Empties an object that must not be used any more, so that it keeps nothing else in memory. */
function destroy(value: unknown): void {
  if (typeof value !== "object" || !value) return;
  for (const name of Reflect.ownKeys(value)) Reflect.deleteProperty(value, name);
  Reflect.set(value, "isDestroyed", true);
}

/** Sorts records in place: by number if the first record has a number in this field, otherwise as text, ignoring case. */
function sort<Item extends object>(list: Item[], field: string): Item[] | undefined {
  if (typeof field !== "string") return undefined;
  const valueIn = (item: Item) => (item as Record<string, unknown>)[field];
  const isNumeric = typeof valueIn(list[0] ?? ({} as Item)) === "number";
  const keyOf = (item: Item) => (isNumeric ? Number(valueIn(item)) : String(valueIn(item) ?? "").toUpperCase());
  return list.sort((a, b) => (keyOf(a) < keyOf(b) ? -1 : keyOf(a) > keyOf(b) ? 1 : 0));
}

let runningNumber = 0;
const clientProperties = new Map<string, unknown>();

Object.assign(KLOR, {
  typeOf,
  isTypeOf: (value: unknown, names: readonly string[]) => names.includes(typeOf(value)),
  isObject: (value: unknown) => typeof value === "object" && value !== null,
  forEachProperty,
  destroy,
  delayedDestroy: (value: unknown) => void setTimeout(() => destroy(value), 1000),
  sort,
  generateGUID: () => ++runningNumber,
  getClientProperty: (name: string) => clientProperties.get(name),
  setClientProperty: (name: string, value: unknown) => void clientProperties.set(name, value),
});
