// The bare minimum of a download: a page that only sends the requests, and a database that only stores the data.
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { Database } from "#container/database";
import { SERVICE } from "../journeys/device.ts";

const AT_ONCE = 500;
/** Rows in one statement. */
const ROWS = 100;

/** Returns how long it takes to fetch records of an object in a page of the org, one request after the other. */
export function fetchPlainly(page: Page, token: string, object: string, ids: string[]): Promise<number> {
  const questions = Array.from({ length: Math.ceil(ids.length / AT_ONCE) }, (_, at) => ({
    eventName: "TX_FETCH",
    valueMap: [{ key: "TX_OBJECT", value: object, values: ids.slice(at * AT_ONCE, (at + 1) * AT_ONCE) }],
  }));
  return page.evaluate(
    async ({ place, token, questions }) => {
      const headers = { Authorization: `OAuth ${token}` };
      const start = performance.now();
      for (const question of questions) {
        const answer = await fetch(place, { method: "POST", headers, body: JSON.stringify(question) });
        await answer.json();
      }
      return performance.now() - start;
    },
    { place: `${SERVICE}/DataSyncRequest`, token, questions },
  );
}

/** Returns how long it takes to store records, with the fields of the first one. */
export function storePlainly(records: Record<string, unknown>[]): number {
  const folder = mkdtempSync(join(tmpdir(), "plain-"));
  const database = new Database(join(folder, "klor.db"), Buffer.alloc(32, 1), () => {});
  const fields = Object.keys(records[0]!).filter((field) => typeof records[0]![field] !== "object");
  const columns = fields.map((field) => `${field} VARCHAR ${field === "Id" ? "PRIMARY KEY" : ""} COLLATE NOCASE`);
  database.run([{ text: `CREATE TABLE Record (${columns})` }], true);
  const start = performance.now();
  const quote = (value: unknown) => `'${String(value ?? "").replaceAll("'", "''")}'`;
  for (let first = 0; first < records.length; first += ROWS) {
    const rows = records.slice(first, first + ROWS).map((record) => `(${fields.map((field) => quote(record[field]))})`);
    database.run([{ text: `INSERT INTO Record VALUES ${rows}` }], true);
  }
  const time = performance.now() - start;
  database.close();
  rmSync(folder, { recursive: true });
  return time;
}
