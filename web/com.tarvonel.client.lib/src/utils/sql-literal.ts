/**
 * The text of a statement, or a part of one. Nothing is read or written before somebody runs it: what answers such a text is
 * named after what the statement does, as `notingDispute`.
 */
export type Sql = string;

/** What a statement may hold as a value. */
export type SqlValue = string | number | boolean | null | undefined;

/** Where a "?" is only text: quoted values and names, and comments. */
const QUOTED_TEXT_OR_PLACE = /'(?:[^']|'')*'|"(?:[^"]|"")*"|`(?:[^`]|``)*`|\[[^\]]*\]|--.*|\/\*[\s\S]*?\*\/|\?/g;

/** No statement goes on behind this character, not even within a text. */
const END_OF_STATEMENT = "\0";

/**
 * Writes a value as it stands in SQL text, whatever it holds. A list becomes its values with commas between them, as
 * `IN (…)` and `VALUES (…)` take them. Truth values are stored as the texts "true" and "false".
 */
export function sqlLiteral(value: SqlValue | readonly SqlValue[]): string {
  if (typeof value === "object" && value) return value.map(sqlLiteral).join(", ");
  if (value === null || value === undefined) return "NULL";
  if (typeof value !== "number") return `'${String(value).replaceAll("'", "''").replaceAll(END_OF_STATEMENT, "")}'`;
  if (!Number.isFinite(value)) throw new RangeError(`SQL has no number ${value}`);
  return String(value);
}

/** For statements in which each "'{{name}}'" stands in quotes: a text becomes one value there, a list as many as it has. */
export function withinQuotes(values: Readonly<Record<string, unknown>>): Record<string, string> {
  const textOf = (value: unknown) => sqlLiteral([value].flat().map((each) => String(each ?? ""))).slice(1, -1);
  return Object.fromEntries(Object.entries(values).map(([name, value]) => [name, textOf(value)]));
}

/** Puts the values into the statement, each in the place of the next "?". A list fills one place. */
export function bindSqlValues(statement: string, values: readonly (SqlValue | readonly SqlValue[])[]): string {
  let used = 0;
  const filled = statement.replace(QUOTED_TEXT_OR_PLACE, (found) =>
    found === "?" ? sqlLiteral(values[used++]) : found,
  );
  if (used !== values.length) {
    throw new RangeError(`The statement has ${used} places for ${values.length} values: ${statement}`);
  }
  return filled;
}

/** A statement for the log, without its quoted values: these may be secrets, or somebody's words. */
export function withoutSqlValues(statement: string): string {
  return statement.replace(/'(?:[^']|'')*'/g, "?").replace(/\s+/g, " ");
}
