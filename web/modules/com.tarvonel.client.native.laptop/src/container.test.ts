/*
 * Runs the command client in a page of the laptop stage, where the stage's container answers it.
 * The setup bundles the client into a script that defines the global `commandClient`, and adds it
 * to the page once that has loaded. Functions given to `evaluate` run inside the page, so they can
 * use that global and their own variables but nothing else from here, and what they return must
 * survive being copied out. The tests share one stage; the last one stops its container, so it has
 * to stay last.
 */
import { resolve } from "node:path";
import { build, type Rolldown } from "vite";
import { afterAll, beforeAll, expect, it } from "vitest";
import { Stage } from "#container/testing/stage";
import type { Sql } from "#lib/utils/sql";

declare global {
  /** The command client, as the page under test has loaded it. */
  var commandClient: typeof import("#modules/com.tarvonel.client.native.laptop/src/testing/page");
}

const stage = new Stage("laptop");

beforeAll(async () => {
  // Started but not awaited yet, so the build runs while the stage opens.
  const script = buildClient();
  await stage.open();
  // A script added before this page has loaded would be lost with the page it was added to.
  await stage.page.waitForURL(/offline-index/);
  await stage.page.addScriptTag({ content: await script });
});

afterAll(() => stage.close());

async function buildClient(): Promise<string> {
  const entry = resolve("web/modules/com.tarvonel.client.native.laptop/src/testing/page.ts");
  // Nothing is written to disk; the result comes back as a list with one entry per format. The
  // `iife` format assigns the exports to the global given by `name`, which must match the
  // declaration above.
  const [result] = (await build({
    configFile: false,
    publicDir: false,
    logLevel: "error",
    build: { write: false, lib: { entry, formats: ["iife"], name: "commandClient" } },
  })) as Rolldown.RolldownOutput[];
  return result!.output[0].code;
}

it("carries long texts there and back as they are", async () => {
  const isSame = await stage.page.evaluate(async () => {
    const { Facade, sql } = commandClient;
    const run = (query: Sql, ...queryBinds: string[]) => Facade.createSQLRequest().execute({ query, queryBinds });
    // Five characters repeated 50,000 times make 250,000. Escaping the line break and the
    // backslash for JSON raises that to at least 350,000, so the command needs several pages.
    const text = "🔧'\n\\".repeat(50_000);
    await run(sql`CREATE TABLE Note (Text)`);
    await run(sql`INSERT INTO Note VALUES (?)`, text);
    const { data } = await run(sql`SELECT Text FROM Note`);
    // Compared inside the page, so the long text doesn't have to travel to the test as well.
    return data.length === 1 && data[0]?.["Text"] === text;
  });
  expect(isSame).toBe(true);
});

it("writes nothing where somebody has written since", async () => {
  const outcome = await stage.page.evaluate(async () => {
    const { Facade, sql } = commandClient;
    const run = (queryArray: Sql[], writesBefore?: number) =>
      Facade.createSQLRequest().execute({ queryArray, writesBefore });
    await run([sql`CREATE TABLE Part (Id)`, sql`INSERT INTO Part VALUES (1)`]);
    // Claims that there were no writes before, although the call above has just made some, so the
    // container refuses it.
    const late = run([sql`DELETE FROM Part`], 0);
    // `Promise.resolve` makes a full promise of the request, and `String` turns the error into
    // text that can leave the page.
    return Promise.resolve(late).catch(String);
  });
  expect(outcome).toContain("Somebody has written since");
});

it("gives each answer to its own question, and a failure to who awaits it", async () => {
  const heard = await stage.page.evaluate(async () => {
    const { createConnectivityRequest, createFileRequest, createSQLRequest } = commandClient.Facade;
    const heard: unknown[] = [];
    // Notes a failure as text instead of passing it on, so `Promise.all` waits for all three.
    const hear = async (request: PromiseLike<{ data: unknown }>) => {
      try {
        heard.push((await request).data);
      } catch (error) {
        heard.push(String(error));
      }
    };
    await Promise.all([
      hear(createConnectivityRequest().execute({ delay: 500 })),
      hear(createSQLRequest().execute({ query: commandClient.sql`SELECT 1 AS n` })),
      hear(createFileRequest().execute({ operation: "READ", file: "{DownloadDirectory}/missing" })),
    ]);
    return heard;
  });
  // The delayed question was asked first but is answered last. The other two may come in either
  // order, hence the looser check below.
  expect(heard.pop()).toBe("true");
  expect(heard).toEqual(expect.arrayContaining([[{ n: 1 }], "Error: File Not Found"]));
});

