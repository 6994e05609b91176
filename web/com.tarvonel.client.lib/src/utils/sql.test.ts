/*
 * Checks the text that the `sql` tag builds: plain values get quoted, while nested pieces, names
 * and joined conditions go in unchanged.
 */
import { createContext, runInContext } from "node:vm";
import { expect, it } from "vitest";
import { joined, type Sql, sql, sqlName } from "./sql.ts";

it("writes values as values, and pieces of SQL as they are", () => {
  const isIn = (city: string) => sql`City = ${city}`;
  const conditions = [isIn("Cap d'Agde"), sql`Id IN (${["1", "2"]})`, sql`${sqlName("odd ` name")} IS ${null}`];
  expect(String(sql`SELECT ${["Id", "City"].map(sqlName)} FROM Account WHERE ${joined(conditions, " AND ")}`)).toBe(
    "SELECT `Id`, `City` FROM Account WHERE City = 'Cap d''Agde' AND Id IN ('1', '2') AND `odd `` name` IS NULL",
  );
});

it("takes SQL from another window, whose class is another one", () => {
  // A new context has its own `String`, so `instanceof` would fail here; the piece is recognized
  // by its built-in tag instead.
  const others = runInContext("new String(`City = 'Kiel'`)", createContext()) as Sql;
  expect(String(sql`SELECT 1 WHERE ${others}`)).toBe("SELECT 1 WHERE City = 'Kiel'");
});
