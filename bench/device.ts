import type { Page } from "playwright-core";
import { Database } from "#container/database";
import type { Device } from "../journeys/device.ts";
import { FilledDevice } from "../journeys/filled-device.ts";

/** Measures on the page of a tablet after its first sync, and deletes everything afterwards. */
export function onTablet<Result>(measure: (page: Page) => Promise<Result>): Promise<Result> {
  return onFilledDevice("tablet", ({ page }) => measure(page));
}

/** The same on a phone. */
export function onPhone<Result>(measure: (page: Page) => Promise<Result>): Promise<Result> {
  return onFilledDevice("phone", ({ page }) => measure(page));
}

export async function onFilledDevice<Result>(
  form: "tablet" | "phone",
  measure: (device: Device) => Promise<Result>,
): Promise<Result> {
  const filled = await FilledDevice.start(form);
  try {
    const { device } = filled;
    await device.page.locator(".event-bar").first().waitFor(); // the calendar is there
    return await measure(device);
  } finally {
    await filled.throwAway();
  }
}

/** The database behind a page. Since a page can't be faster than its database alone, the two are compared. */
export async function databaseOf(page: Page): Promise<Database> {
  const { run } = Database.prototype;
  const found = new Promise<Database>((resolve) => {
    Database.prototype.run = function (...statements) {
      resolve(this);
      return run.apply(this, statements);
    };
  });
  await page.evaluate(() => com.tarvonel.client.offline.sal.model.utils.execQuery({ query: "SELECT 1" }));
  Database.prototype.run = run;
  return found;
}

/**
 * Compares the time that some work takes with the database's own time for the statements that it sends. Both are so short that only
 * the sums of many rounds are steady, once browser and database are warm.
 */
export async function againstItsStatements(rounds: number, work: () => Promise<number>): Promise<number> {
  const total = async () => {
    let time = 0;
    for (let round = 0; round < rounds; round++) time += await work();
    return time;
  };
  await total();
  const { run } = Database.prototype;
  let alone = 0;
  Database.prototype.run = function (...statements) {
    const start = performance.now();
    try {
      return run.apply(this, statements);
    } finally {
      alone += performance.now() - start;
    }
  };
  try {
    return (await total()) / alone;
  } finally {
    Database.prototype.run = run;
  }
}

/** Returns how long the database alone takes for the queries of a page. */
export function timeAlone(database: Database, queries: readonly string[]): number {
  const start = performance.now();
  for (const text of queries) {
    try {
      database.read(text);
    } catch {
      // pages also ask for tables that their org doesn't have
    }
  }
  return performance.now() - start;
}
