// takes a minute or more
import { execFile } from "node:child_process";
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { promisify } from "node:util";
import { chromium, type Page, type WebSocketRoute } from "playwright-core";
import { expect, it } from "vitest";
import { startContainer } from "#container/container";
import { findChromium, findWholeBrowser } from "../tools/chromium.mjs";
import { browser, org } from "./demonstration.ts";
import { Device, WEB } from "./device.ts";

/** Makes a page lose patience within seconds, as if nobody had looked at it for a while. */
function hurry(): void {
  // Keeps the real function, since the replacement would otherwise call itself. A wait of 30
  // seconds becomes one of 3.
  const wait = setTimeout;
  globalThis.setTimeout = ((work: () => void, delay = 0) => wait(work, delay / 10)) as typeof setTimeout;
}

it.each(["tablet", "laptop"] as const)("a second window takes the work of a %s over", async (form) => {
  const device = new Device(browser, form, org.address);
  await device.start();
  await device.signIn();
  await device.waitUntilSynced(); // otherwise the technician would have to sign in again
  const first = device.page;
  // The helpers of the device work on device.page, so from here on they act in the second window,
  // while "first" keeps the old one.
  device.page = await first.context().newPage();
  await device.page.goto(device.container.entrance);
  await device.waitUntilRunning();
  await first.getByText("The application goes on in another window").waitFor();

  // Gives the query as source text, so that the same statement can run in either window with
  // another table name.
  const write = (text: string) =>
    `com.tarvonel.client.offline.sal.model.utils.execQuery({ query: "CREATE TABLE ${text} (Id)" })`;
  // Because of void the evaluation returns at once. A window that has lost the work may get no
  // answer to its query, and waiting for it could block the test.
  await first.evaluate(`void ${write("Older")}`);
  await device.page.evaluate(write("Newer"));
  const tables = await device.page.evaluate(() =>
    com.tarvonel.client.offline.sal.model.utils.execQuery({
      query: "SELECT name FROM sqlite_master WHERE name IN ('Older', 'Newer')",
    }),
  );
  // Only the table of the window that has the work was created.
  expect(tables).toEqual([{ name: "Newer" }]);

  // the other window may still show a sync's complaint about the connection
  await first.evaluate(() => void KLOR.Msg.alert({ title: "Connection Error", text: "Please try again later." }));
  await first.evaluate(() => addEventListener("beforeunload", (event) => event.preventDefault())); // as with unsaved changes
  // Playwright dismisses dialogs by itself if nobody listens for them; a listener that does
  // nothing keeps the question open.
  first.on("dialog", () => undefined); // leave the browser's question open
  await first.getByRole("button", { name: "Work here" }).click();
  await device.page.getByText("The application goes on in another window").waitFor();

  await first.waitForFunction("KLOR?.getCurrentApplication()");
  // as if something were being edited
  await first.evaluate(() => addEventListener("interrupt", (event) => event.preventDefault()));
  const left = await first.context().newPage();
  // An init script runs before the scripts of the page, so their timers are shortened from the
  // start.
  await left.addInitScript(hurry);
  await left.goto(device.container.entrance);
  const complaint = left.getByText("The application could not start");
  // The complaint has to be in the document but not in sight, so the wait is for "attached". The
  // two checks below show that the question about the other window is what the technician sees.
  await complaint.waitFor({ state: "attached" });
  expect(await left.getByText("You are editing something in another window").isVisible()).toBe(true);
  expect(await complaint.isVisible()).toBe(false);
  await left.close();
  await device.page.reload();
  await device.page.getByText("You are editing something in another window").waitFor();
  // Awaited this time: the first window still has the work, so its query is answered.
  await first.evaluate(write("Kept"));
  await device.page.getByRole("button", { name: "Work here" }).click();
  await device.waitUntilRunning();
  await device.throwAway();
});

it("goes on when the browser brings back a page that was left for another", async () => {
  // Playwright starts Chromium with the back/forward cache turned off. This can be changed only at
  // launch, so the test needs a browser of its own.
  const ownBrowser = await chromium.launch({
    executablePath: findWholeBrowser(),
    ignoreDefaultArgs: ["--disable-back-forward-cache"],
  });
  const device = new Device(ownBrowser, "phone", org.address);
  await device.start();
  await device.signIn();
  await device.waitUntilReady();
  const { page } = device;
  await page.goto(org.address);
  // A page that returns from the cache doesn't load again, so waiting for its load event could
  // fail.
  await page.goBack({ waitUntil: "commit" });
  await page.waitForURL(/android-index/);
  await device.waitUntilReady();
  expect(await device.readDrafts()).toBe("[]"); // shows that the container answers
  await device.throwAway();
  await ownBrowser.close();
});

/** Hides a page, which a browser puts to sleep after a while. */
function setHidden(page: Page, value: boolean): Promise<void> {
  return page.evaluate((value) => {
    // Puts a property on the document itself, in front of the browser's own. It must be
    // configurable, or the second call could not change it back.
    Object.defineProperty(document, "hidden", { value, configurable: true });
    document.dispatchEvent(new Event(value ? "freeze" : "visibilitychange"));
  }, value);
}

