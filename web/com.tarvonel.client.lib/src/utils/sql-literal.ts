/** The values that a statement can contain. */
export type SqlValue = string | number | boolean | null | undefined;

/**
 * Matches each "?" and ";", and also quoted values, quoted names and comments, in which these are only text. A doubled quote ends
 * one match and begins the next.
 */
const QUOTED_TEXT_OR_MARK = /'[^']*'|"[^"]*"|`[^`]*`|\[[^\]]*\]|--.*|\/\*[\s\S]*?\*\/|[?;]/g;

/** The database ignores everything after this character, even inside a text. */
const END_OF_STATEMENT = "\0";

/**
 * Writes a value as SQL text, whatever it contains. A list becomes its values with commas in between, as in `IN (…)` and
 * `VALUES (…)`. Booleans are stored as the texts "true" and "false".
 */
export function sqlLiteral(value: SqlValue | readonly SqlValue[]): string {
  if (typeof value === "object" && value) return value.map(sqlLiteral).join(", ");
  if (value === null || value === undefined) return "NULL";
  if (typeof value !== "number") return `'${String(value).replaceAll("'", "''").replaceAll(END_OF_STATEMENT, "")}'`;
  if (!Number.isFinite(value)) throw new RangeError(`SQL has no number ${value}`);
  return String(value);
}

/** For statements that contain "'{{name}}'" in quotes: a text becomes one quoted value there, a list several. */
export function withinQuotes(values: Readonly<Record<string, unknown>>): Record<string, string> {
  const textOf = (value: unknown) => sqlLiteral([value].flat().map((each) => String(each ?? ""))).slice(1, -1);
  return Object.fromEntries(Object.entries(values).map(([name, value]) => [name, textOf(value)]));
}

/** Replaces each "?" in the statement by the next value. A list counts as one value. */
export function bindSqlValues(statement: string, values: readonly (SqlValue | readonly SqlValue[])[]): string {
  let used = 0;
  const filled = statement.replace(QUOTED_TEXT_OR_MARK, (found) =>
    found === "?" ? sqlLiteral(values[used++]) : found,
  );
  if (used !== values.length) {
    throw new RangeError(`The statement has ${used} places for ${values.length} values: ${statement}`);
  }
  return filled;
}

/** The statements in a text that may hold several. */
export function statementsIn(text: string): string[] {
  // a trigger holds others
  if (!text.includes(";") || /^\s*create\s+(temp\w*\s+)?trigger\b/i.test(text)) return [text];
  const parted = text.replace(QUOTED_TEXT_OR_MARK, (found) => (found === ";" ? END_OF_STATEMENT : found));
  return parted.split(END_OF_STATEMENT).filter((each) => each.replace(/--.*|\/\*[\s\S]*?\*\//g, "").trim());
}

/** Removes the quoted values from a statement before it is logged: they may be secrets, or somebody's words. */
export function withoutSqlValues(statement: string): string {
  return statement.replace(/(?:'[^']*')+/g, "?").replace(/\s+/g, " ");
}