it("uncovers the screen that waits for a handler that fails, however the handler was bound", async () => {
  const heard = await stage.page.evaluate(async () => {
    const heard: string[] = [];
    // Counts the covers on the current view, and a handled failure should lift one of them.
    let covers = 0;
    const view = { isApplicationBlocked: () => covers > 0, unblockApplication: () => covers--, done() {} };
    const application = Object.assign(new commandClient.AbstractApplication(), { getCurrentView: () => view });
    commandClient.AbstractApplication.currentApp = application;
    commandClient.catchFailures();

    const fail = () => {
      throw new Error("no such field");
    };
    const ask = () => commandClient.Facade.createSQLRequest();
    const ways: Record<string, () => void> = {
      "a callback of the answer": () => {
        const request = ask();
        request.bind("REQUEST_COMPLETED", () => void heard.push("told"));
        request.execute({ query: commandClient.sql`SELECT 1` }).done(fail);
      },
      "straight-line code": async () => {
        await ask().execute({ query: commandClient.sql`SELECT 1` });
        fail();
      },
      "both at once, for one of two covers": async () => {
        // The failure passes through both a callback and an await, but it must be counted once. Of
        // two covers one remains.
        covers = 2;
        await ask().execute({ query: commandClient.sql`SELECT 1` }).then(fail);
      },
      "an object's handler": () => {
        const request = ask();
        request.bind("REQUEST_COMPLETED", fail, {});
        request.execute({ query: commandClient.sql`SELECT 1` });
      },
    };
    for (const [name, go] of Object.entries(ways)) {
      covers = 1;
      go();
      // Waits up to a second for the cover to go. The case with two covers uses all of that time,
      // since one cover stays.
      for (let wait = 0; covers && wait < 100; wait++) await new Promise((next) => setTimeout(next, 10));
      heard.push(`${name}: ${covers}`);
    }
    return heard;
  });
  expect(heard).toEqual([
    "told",
    "a callback of the answer: 0",
    "straight-line code: 0",
    "both at once, for one of two covers: 1",
    "an object's handler: 0",
  ]);
});

it("leaves a screen covered that waits for events, whatever fails meanwhile, but no other one", async () => {
  const covers = await stage.page.evaluate(async () => {
    const covers = { waiting: 1, next: 1 };
    const viewOf = (name: keyof typeof covers) => ({
      isApplicationBlocked: () => covers[name] > 0,
      unblockApplication: () => covers[name]--,
      done() {},
    });
    const [waiting, next] = [viewOf("waiting"), viewOf("next")];
    let view = waiting;
    const application = Object.assign(new commandClient.AbstractApplication(), { getCurrentView: () => view });
    commandClient.AbstractApplication.currentApp = application;
    commandClient.catchFailures();
    // The promise never settles, so the view that is current now stays covered for good.
    void commandClient.keepCovered(new Promise(() => {}));
    // The loop assigns to the variable that `getCurrentView` reads, so each round makes another
    // view the current one.
    for (view of [waiting, next]) {
      setTimeout(() => {
        throw new Error("no such field");
      });
      // Gives the failure time to be handled before the view changes, or it would count for the
      // wrong one.
      await new Promise((pass) => setTimeout(pass, 50));
    }
    return covers;
  });
  expect(covers).toEqual({ waiting: 1, next: 0 });
});

it("tells the technician in the language of the device when the container dies in the middle", async () => {
  // The long delay keeps the command open while the container stops. `void` lets `evaluate` return
  // without waiting for the answer.
  await stage.page.evaluate(() => void commandClient.Facade.createConnectivityRequest().execute({ delay: 60_000 }));
  await stage.container.stop();
  await stage.page.getByText("Die Anwendung wurde beendet. Bitte starten Sie sie noch einmal.").waitFor();
});
