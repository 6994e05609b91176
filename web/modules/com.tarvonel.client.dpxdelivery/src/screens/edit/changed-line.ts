import { isEmpty } from "#lib/utils";
import type { Model } from "#toolkit/toolkit";
import { Constants } from "../../constants.ts";
import type { FlatLine, Pair } from "../../engine.ts";

const PLAIN = ["currency", "percent", "double", "int", "id"];

type TypeOf = (fieldName: string) => string | undefined;

/**
 * What was changed in a line since the page gave it to its grid. This often runs for hundreds of lines, so it has to be fast.
 */
export function changedLine({ raw, settings }: Model, typeOf: TypeOf): FlatLine {
  const line: FlatLine = { Id: raw["Id"] as string };
  if (raw["__new"]) line["__new"] = true;
  for (const column in raw) {
    if (raw[column] === settings[column]) continue; // true of nearly all columns
    const name = column.replace(/__key$/, "");
    const key = `${name}__key`;
    if (!(name in raw)) continue;
    line[name] = raw[name];
    const pair = storedPair(typeOf(name), raw[key] as Pair | undefined, raw[name]);
    if (pair) line[key] = pair;
  }
  return line;
}

/** Everything that the row holds, for other modules. */
export function wholeLine({ data }: Model, typeOf: TypeOf): FlatLine {
  const line = { ...data } as FlatLine;
  for (const name of Object.keys(data).filter((column) => typeOf(column))) {
    const pair = storedPair(typeOf(name), data[`${name}__key`] as Pair | undefined, data[name]);
    if (pair) line[`${name}__key`] = { ...pair };
    else delete line[`${name}__key`];
  }
  return line;
}

function storedPair(type: string | undefined, pair: Pair | undefined, value: unknown): Pair | undefined {
  if (!type) return pair;
  if (PLAIN.includes(type)) return undefined;
  if (type === "boolean") return same(String(pair?.value === true || pair?.value === "true"));
  if (type === "date" || type === "datetime") return same(isEmpty(pair?.value) ? value : pair?.value);
  if (type !== "picklist" && type !== "multipicklist") return pair;
  return !pair || pair.value === Constants.NO_VALUE ? same(null) : pair;
}

function same(value: unknown): Pair {
  return { key: value, value } as Pair;
}
