import { KLOR } from "#lib/utils/klor";

type List<Item> = readonly Item[] | null | undefined;
type Visit<Item, Result = unknown> = (item: Item, index: number) => Result;

declare module "#lib/utils/klor" {
  interface Klor {
    array: typeof array;
  }
}

/**
 * Operations on lists that may be missing. They look for a value, or for items that pass a test; a function is always treated
 * as a test.
 */
const array = { indexOf, get, contains, map, filter, every, forEach, insert, removeElementAt, remove };

function indexOf<Item>(list: List<Item>, wanted: Item | Visit<Item>, context?: unknown): number {
  return list?.findIndex(matches(wanted, context)) ?? -1;
}

function get<Item>(list: List<Item>, wanted: Item | Visit<Item>, context?: unknown): Item | null {
  const index = indexOf(list, wanted, context);
  return index < 0 ? null : list![index]!;
}

function contains<Item>(list: List<Item>, wanted: Item | Visit<Item>, context?: unknown): boolean {
  return indexOf(list, wanted, context) >= 0;
}

/** Leaves out empty results. If a result is a list, its items are added one by one. */
function map<Item, Result>(
  list: List<Item>,
  callback: Visit<Item, Result | readonly Result[] | null | undefined>,
  context?: unknown,
): Result[] {
  return (list ?? []).flatMap((item, index) => callback.call(context, item, index) ?? []);
}

function filter<Item>(list: List<Item>, test: Visit<Item>, context?: unknown): Item[] {
  return (list ?? []).filter(matches(test, context));
}

/** Returns false for an empty list, unlike the language's own `every`. */
function every<Item>(list: List<Item>, test: Visit<Item>, context?: unknown): boolean {
  return Boolean(list?.length) && list!.every(matches(test, context));
}

/** Continues until the callback returns false, and includes items that the callback adds. */
function forEach<Item>(list: List<Item>, callback: Visit<Item>, context?: unknown): void {
  for (let index = 0; index < (list?.length ?? 0); index++) {
    if (callback.call(context, list![index]!, index) === false) return;
  }
}

function insert<Item>(list: Item[], item: Item, index: number): void {
  list.splice(index, 0, item);
}

function removeElementAt<Item>(list: Item[], index: number): void {
  list.splice(index, 1);
}

/** Removes the last match and returns it. With `removeAll`, removes every match. */
function remove<Item>(list: Item[], wanted: Item | Visit<Item>, removeAll = false): Item | undefined {
  const isMatch = matches(wanted);
  for (let index = list.length - 1; index >= 0; index--) {
    if (!isMatch(list[index]!, index)) continue;
    const [removed] = list.splice(index, 1);
    if (!removeAll) return removed;
  }
  return undefined;
}

function matches<Item>(wanted: Item | Visit<Item>, context?: unknown): (item: Item, index: number) => boolean {
  if (typeof wanted !== "function") return (item) => item === wanted;
  return (item, index) => Boolean((wanted as Visit<Item>).call(context, item, index));
}

KLOR.array = array;
