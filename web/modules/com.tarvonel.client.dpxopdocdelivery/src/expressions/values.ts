/** Converts values as templates expect. A field that a record lacks is undefined, and one that it leaves empty is null. */

export type Members = Record<string, unknown>;

/** The value of a picklist field. As text it is the stored value; `label` is what people read. */
export interface PicklistPair {
  label: string;
  value: string;
}

export function isAbsent(value: unknown): value is null | undefined {
  return value === null || value === undefined;
}

export function isRecord(value: unknown): value is Members {
  return typeof value === "object" && value !== null && !Array.isArray(value);
}

export function isPicklistPair(value: unknown): value is PicklistPair {
  return isRecord(value) && !isAbsent(value["label"]) && !isAbsent(value["value"]);
}

/**
 * Reads one of the record's own members, and never those that every object has in JavaScript. Texts and lists also have their
 * `length`.
 */
export function memberOf(holder: unknown, name: string): unknown {
  if (isAbsent(holder)) throw new Error(`Nothing has no ${name}`);
  if (typeof holder === "string") return name === "length" ? holder.length : undefined;
  return typeof holder === "object" && Object.hasOwn(holder, name) ? (holder as Members)[name] : undefined;
}

/** The value as text: the id of a record, the elements of a list, and nothing for what can't be calculated. */
export function textOf(value: unknown): string {
  if (typeof value === "string") return value;
  if (isAbsent(value)) return "";
  if (Array.isArray(value)) return value.map(textOf).join(",");
  if (!isRecord(value)) return Number.isNaN(value) ? "" : String(value);
  return textOf(isPicklistPair(value) ? value.value : value["Id"]);
}

export function numberOf(value: unknown): number {
  if (isPicklistPair(value)) return numberOf(value.value);
  if (typeof value === "object" && value !== null) return Number.NaN;
  return typeof value === "string" && /^\s*0[bo]/i.test(value) ? Number.NaN : Number(value);
}

/** The number that a text begins with: 12.5 of "12.5kg". */
export function leadingNumber(value: unknown): number {
  return isPicklistPair(value) || typeof value !== "object" ? Number.parseFloat(textOf(value)) : Number.NaN;
}

export function leadingWhole(value: unknown): number {
  if (typeof value === "object" && !isPicklistPair(value)) return Number.NaN;
  const text = textOf(value);
  return Number.parseInt(text, /^\s*[-+]?0x/i.test(text) ? 16 : 10);
}

/** Writes a number with as many decimals as the scale says, or with none if there is no scale. */
export function fixed(value: number, scale: unknown): string {
  return value.toFixed(numberOf(scale));
}
