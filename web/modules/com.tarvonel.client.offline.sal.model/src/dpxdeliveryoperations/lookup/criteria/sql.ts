import { DatetimeUtil } from "#lib/datetimeutils";
import { isTrue } from "#lib/utils";
import { type Sql, sqlLiteral } from "#lib/utils/sql-literal";
import { sqlName } from "../../../utils/statements.ts";
import { allIdsOf } from "../../../utils/sync-data/open-records.ts";
import { isText, literally, matchesPattern } from "../../../utils/text-patterns.ts";
import { wholeId } from "../../../utils/whole-id.ts";
import { type Column, findColumn } from "./columns.ts";
import type { Criteria, Literal, Membership, Operator } from "./criteria.ts";
import { daysMeantBy } from "./days.ts";
import { type Placeholders, valueFor } from "./placeholders.ts";
import { write } from "./write.ts";

/**
 * Writes criteria for the local database, where the object's table is called `MAIN`. They find what the server would find:
 * an empty field is neither greater nor less than anything, and differs from every value.
 */
export function toSql(criteria: Criteria, objectName: string, placeholders: Placeholders): Promise<string> {
  return write(criteria, {
    not,
    unreadable: () => "0", // when in doubt, find nothing
    compare: async (leaf) => {
      const column = await findColumn(objectName, leaf.field);
      if (leaf.kind === "comparison") return compare(column, leaf.operator, valueFor(leaf, column, placeholders));
      const isAmong = `${column.sql} IN (${await select(leaf, placeholders)})`;
      return leaf.operator === "IN" ? isAmong : not(isAmong);
    },
  });
}

/** Also true if the condition can't be decided, as with empty fields. */
export function not(condition: string): string {
  return `NOT IFNULL(${condition}, 0)`;
}

async function select({ among }: Membership, placeholders: Placeholders): Promise<string> {
  const { sql } = await findColumn(among.object, among.field);
  const where = among.criteria ? ` AND ${await toSql(among.criteria, among.object, placeholders)}` : "";
  return `SELECT ${sql} FROM ${sqlName(among.object)} AS MAIN WHERE ${sql} <> ''${where}`;
}

function compare(column: Column, operator: Operator, value: Literal): Sql {
  if (operator === "!=") return not(compare(column, "=", value));
  if (operator === "EXCLUDES") return not(compare(column, "INCLUDES", value));
  const { sql, type } = column;
  if (operator === "INCLUDES") {
    const choices = value.text.split(";");
    return choices.map((choice) => isChosen(sql, choice)).join(" AND ");
  }
  const filled = `NULLIF(${sql}, '') COLLATE NOCASE`;
  switch (value.kind) {
    case "number":
      return `CAST(${filled} AS REAL) ${operator} ${Number(value.text)}`;
    case "boolean":
      return isTrue(value.text) ? `${sql} = 'true'` : not(`${sql} = 'true'`);
    case "day": {
      const { first, last, farthest } = daysMeantBy(value.text)!;
      if (operator === "=" && first !== last) {
        const isOnOrAfter = compare(column, ">=", { kind: "day", text: first });
        return `(${isOnOrAfter} AND ${compare(column, "<=", { kind: "day", text: last })})`;
      }
      const day = farthest ?? (operator === "<" || operator === ">=" ? first : last);
      return type === "datetime" ? compareWithDay(filled, operator, day) : `${filled} ${operator} ${sqlLiteral(day)}`;
    }
  }
  if (operator === "LIKE") return matchesPattern(sql, value.text);
  if (operator !== "=") return `${filled} ${operator} ${sqlLiteral(value.text)}`;
  if (!value.text) return `IFNULL(${sql}, '') = ''`;
  const text = type === "reference" || type === "id" ? wholeId(value.text) : value.text;
  const ids = allIdsOf(text);
  return ids.length > 1 ? `${sql} IN (${sqlLiteral(ids)})` : isText(sql, text);
}

/** Whether a column that holds several choices, separated by semicolons, includes this one. */
export function isChosen(column: string, choice: string): Sql {
  return matchesPattern(`(';' || IFNULL(${column}, '') || ';')`, `%;${literally(choice.trim())};%`);
}

/** A day lasts from the technician's midnight to the next one; times are stored in GMT. */
export function compareWithDay(
  time: string,
  operator: Operator,
  day: string,
  literal: (moment: string) => string = sqlLiteral,
): string {
  const midnight = (daysLater: number) => {
    const local = DatetimeUtil.manipulateDatetime(day, "days", daysLater);
    return literal(DatetimeUtil.convertToTimezone(local, undefined, true));
  };
  switch (operator) {
    case "<":
    case ">=":
      return `${time} ${operator} ${midnight(0)}`;
    case "<=":
      return `${time} < ${midnight(1)}`;
    case ">":
      return `${time} >= ${midnight(1)}`;
    default:
      return `(${time} >= ${midnight(0)} AND ${time} < ${midnight(1)})`;
  }
}
