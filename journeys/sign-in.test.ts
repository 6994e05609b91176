import { mkdtemp, rm } from "node:fs/promises";
import type { ServerResponse } from "node:http";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Browser, BrowserContext, Page } from "playwright-core";
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it } from "vitest";
import { type Container, type Options, startContainer } from "#container/container";
import { json, ScriptedOrg } from "#container/testing/scripted-org";
import { openBrowser } from "./stage.ts";

const SERVICE = "/services/apexrest/ZAVAZ/klor/MobServiceIntf";

/** What stands between a technician and the org. */
const BAD_NETWORKS: { name: string; answer: (response: ServerResponse) => void }[] = [
  { name: "no answer", answer: (response) => response.destroy() },
  { name: "the log-in page of a foreign network", answer: (response) => response.end("<html>Café") },
  { name: "a proxy that lets nothing through", answer: (response) => response.writeHead(403).end("<html>Blocked") },
  { name: "an org in trouble", answer: (response) => response.writeHead(503).end('{"error":"unavailable"}') },
];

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
    webFolder: join(process.env["DIST"] ?? "dist", "web"),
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

function isTold(what: RegExp): Promise<void> {
  return page.getByRole("alert").filter({ hasText: what }).waitFor();
}

type Requests = { Facade: typeof import("#modules/com.tarvonel.client.offline.sal.model/src/nativeservice").Facade };

describe.each(["tablet", "phone"] as const)("on a %s", (device) => {
  beforeEach(async () => {
    form = device;
    await start();
  });

  it("an expired token is renewed in the middle of a request", async () => {
    await signIn();
    org.accessTokens.clear();
    expect(await askOrg()).toBe(200);
    expect(org.seen.filter(({ url }) => url.searchParams.get("refresh_token") === "refresh-1")).toHaveLength(1);
  });

  it.each(BAD_NETWORKS)("$name never ends a session, neither at work nor at the next start", async ({ answer }) => {
    await signIn();
    org.accessTokens.clear();
    org.answers.set("/services/oauth2/token", answer);
    await expect(askOrg()).rejects.toThrow("SESSION_EXPIRED");

    await stop();
    await start();
    await isRunning();
    org.answers.delete("/services/oauth2/token");
    expect(await askOrg()).toBe(200);
  });

  it.each(BAD_NETWORKS)(
    "$name on the way to a session is told, and the sign-in goes on from there",
    async ({ answer }) => {
      org.answers.set("/services/oauth2/token", answer);
      await page.getByRole("button", { name: "Sign in" }).click();
      await isTold(/login server does not answer/);
      org.answers.delete("/services/oauth2/token");

      org.answers.set(`${SERVICE}/getKLORVersion`, answer);
      await page.getByRole("button", { name: "Sign in" }).click();
      await isTold(/check the connection and sign in again/);
      org.answers.set(`${SERVICE}/getKLORVersion`, json(200, [{ value: "14.20000" }]));
      await signIn();
    },
  );

  it("a sign-in that no longer holds begins anew on the login page", async () => {
    org.accessTokens.clear();
    await page.getByRole("button", { name: "Sign in" }).click();
    await isTold(/sign in again/);
    org.accessTokens.add("access-1");
    await signIn();
  });

  it("a login server that keeps the start waiting leaves no blank page", async () => {
    await signIn();
    await stop();
    org.answers.set("/services/oauth2/token", () => {});
    await start();
    await isTold(/Connecting/);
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
