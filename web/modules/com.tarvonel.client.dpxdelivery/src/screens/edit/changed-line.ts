import { isEmpty } from "#lib/utils";
import type { Row } from "#toolkit/toolkit";
import { Constants } from "../../constants.ts";
import type { FlatLine, Pair } from "../../engine.ts";

/** The end of the name under which a field's pair stands beside its value. */
const PAIR = "__key";
const PLAIN = ["currency", "percent", "double", "int", "id"];

type TypeOf = (fieldName: string) => string | undefined;

/** A line with everything that is known of it, as sections give and take it. */
export function wholeLine(values: Row, typeOf: TypeOf): FlatLine {
  const line = {} as FlatLine;
  for (const name in values) {
    if (name.endsWith(PAIR) && typeOf(name.slice(0, -PAIR.length))) continue;
    line[name] = values[name];
    const type = typeOf(name);
    const pair = type && storedPair(type, values[name + PAIR] as Pair | undefined, values[name]);
    if (pair) line[name + PAIR] = { ...pair };
  }
  return line;
}

/** What was changed in a line since the page gave it to its grid. This often runs for hundreds of lines, so it has to be fast. */
export function changesIn(line: FlatLine, given: Row): FlatLine {
  const changes: FlatLine = { Id: line.Id };
  if (line["__new"]) changes["__new"] = true;
  for (const column in line) {
    if (isSame(line[column], given[column])) continue; // true of nearly all columns
    const name = column.replace(/__key$/, "");
    const key = `${name}__key`;
    if (!(name in line)) continue;
    changes[name] = line[name];
    if (key in line) changes[key] = line[key];
  }
  return changes;
}

function isSame(one: unknown, other: unknown): boolean {
  if (one === other || typeof one !== "object" || typeof other !== "object" || !one || !other) return one === other;
  const [a, b] = [one, other] as Pair[];
  return "value" in a! && a.key === b!.key && a.value === b!.value;
}

function storedPair(type: string, pair: Pair | undefined, value: unknown): Pair | undefined {
  if (PLAIN.includes(type)) return undefined;
  if (type === "boolean") return same(String(pair?.value === true || pair?.value === "true"));
  if (type === "date" || type === "datetime") return same(isEmpty(pair?.value) ? value : pair?.value);
  if (type !== "picklist" && type !== "multipicklist") return pair;
  return !pair || pair.value === Constants.NO_VALUE ? same(null) : pair;
}

function same(value: unknown): Pair {
  return { key: value, value } as Pair;
}
