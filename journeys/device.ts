import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { fileURLToPath } from "node:url";
import type { Browser, BrowserContext, FrameLocator, Page } from "playwright-core";
import { type Container, startContainer } from "#container/container";
import { json, ScriptedOrg } from "#container/testing/scripted-org";
import type { LoadVersion } from "#lib/core";
import { openPage } from "./browser.ts";
import { tapAsPeopleDo } from "./finger.ts";

/** The application as it was built. */
export const WEB = resolve(process.env["DIST"] ?? "dist", "web");
export const SERVICE = "/services/apexrest/ZAVAZ/klor/MobServiceIntf";

/** Milliseconds. A first sync takes seconds, but many times longer beside others on a busy machine. */
const FIRST_SYNC = 300_000;
/** Milliseconds. Anything that takes longer than this hangs. */
const PATIENCE = 60_000;

/** Width and height. First comes the way in which technicians mostly hold the device, then other devices and orientations. */
const SCREENS = {
  phone: [
    [390, 844],
    [360, 640],
    [844, 390],
  ],
  tablet: [
    [1180, 820],
    [820, 1180],
  ],
  laptop: [
    [1280, 720],
    [960, 1040],
  ],
} as const;

/** How scripts of the page reach the container's requests. */
export type Requests = {
  Facade: typeof import("#modules/com.tarvonel.client.offline.sal.model/src/nativeservice").Facade;
};

/** A phone, tablet or laptop as the technician uses it. Its data survives while it is off. */
export class Device {
  page!: Page;
  container!: Container;
  /** Files and links that the device was asked to show. */
  readonly opened: string[] = [];
  #context!: BrowserContext;
  readonly #folder = mkdtempSync(join(tmpdir(), "device-"));

  constructor(
    private readonly browser: Browser,
    readonly form: "phone" | "tablet" | "laptop",
    private readonly org: string,
    /** How the device writes dates and numbers. */
    private readonly locale = "en-US",
  ) {}

