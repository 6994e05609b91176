/*
 * Lets a real SQLite database in memory judge the SQL text: values are written into a SELECT, and
 * the row that comes back is compared with what should be stored. Refused input is checked by its
 * error message.
 */
import Database from "better-sqlite3-multiple-ciphers";
import { expect, it } from "vitest";
import { bindSqlValues, type SqlValue, sqlLiteral } from "#lib/utils/sql-literal";

const database = new Database(":memory:");
/**
 * Gives the first row as a plain list of its column values.
 */
const read = (statement: string) => database.prepare(statement).raw().get();

it("writes every value so that the database reads it back", () => {
  const values: [SqlValue, unknown][] = [
    ["O'Neill''s \"pump\"; DROP TABLE Account; --", "O'Neill''s \"pump\"; DROP TABLE Account; --"],
    ["two\nlines, 50 % 🔧 \\", "two\nlines, 50 % 🔧 \\"],
    ["pasted\0 from elsewhere", "pasted from elsewhere"],
    ["", ""],
    [-73.9857, -73.9857],
    [1e21, 1e21],
    [true, "true"],
    [false, "false"],
    [null, null],
    [undefined, null],
  ];
  // The whole list is written at once, so each value becomes one column of a single row.
  expect(read(`SELECT ${sqlLiteral(values.map(([value]) => value))}`)).toEqual(values.map(([, stored]) => stored));
  expect(() => sqlLiteral(Number.NaN)).toThrow("no number");
});

it("fills only the places that are places, and never a value's own question mark", () => {
  // Five of these question marks are places. The others stand in texts, names and comments, and
  // the apostrophe in "don't?" must not open a text.
  const statement = `SELECT ?, 'why? it''s', "a?", \`a?\`, ? IN (?), ? IN (?) /* don't? */ FROM (SELECT 7 AS "a?") -- ?`;
  // Both quoted names read the column that holds 7. Then 'b' is in the list of two, giving 1, and
  // 'c' isn't in the empty one, giving 0.
  expect(read(bindSqlValues(statement, ["what?", "b", ["a", "b"], "c", []]))).toEqual([
    "what?",
    "why? it's",
    7,
    7,
    1,
    0,
  ]);
});

it("refuses values without a place and places without a value", () => {
  expect(() => bindSqlValues("DELETE FROM Account WHERE Id = ?", [])).toThrow("1 places for 0 values");
  expect(() => bindSqlValues("DELETE FROM Account", ["001"])).toThrow("0 places for 1 values");
});
