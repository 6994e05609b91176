import { type SqlValue, sqlLiteral } from "./sql-literal.ts";

/**
 * A statement, or a part of one. Nothing is read or written until somebody runs it. Functions that return one are named after
 * what the statement will do, like `notingDispute`.
 *
 * A text isn't `Sql`: write it with the tag below. `new Sql(text)` takes a text as it is, and is only for statements that others
 * hand over.
 */
export class Sql extends String {
  declare private readonly isWrittenAsSql: true;
}

type Part = SqlValue | Sql | readonly (SqlValue | Sql)[];

/** Writes SQL. A value becomes a quoted one, whatever it contains; a list gets commas in between, as in `IN (…)`. */
export function sql(texts: TemplateStringsArray, ...parts: Part[]): Sql {
  let text = texts[0]!;
  for (const [index, part] of parts.entries()) text += written(part) + texts[index + 1];
  return new Sql(text);
}

/** A table or column. In other quotes, the database would take a missing column for a text. */
export function sqlName(name: string): Sql {
  return new Sql(`\`${name.replaceAll("`", "``")}\``);
}

/** Without any conditions, " AND " holds and " OR " doesn't. */
export function joined(parts: readonly Sql[], between: " AND " | " OR " | " UNION " | " UNION ALL " | " "): Sql {
  const whenEmpty = { " AND ": "1", " OR ": "0", " UNION ": "", " UNION ALL ": "", " ": "" };
  return new Sql(parts.join(between) || whenEmpty[between]);
}

/** For offices' modules: the same function, but it returns a plain text. */
export function inText<Asked extends unknown[]>(write: (...asked: Asked) => Sql): (...asked: Asked) => string {
  return (...asked) => String(write(...asked));
}

function written(part: Part): string {
  if (Array.isArray(part)) return part.map(written).join(", ");
  return isSql(part) ? part.toString() : sqlLiteral(part as SqlValue);
}

/** The `Sql` of another window is another class, but also a `String`. */
function isSql(part: Part): part is Sql {
  return typeof part === "object" && Object.prototype.toString.call(part) === "[object String]";
}
