/*
 * Writes a criteria tree as the condition of a server query, with the placeholders' values filled
 * in. `write` is given the functions that phrase the parts. A comparison first looks up its
 * column, because the column's type decides the form of the value. A subquery goes through
 * `toServerText` again with its own object, so that its fields are looked up there.
 */
import { currentIdOf } from "../../../utils/sync-data/open-records.ts";
import { findColumn } from "./columns.ts";
import type { Comparison, Criteria, Literal } from "./criteria.ts";
import { limitsOf } from "./days.ts";
import { type Placeholders, valueFor } from "./placeholders.ts";
import { write } from "./write.ts";

const DAY = /^\d{4}-\d\d-\d\d$/;

/** Writes criteria in the server's query language, which knows neither placeholders nor "NOW". */
export function toServerText(criteria: Criteria, objectName: string, placeholders: Placeholders): Promise<string> {
  return write(criteria, {
    not,
    joined: (conditions, between) => `(${conditions.join(between)})`,
    unreadable: (text) => {
      // Unparsed text may still make sense to the server, but not with a placeholder in it.
      if (text.includes("KLOR.")) throw new Error(`Nobody can read the criteria ${text}`);
      return text;
    },
    compare: async (leaf) => {
      const subject = `${leaf.field} ${leaf.operator}`;
      if (leaf.kind === "comparison") {
        const column = await findColumn(objectName, leaf.field);
        const value = valueFor(leaf, column, placeholders);
        // Words such as "TODAY" don't match `DAY` and are passed on as they are.
        if (column.type === "datetime" && DAY.test(value.text)) return compareMoment(leaf, value.text);
        if (leaf.operator === "LIKE") return `${subject} ${pattern(value)}`;
        const isAboutChoices = leaf.operator === "INCLUDES" || leaf.operator === "EXCLUDES";
        return `${subject} ${isAboutChoices ? `(${literal(value)})` : literal(value)}`;
      }
      const { among } = leaf;
      const where = among.criteria ? ` WHERE ${await toServerText(among.criteria, among.object, placeholders)}` : "";
      return `${subject} (SELECT ${among.field} FROM ${among.object}${where})`;
    },
  });
}

function not(condition: string): string {
  return `(NOT ${condition})`;
}

/** The server refuses to compare a moment with a day, unless a word such as "TODAY" names it. */
function compareMoment({ field, operator }: Pick<Comparison, "field" | "operator">, day: string): string {
  // A day is a range with two limits, so "!=" has to negate the whole range.
  if (operator === "!=") return not(compareMoment({ field, operator: "=" }, day));
  // In Berlin, "= 2026-01-16" becomes ">= 2026-01-15T23:00:00Z AND < 2026-01-16T23:00:00Z", with
  // the field before each sign.
  const limits = limitsOf(operator, day).map(([sign, time]) => `${field} ${sign} ${moment(time)}`);
  return limits.length > 1 ? `(${limits.join(" AND ")})` : limits[0]!;
}

/** The text already has the backslashes that the server's language needs. */
function pattern({ text }: Literal): string {
  return `'${onOneLine(text.replaceAll("'", "\\'"))}'`;
}

function literal({ kind, text }: Literal): string {
  if (kind === "moment") return moment(text);
  if (kind !== "text") return text;
  // Quotes and backslashes are escaped in one pass, so that added backslashes aren't doubled.
  return text ? `'${onOneLine(currentIdOf(text).replace(/[\\']/g, "\\$&"))}'` : "null";
}

function moment(text: string): string {
  return `${text.replace(" ", "T")}Z`;
}

/** Values such as addresses may have several lines. */
function onOneLine(text: string): string {
  return text.replaceAll("\r", "\\r").replaceAll("\n", "\\n");
}
