import { isTrue } from "#lib/utils";
import { joined, type Sql, sql, sqlName } from "#lib/utils/sql";
import { allIdsOf } from "../../../utils/sync-data/open-records.ts";
import { isText, literally, matchesPattern } from "../../../utils/text-patterns.ts";
import { wholeId } from "../../../utils/whole-id.ts";
import { type Column, findColumn } from "./columns.ts";
import type { Criteria, Literal, Membership, Operator } from "./criteria.ts";
import { daysMeantBy, limitsOf } from "./days.ts";
import { type Placeholders, valueFor } from "./placeholders.ts";
import { write } from "./write.ts";

/** The comparisons that the database knows by the same signs. */
export const SIGNS = { "=": sql`=`, "<": sql`<`, "<=": sql`<=`, ">": sql`>`, ">=": sql`>=`, LIKE: sql`LIKE` };

/**
 * Writes criteria for the local database, where the object's table is called `MAIN`. They find what the server would find:
 * an empty field is neither greater nor less than anything, and differs from every value.
 */
export function toSql(criteria: Criteria, objectName: string, placeholders: Placeholders): Promise<Sql> {
  return write<Sql>(criteria, {
    not,
    joined: (conditions, between) => sql`(${joined(conditions, between)})`,
    unreadable: () => sql`0`, // when in doubt, find nothing
    compare: async (leaf) => {
      const column = await findColumn(objectName, leaf.field);
      if (leaf.kind === "comparison") return compare(column, leaf.operator, valueFor(leaf, column, placeholders));
      const isAmong = sql`${column.stored} IN (${await select(leaf, placeholders)})`;
      return leaf.operator === "IN" ? isAmong : not(isAmong);
    },
  });
}

/** Also true if the condition can't be decided, as with empty fields. */
export function not(condition: Sql): Sql {
  return sql`NOT IFNULL(${condition}, 0)`;
}

async function select({ among }: Membership, placeholders: Placeholders): Promise<Sql> {
  const { field, object, criteria } = among;
  const { stored } = await findColumn(object, field);
  const conditions = [sql`${stored} <> ''`];
  if (criteria) conditions.push(await toSql(criteria, object, placeholders));
  return sql`SELECT ${stored} FROM ${sqlName(object)} AS MAIN WHERE ${joined(conditions, " AND ")}`;
}

function compare(column: Column, operator: Operator, value: Literal): Sql {
  if (operator === "!=") return not(compare(column, "=", value));
  if (operator === "EXCLUDES") return not(compare(column, "INCLUDES", value));
  const { stored, type } = column;
  if (operator === "INCLUDES") {
    const choices = value.text.split(";").map((choice) => isChosen(stored, choice));
    return joined(choices, " AND ");
  }
  const filled = sql`NULLIF(${stored}, '') COLLATE NOCASE`;
  switch (value.kind) {
    case "number":
      return sql`CAST(${filled} AS REAL) ${SIGNS[operator]} ${Number(value.text)}`;
    case "boolean": {
      const isTicked = sql`${stored} = 'true'`;
      return isTrue(value.text) ? isTicked : not(isTicked);
    }
    case "day": {
      const { first, last, farthest } = daysMeantBy(value.text)!;
      if (operator === "=" && first !== last) {
        const isOnOrAfter = compare(column, ">=", { kind: "day", text: first });
        return sql`(${isOnOrAfter} AND ${compare(column, "<=", { kind: "day", text: last })})`;
      }
      const day = farthest ?? (operator === "<" || operator === ">=" ? first : last);
      return type === "datetime" ? compareWithDay(filled, operator, day) : sql`${filled} ${SIGNS[operator]} ${day}`;
    }
  }
  if (operator === "LIKE") return matchesPattern(stored, value.text);
  if (operator !== "=") return sql`${filled} ${SIGNS[operator]} ${value.text}`;
  if (!value.text) return sql`IFNULL(${stored}, '') = ''`;
  const text = type === "reference" || type === "id" ? wholeId(value.text) : value.text;
  const ids = allIdsOf(text);
  return ids.length > 1 ? sql`${stored} IN (${ids})` : isText(stored, text);
}

/** Whether a column that holds several choices, separated by semicolons, includes this one. */
export function isChosen(column: Sql, choice: string): Sql {
  return matchesPattern(sql`(';' || IFNULL(${column}, '') || ';')`, `%;${literally(choice.trim())};%`);
}

/** Compares a time with the whole day of the technician. */
export function compareWithDay(time: Sql, operator: Operator, day: string): Sql {
  const limits = limitsOf(operator, day).map(([sign, limit]) => sql`${time} ${SIGNS[sign]} ${limit}`);
  return limits.length > 1 ? sql`(${joined(limits, " AND ")})` : limits[0]!;
}