it("goes on when a hidden page wakes that the browser had put to sleep", async () => {
  const device = new Device(browser, "laptop", org.address);
  let line!: WebSocketRoute;
  // Passes the connection on to the container and keeps hold of it. After a reload, "line" is the
  // latest connection, and that is the one to cut.
  const hold = (opened: WebSocketRoute) => {
    opened.connectToServer();
    line = opened;
  };
  /** The page may be gone before the call returns. */
  const cutLine = () => void line.close().catch(() => undefined);
  await device.start();
  await device.signIn();
  await device.waitUntilReady();
  await device.page.routeWebSocket("**/container", hold); // only now, since a first sync takes four times as long through it
  // A route applies to connections that are opened after it was set, so the page has to connect
  // anew.
  await device.page.reload();
  await device.waitUntilReady();
  await device.page.evaluate(() => document.dispatchEvent(new Event("freeze")));
  // The wait begins before the line is cut, or a quick reload could be missed.
  const comesAnew = device.page.waitForEvent("domcontentloaded");
  cutLine();
  await comesAnew;
  await device.waitUntilReady();
  expect(await device.readDrafts()).toBe("[]"); // shows that the container answers

  // Keeps the page that goes to sleep, since device.page is about to become another window.
  const { page } = device;
  await setHidden(page, true);
  cutLine();
  device.page = await page.context().newPage();
  await device.page.goto(device.container.entrance);
  await device.waitUntilRunning();
  await device.signOut();
  await device.page.getByLabel("Username").waitFor();
  // The sleeping page didn't hear of the sign-out, and has to find out when it wakes.
  await setHidden(page, false);
  await page.getByLabel("Username").waitFor();

  device.page = page;
  await device.signIn();
  await device.waitUntilReady(); // and the page is connected
  await setHidden(page, true);
  cutLine();
  // With the container gone, the waking page can't connect again and must say so.
  await device.container.stop();
  await setHidden(page, false);
  await device.page.getByText("The application has stopped").waitFor();
  await device.throwAway();
});

it("says that it has another address to who comes back to a page that has slept since an earlier start", async () => {
  const device = new Device(browser, "phone", org.address);
  await device.start();
  const { page, container } = device;
  await page.getByRole("button", { name: "Sign in" }).waitFor();
  await setHidden(page, true);
  await container.stop();
  const dataFolder = await mkdtemp(join(tmpdir(), "later-"));
  // The later container takes the same port with an empty data folder, so the old page reaches a
  // container that doesn't know it.
  const port = Number(new URL(container.origin).port);
  device.container = await startContainer({
    org: { address: org.address, clientId: "field-service" },
    dataFolder,
    webFolder: WEB,
    port,
  });
  await setHidden(page, false);
  await page.getByText("Please open the page that the latest one has named").waitFor();
  await device.throwAway();
  // Comes after throwAway, since the container works in this folder until then.
  await rm(dataFolder, { recursive: true });
});

it("opens by its address after the browser was closed", async () => {
  const folder = await mkdtemp(join(tmpdir(), "closed-"));
  const container = await startContainer({
    org: { address: org.address, clientId: "field-service" },
    dataFolder: join(folder, "data"),
    webFolder: WEB,
  });
  for (const address of [container.entrance, `${container.origin}/offline-index.html`]) {
    // Both rounds use the same profile, so the second browser finds what the first one stored. The
    // first must be closed by then, as a profile serves one browser at a time.
    const context = await chromium.launchPersistentContext(join(folder, "profile"), { executablePath: findChromium() });
    const page = await context.newPage();
    await page.goto(address);
    await page.getByLabel("Username").waitFor(); // nobody is signed in
    await context.close();
  }
  await container.stop();
  await rm(folder, { recursive: true });
});

it("says what is missing where the browser may store nothing", async () => {
  const device = new Device(browser, "laptop", org.address);
  // A document can't be cloned, so each access to localStorage throws a DOMException, as it does
  // in a browser that denies storage.
  const forbid = () => Object.defineProperty(window, "localStorage", { get: () => structuredClone(document) });
  await device.start((page) => page.addInitScript(forbid));
  await device.page.getByText("Please allow it cookies").waitFor();
  await device.throwAway();
});

it("a second start leads to the container that runs", async () => {
  const folder = await mkdtemp(join(tmpdir(), "start-"));
  const dataFolder = join(folder, "data");
  const container = await startContainer({
    org: { address: org.address, clientId: "field-service" },
    dataFolder,
    webFolder: WEB,
  });
  const program = resolve(WEB, "../platform/start.js");
  // Resolves when the program has ended without an error, so the second start must not keep
  // running beside the first. Both share the data folder, and the address it prints has to be that
  // of the running container.
  const { stdout } = await promisify(execFile)(process.execPath, [program], {
    env: { ...process.env, DATA_FOLDER: dataFolder },
  });
  expect(stdout).toContain(container.entrance);
  await container.stop();
  await rm(folder, { recursive: true });
});
