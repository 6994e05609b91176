/*
 * Times a query of 10,000 rows from a page through the container, and divides this by the time of
 * the same query on a database that is open in this process. The container serves a copy of the
 * built web folder, in which a bare page that only offers `sql` takes the place of the usual one.
 * The same two statements fill both databases, so both have the same rows to read. Each round
 * times one read of either side, and the median of the rounds' ratios is reported.
 */
import { cp, mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import Sqlite from "better-sqlite3-multiple-ciphers";
import type { Page } from "playwright-core";
import { startContainer } from "#container/container";
import { ScriptedOrg } from "#container/testing/scripted-org";
import { openBrowser, openPage } from "../journeys/browser.ts";
import type { Measurement } from "./bench.ts";
import { median } from "./median.ts";

const COLUMNS = Array.from({ length: 12 }, (_, number) => `Column_${number}__c`);
const CREATE = `CREATE TABLE Work_Order (${COLUMNS.map((name) => `${name} VARCHAR COLLATE NOCASE`)})`;
/**
 * Counts from 1 to 10,000, so the first row starts with 'Column_0__c of 1'. throughBridge expects
 * exactly this number of rows.
 */
const FILL = `INSERT INTO Work_Order
  WITH RECURSIVE row(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM row WHERE n < 10000)
  SELECT ${COLUMNS.map((name) => `'${name} of ' || n`)} FROM row`;
const SELECT = "SELECT * FROM Work_Order";

const PAGE = `<!doctype html><meta charset="utf-8"><title>Bridge</title>
  <script src="external.js"></script>
  <script type="module">
    import "./modules/com.tarvonel.client.native.laptop/src/module-min.js";
    const { Facade } = KLOR.Package("com.tarvonel.client.offline.sal.model.nativeservice");
    globalThis.sql = (request) => Facade.createSQLRequest().execute(request);
  </script><body>`;

/** Reads 10,000 rows from the database into the page as objects, compared with the same statement in the database alone. */
export async function measureBridge(): Promise<Measurement[]> {
  const folder = await mkdtemp(join(tmpdir(), "bridge-"));
  const org = await ScriptedOrg.start();
  const browser = await openBrowser();
  const webFolder = join(folder, "web");
  // A copy, because the next step overwrites a page in it and dist/web has to stay as it was
  // built.
  await cp(resolve("dist/web"), webFolder, { recursive: true });
  await writeFile(join(webFolder, "offline-index.html"), PAGE);
  const options = { org: { address: org.address, clientId: "bench" }, dataFolder: join(folder, "data"), webFolder };
  const container = await startContainer(options);
  try {
    const page = await openPage(browser);
    await page.goto(container.entrance);
    // The page sets `sql` in the last line of its module script, so once it is there, the modules
    // before it have loaded.
    await page.waitForFunction(() => "sql" in globalThis);
    await page.evaluate((queryArray) => sql({ queryArray }), [CREATE, FILL]);
    // Opened and filled once, outside the clock. What is timed later is preparing the statement
    // and reading all rows.
    const alone = openAlone(join(folder, "alone.db"));
    // in turn, since a busy machine slows both
    const ratio = await median(15, async () => (await throughBridge(page)) / timeOf(alone));
    return [{ name: "10,000 rows through the bridge against the database alone", ratio, goal: 3 }];
  } finally {
    await browser.close();
    await container.stop();
    org.stop();
    // Last, since the container's data and web folders are inside this one.
    await rm(folder, { recursive: true });
  }
}

/**
 * Only a type for the function that PAGE puts on globalThis, so that code meant for the page can
 * call it.
 */
declare global {
  function sql(request: { query?: string; queryArray?: string[] }): Promise<{ data: unknown[] }>;
}

function throughBridge(page: Page): Promise<number> {
  // The clock runs inside the page, and only the number comes back. Neither Playwright's call nor
  // a transfer of the rows to this process is counted.
  return page.evaluate(async (query) => {
    const start = performance.now();
    const { data } = await sql({ query });
    if (data.length !== 10_000) throw new Error("Rows were lost");
    return performance.now() - start;
  }, SELECT);
}

/** Opens a database of the same kind, also encrypted, with the same rows. */
function openAlone(file: string): () => unknown[] {
  const database = new Sqlite(file);
  // The key has to be set before the first table is written, or the file would not be encrypted
  // with it.
  database.pragma("key = 'alone'");
  // A negative size is in KiB, so this allows about 1 GB, and the rows stay in memory between
  // rounds.
  database.pragma("cache_size = -1000000");
  database.exec(CREATE);
  database.exec(FILL);
  return () => database.prepare(SELECT).all();
}

/**
 * Only for synchronous work. Of a promise it would time no more than its creation.
 */
function timeOf(work: () => unknown): number {
  const start = performance.now();
  work();
  return performance.now() - start;
}
