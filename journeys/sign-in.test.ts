import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Browser, BrowserContext, Page } from "playwright-core";
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it } from "vitest";
import { type Container, type Options, startContainer } from "#container/container";
import { json, ScriptedOrg } from "#container/testing/scripted-org";
import { openBrowser } from "./stage.ts";

const SERVICE = "/services/apexrest/ZAVAZ/klor/MobServiceIntf";

let browser: Browser;
let context: BrowserContext;
let page: Page;
let org: ScriptedOrg;
let container: Container;
let folder: string;
let form: Options["form"];

beforeAll(async () => {
  browser = await openBrowser();
});

afterAll(() => browser.close());

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "sign-in-"));
  org = await ScriptedOrg.start();
  org.answers.set(`${SERVICE}/MetaSyncRequest`, json(200, { values: ["a1G1"] }));
  org.answers.set(`${SERVICE}/getKLORVersion`, json(200, [{ value: "14.20000" }]));
});

afterEach(async () => {
  await stop();
  org.stop();
  await rm(folder, { recursive: true });
});

async function start(): Promise<void> {
  container = await startContainer({
    form,
    org: { address: org.address, clientId: "client" },
    dataFolder: join(folder, "data"),
    open: async () => {},
  });
  context = await browser.newContext();
  page = await context.newPage();
  await page.goto(container.entrance);
}

async function stop(): Promise<void> {
  await context.close();
  await container.stop();
}

/** Signs in from the splash and waits for the running application. */
async function signIn(): Promise<void> {
  await page.getByRole("button", { name: "Sign in" }).click();
  await isRunning();
}

function isRunning(): Promise<unknown> {
  return page.waitForFunction(() => globalThis.KLOR?.getCurrentApplication?.() !== undefined);
}

/** Asks the org as the application's operations do, and answers with the status. */
function askOrg(): Promise<number | undefined> {
  return page.evaluate(async () => {
    const { Facade } = KLOR.Package("com.tarvonel.client.offline.sal.model.nativeservice") as unknown as Requests;
    const request = { uri: "/services/data/v35.0/query?q=x", method: "GET" };
    return (await Facade.createHTTPRequest().execute(request)).status;
  });
}

type Requests = { Facade: typeof import("#modules/com.tarvonel.client.offline.sal.model/src/nativeservice").Facade };

describe.each(["tablet", "phone"] as const)("on a %s", (device) => {
  beforeEach(async () => {
    form = device;
    await start();
  });

  it("the technician signs in once, and works on without a connection", async () => {
    await signIn();
    expect(await askOrg()).toBe(200);

    await stop();
    org.answers.set("/services/oauth2/token", (response) => response.destroy());
    await start();
    await isRunning();
    expect(await askOrg()).toBe(200);
  });

  it("an expired token is renewed in the middle of a request", async () => {
    await signIn();
    org.accessTokens.clear();
    expect(await askOrg()).toBe(200);
    expect(org.seen.filter(({ url }) => url.pathname.endsWith("/token"))).toHaveLength(1);
  });

  it.each([
    ["no answer", (response: import("node:http").ServerResponse) => void response.destroy()],
    [
      "the log-in page of a foreign network",
      (response: import("node:http").ServerResponse) => void response.end("<html>Café"),
    ],
    ["an org in trouble", json(503, { error: "unavailable" })],
  ])("%s on the way never blanks the page, and the sign-in can go on", async (_, answer) => {
    org.answers.set(`${SERVICE}/getKLORVersion`, answer);
    await page.getByRole("button", { name: "Sign in" }).click();
    await page
      .getByRole("alert")
      .filter({ hasText: /check the connection/ })
      .waitFor();
    org.answers.set(`${SERVICE}/getKLORVersion`, json(200, [{ value: "14.20000" }]));
    await signIn();
  });

  it("signing out leaves nothing behind", async () => {
    await signIn();
    await page.evaluate(() => {
      const { Facade } = KLOR.Package("com.tarvonel.client.offline.sal.model.nativeservice") as unknown as Requests;
      void Facade.createSignOutRequest().execute();
    });
    await page.getByRole("button", { name: "Sign in" }).waitFor();
    expect(org.seen.filter(({ url }) => url.pathname.endsWith("/revoke"))).toHaveLength(1);
    await signIn();
  });
});