  /** `prepare` can change the page before it opens. */
  async start(prepare?: (page: Page) => Promise<unknown>): Promise<void> {
    this.container = await startContainer({
      form: this.form,
      org: { address: this.org, clientId: "field-service" },
      mapScript: { address: `${this.org}/maps/script`, clientId: "field-service" },
      dataFolder: join(this.#folder, "data"),
      webFolder: WEB,
      open: async (place) => void this.opened.push(place),
    });
    const [width, height] = SCREENS[this.form][0];
    // the demonstration's times are in its customers' zone
    const timezoneId = "Europe/Berlin";
    const { locale } = this;
    this.#context = await this.browser.newContext({ hasTouch: true, locale, timezoneId, viewport: { width, height } });
    this.#context.setDefaultTimeout(PATIENCE);
    this.page = await openPage(this.#context);
    tapAsPeopleDo(this.page);
    const version = process.env["LOAD_VERSION"];
    if (version) await chooseScripts(this.page, version as LoadVersion);
    await prepare?.(this.page);
    // opened as a file, it would get a process of its own, which is gone again at once
    await this.page.setContent(readFileSync(fileURLToPath(this.container.entrance), "utf8"));
  }

  /** Turns the device, or gives it a screen of another size; 0 is the usual screen. */
  async turn(screen: number): Promise<void> {
    const screens = SCREENS[this.form];
    const [width, height] = screens[screen % screens.length]!;
    await this.page.setViewportSize({ width, height });
  }

  async stop(): Promise<void> {
    await this.#context.close();
    await this.container.stop();
  }

  /** Stops the container while the page is open, and waits until the page says so. */
  async loseContainer(): Promise<void> {
    await this.container.stop();
    await this.page.getByText("The application has stopped").waitFor();
    await this.#context.close();
  }

  async throwAway(): Promise<void> {
    await this.stop();
    rmSync(this.#folder, { recursive: true });
  }

  tapSignIn(): Promise<void> {
    return this.page.getByRole("button", { name: "Sign in" }).click();
  }

  /** Signs in on the login page of the demonstration org. */
  async signIn(username = "tech@demo.example"): Promise<void> {
    if (this.form !== "laptop") await this.tapSignIn();
    await this.page.getByLabel("Username").fill(username);
    await this.page.getByLabel("Password").fill("demo");
    await this.tapSignIn();
    await this.waitUntilRunning();
  }

  async waitUntilRunning(): Promise<void> {
    await this.page.waitForFunction(() => globalThis.KLOR?.getCurrentApplication?.() !== undefined);
  }

  signOut(): Promise<void> {
    if (this.form === "laptop") return this.container.signOut();
    return this.page.evaluate(() => {
      const { Facade } = KLOR.Package("com.tarvonel.client.offline.sal.model.nativeservice") as unknown as Requests;
      void Facade.createSignOutRequest().execute();
    });
  }

  /** Waits until the first sync is over, and no other one is running. */
  async waitUntilSynced(): Promise<void> {
    await this.waitUntilRunning();
    const isFilled = () => {
      const console = KLOR.getCurrentApplication() as { getUserInfo?(): { UserId?: string } } | undefined;
      const manager = KLOR.getClient().getServiceInstance("com.tarvonel.client.syncmanager");
      return Boolean(console?.getUserInfo?.().UserId) && !manager?.getIsRunning();
    };
    await this.page.waitForFunction(isFilled, undefined, { timeout: FIRST_SYNC });
  }

  /** Waits until the start screen has replaced the first sync. Anything opened before that would disappear with the sync. */
  async waitUntilReady(): Promise<void> {
    await this.waitUntilSynced();
    await this.page.waitForFunction(() => {
      const shown = KLOR.getClient().getServiceInstance("com.tarvonel.client.statemanager")?.getState()?.app;
      return shown !== undefined && shown !== "initialsyncui";
    });
  }

  /** Cuts or restores the connection of a phone or tablet, and waits until the page has noticed. */
  async setNetwork(isOn: boolean): Promise<void> {
    this.container.switches.noNetwork = !isOn;
    await this.page.waitForFunction((isOn) => (nativeBridge.connection !== "none") === isOn, isOn);
  }

  /** Presses the device's back key. */
  pressBack(): Promise<void> {
    return this.page.evaluate(() => void document.dispatchEvent(new Event("backbutton")));
  }

  showRecord(key: string): Promise<void> {
    return this.page.evaluate((key) => {
      void KLOR.getClient().getServiceInstance("com.tarvonel.client.platformspecifics")!.showRecord({ key });
    }, key);
  }

  /** The explorer that runs inside the application's window. */
  get explorer(): FrameLocator {
    return this.page.frameLocator("iframe[name=GearlensWindow]");
  }

  /** Leaves the explorer in the application's window, if it is open. */
  async leaveExplorer(): Promise<void> {
    const back = this.page.getByRole("button", { name: "Back", exact: true }).last();
    if (await this.explorer.locator("body").count()) await back.click();
  }

  /** Opens the laptop's separate explorer. Unless another page is given, it replaces the application. */
  async openOwnExplorer(page = this.page): Promise<void> {
    this.container.switches.hasExplorer = true;
    await page.goto(`${this.container.entrance}#asterwell-index.html`);
  }

  /** Opens a work order, "WO-00006" for 6, and then a step of its menu. */
  async takeStep(order: number, step: string): Promise<void> {
    const { page } = this;
    const visible = (name: string) => page.getByRole("button", { name, exact: true }).filter({ visible: true });
    const key = `a0W${String(order).padStart(12, "0")}EAA`;
    await this.showRecord(key);
    const name = page.getByText(`WO-${String(order).padStart(5, "0")}`, { exact: true }).filter({ visible: true });
    await name.first().waitFor();
    await page.locator(".dpx-console-titlebar").getByRole("button", { name: "Actions" }).tap();
    await visible(step).tap();
  }

  /** Confirms the warnings that have stopped a save. */
  async confirmWarnings(): Promise<void> {
    const { page } = this;
    await page.locator(".dpx-issues[role=button]").filter({ visible: true }).tap();
    await page.locator(".dpx-issue").filter({ visible: true }).first().waitFor();
    for (const box of await page.getByRole("checkbox", { name: "Confirm" }).all()) await box.tap();
    await page.locator(".dpx-issue").first().waitFor({ state: "hidden" });
  }

  /** What was typed and not saved, as the device keeps it. */
  readDrafts(): Promise<string> {
    return this.page.evaluate(async () => {
      const query = "SELECT value FROM ClientCache WHERE key LIKE 'DRAFT.%'";
      return JSON.stringify(await com.tarvonel.client.offline.sal.model.utils.execQuery({ query }));
    });
  }

  /** Runs a sync as the schedule or a save would start it. */
  sync(type: "ONECALLSYNC" | "AGGRESSIVE" | "PURGE" | "CONFIG" = "ONECALLSYNC"): Promise<void> {
    return this.page.evaluate(async (type) => {
      const manager = KLOR.getClient().getServiceInstance("com.tarvonel.client.syncmanager")!;
      let run = manager.startSync({ type });
      while (!run) {
        // another sync has started by itself: wait for it first
        await new Promise((resolve) => setTimeout(resolve, 100));
        run = manager.startSync({ type });
      }
      await new Promise((resolve) => run.bind("SYNC_STOPPED", resolve));
    }, type);
  }

  /** Saves a work order as screens do, without starting a sync. */
  editOrder(name: string, field: string, value: string): Promise<void> {
    return this.page.evaluate(
      async ([name, field, value]) => {
        const { Data, SyncData, execQuery } = com.tarvonel.client.offline.sal.model.utils;
        const query = `SELECT Id FROM ZAVAZ__Service_Order__c WHERE Name = '${name}'`;
        const [row] = await execQuery({ query });
        const order = await Data.getRecord({ Id: String(row!["Id"]) });
        order.setValue(field, value);
        const { change } = await order.writeRecord();
        await SyncData.writeSyncRecords({ updateRecords: [change!] });
      },
      [name, field, value] as const,
    );
  }

  /** Waits for a message that tells the technician what is going on. */
  waitForAlert(what: RegExp): Promise<void> {
    return this.page.getByRole("alert").filter({ hasText: what }).waitFor();
  }

  /** Waits for a short notice. It goes by itself, sooner than a busy machine may look, but its text stays until the next one. */
  waitForNotice(text: string | RegExp): Promise<void> {
    return this.page.getByText(text).first().waitFor({ state: "attached" });
  }

  /** Waits for the sync that follows each start: its notices would replace those that a test waits for. */
  waitForSyncOfStart(): Promise<void> {
    return this.waitForNotice(/^(Data sync completed successfully|Refreshing view)$/);
  }
}

/** Makes the page load this form of the scripts, instead of the one that it would choose. */
export function chooseScripts(page: Page, version: LoadVersion): Promise<unknown> {
  return page.addInitScript((version) => {
    Object.defineProperty(globalThis, "__KLOR_LOAD_VERSION__", { get: () => version, set() {} });
  }, version);
}

/** Starts an org that signs one technician in without a login page. A test can script its other answers. */
export async function openOrg(): Promise<ScriptedOrg> {
  const org = await ScriptedOrg.start();
  org.answers.set(`${SERVICE}/MetaSyncRequest`, json(200, { values: ["a1G1"] }));
  org.answers.set(`${SERVICE}/getKLORVersion`, (...exchange) => {
    const isTyped = exchange[1].headers["content-type"] === "application/json"; // even without a body
    json(isTyped ? 200 : 415, [{ value: "14.20000" }])(...exchange);
  });
  return org;
}
