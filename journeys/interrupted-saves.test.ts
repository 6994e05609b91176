// takes a minute or more
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtemp, readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import type { Browser, Page, Route } from "playwright-core";
import { afterAll, beforeAll, expect, it } from "vitest";
import { ScriptedOrg } from "#container/testing/scripted-org";
import "#lib/framework";
import { emptyDevice } from "#modules/com.tarvonel.client.offline.sal.model/src/testing/empty-device";
import { openBrowser } from "./browser.ts";

/**
 * resolve turns a relative DIST into an absolute path. Both the container's start script and the
 * configuration served to the page are read from there.
 */
const DIST = resolve(process.env["DIST"] ?? "dist");
const ORDER = "a0W000000000001AAA";

/** Several technicians work at the same time, and each loses the container again and again. */
const TECHNICIANS = 5;
const KILLS = 4;

/** Texts that people, or attackers, type into a field. */
const ODD = '\'); DROP TABLE ClientSyncLog; -- "{{Id}}" $& \\ \r\n\t🔧 שלום \u2028';

let browser: Browser;

beforeAll(async () => {
  browser = await openBrowser();
});

afterAll(() => browser.close());

/**
 * Resolves with the address in the container's first output. The same data folder at each start
 * lets a new container find what the killed one left on disk.
 */
async function startContainer(
  org: ScriptedOrg,
  dataFolder: string,
): Promise<{ entrance: string; process: ChildProcess }> {
  const env = { ...process.env, ORG_ADDRESS: `${org.address}/`, PORT: "0", DATA_FOLDER: dataFolder };
  const container = spawn(process.execPath, [join(DIST, "platform/start.js")], {
    env,
    stdio: ["ignore", "pipe", "inherit"],
  });
  // Whichever comes first settles the promise: output or an early exit. The exit after a later
  // SIGKILL rejects it once more, which has no effect on a settled promise.
  const line = await new Promise((resolve, reject) => {
    container.stdout!.once("data", resolve);
    container.once("exit", () => reject(new Error("The container did not start")));
  });
  return { entrance: /file:\S+/.exec(String(line))![0], process: container };
}

/** Opens the application, which recovers from the last interruption. */
async function open(page: Page, entrance: string): Promise<void> {
  await page.goto(entrance);
  await waitUntilRunning(page);
}

const DATA_MODULES = ["runtime", "data", "sal", "mvc", "offline.sal.model", "native.laptop"];

/** Loads the application without its console, so that no sync runs during the saves. */
async function leaveOutConsole(route: Route): Promise<void> {
  const file = await readFile(join(DIST, "web/dpxconsole-offline-config.json"), "utf8");
  const { modules, ...configuration } = JSON.parse(file);
  // With its prefix removed, com.tarvonel.client.sal becomes "sal" and stays, while
  // com.tarvonel.client.sync becomes "sync", which is not listed and goes.
  const core = modules.filter(({ id }: { id: string }) =>
    DATA_MODULES.includes(id.replace("com.tarvonel.client.", "")),
  );
  configuration["app-config"]["application-id"] = "application";
  const application = { id: "com.tarvonel.client.app", codebase: "modules", version: "1.0.0" };
  await route.fulfill({ json: { ...configuration, modules: [...core, application] } });
}

function waitUntilRunning(page: Page): Promise<unknown> {
  return page.waitForFunction(() => globalThis.KLOR?.getCurrentApplication?.() !== undefined);
}

async function prepare(page: Page): Promise<void> {
  // Rome is the value before any save, which work() also assumes when the change log is empty.
  const order = `INSERT INTO ZAVAZ__Service_Order__c (Id, IsDeleted, ZAVAZ__City__c) VALUES ('${ORDER}', 'false', 'Rome')`;
  await page.evaluate(
    (queryArray) => com.tarvonel.client.offline.sal.model.utils.execQuery({ queryArray }),
    [...emptyDevice().map(String), order],
  );
  await page.reload();
  await waitUntilRunning(page);
}

/** Saves one change after the other, each with its row in the change log, until the container dies. */
function saveForEver(page: Page, name: string): Promise<void> {
  return page.evaluate(
    async ([id, name]) => {
      const { Data, SyncData } = com.tarvonel.client.offline.sal.model.utils;
      // Nothing in the loop ends it: it stops when a call fails or the page is left. In round 2
      // the third save writes "3.2" followed by ODD, so no two saves of a technician are alike.
      for (let count = 1; ; count++) {
        const order = await Data.getRecord({ Id: id! });
        order.setValue("City", `${count}.${name}`);
        // Record and log row are written by two calls, and a kill between them must not separate
        // the two. The title changes only when both are done.
        const { change } = await order.writeRecord();
        await SyncData.writeSyncRecords({ updateRecords: [change!] });
        document.title = `${count} saves`;
      }
    },
    [ORDER, name],
  );
}

/** The stored record, and what the change log would send to the org. */
async function stateOf(page: Page): Promise<{ stored: unknown; logged: unknown; interrupted: number }> {
  return page.evaluate(async () => {
    const { execQuery } = com.tarvonel.client.offline.sal.model.utils;
    const [order] = await execQuery({ query: "SELECT ZAVAZ__City__c AS City FROM ZAVAZ__Service_Order__c" });
    const [row] = await execQuery<{ new_values: string }>({ query: "SELECT new_values FROM ClientSyncLog" });
    const interrupted = await execQuery({ query: "SELECT Id FROM ClientWriteIntent" });
    return {
      stored: order!["City"],
      logged: row && JSON.parse(row.new_values)["ZAVAZ__City__c"],
      interrupted: interrupted.length,
    };
  });
}

async function work(): Promise<Set<unknown>> {
  const dataFolder = await mkdtemp(join(tmpdir(), "saves-"));
  const org = await ScriptedOrg.start();
  const page = await browser.newPage();
  await page.route("**/dpxconsole-offline-config.json", leaveOutConsole);
  const seen = new Set<unknown>();
  // Rounds 0 to 4 each check what the round before left, then save and kill again. Round 0 sees
  // Rome and the other four a new value each, which makes the 5 distinct values that the test
  // expects.
  for (let kill = 0; kill <= KILLS; kill++) {
    const container = await startContainer(org, dataFolder);
    await open(page, container.entrance);
    if (kill === 0) await prepare(page);
    const { stored, logged, interrupted } = await stateOf(page);
    // After opening, the log must name the stored city, and no write intent may be left over.
    expect([logged ?? "Rome", interrupted]).toEqual([stored, 0]);
    if (stored !== "Rome") expect(stored).toContain(ODD);
    seen.add(stored);

    // The catch is attached at once, because the kill can make this promise fail while nobody
    // awaits it yet.
    const end = saveForEver(page, `${kill}${ODD}`).catch(() => {});
    await page.waitForFunction(() => document.title.endsWith("saves"));
    // A pause of up to 150 ms lets the kill fall at different moments of a save.
    await new Promise((pause) => setTimeout(pause, Math.random() * 150));
    container.process.kill("SIGKILL");
    // The next container uses the same folder, so this one must be gone first.
    await once(container.process, "exit");
    // Leaving the page ends a save that still waits for the dead container; otherwise the next
    // line might never return.
    await page.goto("about:blank");
    await end;
  }
  await page.context().close();
  org.stop();
  await rm(dataFolder, { recursive: true });
  return seen;
}

it("keeps every record and its change log together, whenever the container dies", async () => {
  const seen = await Promise.all(Array.from({ length: TECHNICIANS }, work));
  expect(seen.map(({ size }) => size)).toEqual(seen.map(() => KILLS + 1)); // something was saved in each round
});
