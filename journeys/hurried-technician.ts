import type { Frame, Page } from "playwright-core";
import { vi } from "vitest";
import type { SyncImpl } from "#modules/com.tarvonel.client.sync/src/synchronizer/sync-impl";
import type { Chance } from "#modules/com.tarvonel.client.sync/src/testing/chance";
import type { Device } from "./device.ts";
import { dragFrom, swipe } from "./finger.ts";

const TYPED = ["Pump", "12.5", "-1", "%", "Kühlraum <b>3</b>", "'; DROP TABLE Account; --"];
const KEYS = ["Enter", "Tab", "Escape", "ArrowDown"];
const ORDERS = [1, 2, 3, 6].map((order) => `a0W${String(order).padStart(12, "0")}EAA`);
/** Buttons that are on every screen, and would lead away from most of them at once. */
const NAVIGATION = /^(Calendar|Search|Create New|Recents|Tasks|Tools|Back|Cancel|No|Scan)$/;
/** Buttons that lead further into the work. */
const WORK = /^(Actions|Save|Submit|OK|\+ (New|Add)|WO-.*|Open tree view)$/;
/** The title of the message after a page has closed with unsaved work. */
const LOST_WORK = "Changes Not Saved";

/**
 * Somebody who taps, types and drags without looking, on a laptop with mouse and keys. Meanwhile the connection comes and goes,
 * the page reloads, the container fails and the device is switched off.
 */
export class HurriedTechnician {
  /** Everything that has happened, to help with finding a fault. */
  readonly diary: string[] = [];
  readonly faults: string[] = [];

  constructor(
    private readonly device: Device,
    private readonly chance: Chance,
    /** The names of buttons that are never tapped. */
    private readonly avoided: RegExp,
  ) {
    this.#listen();
  }

  async work(steps: number): Promise<void> {
    const { device } = this;
    for (let step = 0; step < steps && this.faults.length === 0; step++) {
      await this.#step().catch((error) => {
        if (!/context was destroyed|Frame was detached|KLOR is not defined/.test(error.message)) throw error;
        this.diary.push("the page loads anew"); // after a reset, or when the explorer closes
      });
    }
    device.container.switches.noNetwork = false;
    await device.page.waitForTimeout(500); // the last tap may have closed the application
    if (await this.#isClosed()) await this.#switchOffAndOn();
  }

  async #step(): Promise<void> {
    const { device, chance } = this;
    if (chance.happens(0.03)) this.#switchNetwork();
    if (await this.#isClosed()) await this.#switchOffAndOn();
    if (chance.happens(0.03)) await this.#beInterrupted();
    if (chance.happens(0.03)) await this.#startSync();
    this.diary.push(await this.#act());
    // sometimes long enough to see where the tap leads
    if (chance.happens(0.1)) await device.page.waitForTimeout(chance.next() * 500);
    if (chance.happens(0.2) && !(await isFree(device.page))) this.faults.push("The screen stays covered");
    if (await device.page.getByText(LOST_WORK).isVisible()) this.faults.push("Unsaved work was lost");
  }

  /** Answers all open questions, until the device is ready for work. */
  async comeToRest(): Promise<void> {
    const { device } = this;
    const isAnswered = async () => {
      if (await this.#isClosed()) await this.#switchOffAndOn();
      // the office's rules may keep the technician in the explorer until a machine is correct
      if ((await this.#findFront()) !== device.page.mainFrame()) await this.#loadAnew();
      return device.page.evaluate(() => {
        const question = [...document.querySelectorAll("dialog:modal")].at(-1);
        const answers = question?.querySelectorAll<HTMLElement>("button:enabled") ?? [];
        if (question?.role === "alertdialog") [...answers].at(-1)?.click();
        // the scanner's dialog only reacts to the key itself
        else if (question) document.dispatchEvent(new Event("backbutton"));
        return !question && globalThis.KLOR?.getCurrentApplication?.() !== undefined;
      });
    };
    while (!(await isAnswered())) await device.page.waitForTimeout(200);
    await device.waitUntilReady();
  }

  async #switchOffAndOn(): Promise<void> {
    this.diary.push("switches the device off and on");
    await this.device.stop();
    await this.#start();
  }

  /** Interrupts the application in one of several ways, after which the work has to continue. */
  async #beInterrupted(): Promise<void> {
    const { device, diary, chance } = this;
    if (chance.happens(0.3)) return this.#switchOffAndOn();
    if (chance.happens(0.5)) {
      diary.push("the container fails");
      await device.loseContainer();
      return this.#start();
    }
    return this.#loadAnew();
  }

  async #loadAnew(): Promise<void> {
    this.diary.push("the page is loaded anew");
    await this.device.page.reload();
    await this.#takeUpWork();
  }

  async #start(): Promise<void> {
    await this.device.start();
    this.#listen();
    await this.#takeUpWork();
  }

  async #takeUpWork(): Promise<void> {
    await this.device.waitUntilReady();
    await this.#hearOfLostWork();
  }

  /** Waits until the application has reported, once, that the last typed text was lost in the power cut. */
  async #hearOfLostWork(): Promise<void> {
    const { page } = this.device;
    const isTold = () =>
      page.evaluate(async () => {
        const query = "SELECT value FROM ClientCache WHERE key = 'UNSAVED_WORK' AND value <> '[]'";
        return (await com.tarvonel.client.offline.sal.model.utils.execQuery({ query })).length === 0;
      });
    await vi.waitUntil(isTold, { timeout: 30_000 });
    if (await page.getByText(LOST_WORK).isVisible()) await page.getByRole("button", { name: "OK" }).tap();
  }

  #listen(): void {
    this.device.page.on("pageerror", ({ message }) => this.faults.push(message));
  }

  /** Whether the back key has led out of the application, as it does in the end. */
  #isClosed(): Promise<boolean> {
    return this.device.page.evaluate(() => document.body?.textContent === "The application is closed.");
  }

  #switchNetwork(): void {
    const { switches } = this.device.container;
    switches.noNetwork = !switches.noNetwork;
    this.diary.push(`the connection ${switches.noNetwork ? "goes" : "comes"}`);
  }

  /** Starts a sync as the schedule does, while the work continues. */
  async #startSync(): Promise<void> {
    this.diary.push("a sync starts");
    await this.device.page.evaluate(() => {
      const console = KLOR.getCurrentApplication() as unknown as { getSyncImpl(): SyncImpl } | undefined;
      void console?.getSyncImpl().performSync("ONECALLSYNC", { syncType: "ONECALLSYNC" });
    });
  }

  async #act(): Promise<string> {
    const { chance } = this;
    const { page } = this.device;
    const choice = chance.next();
    if (choice < 0.02) return this.#turn();
    if (choice < 0.04) return this.#swipe();
    if (choice < 0.06) return this.#open(chance.one(ORDERS));
    const front = await this.#findFront();
    if (choice < 0.08 && front !== page.mainFrame()) {
      await page.locator("#grvComBackbtn").click();
      return "leaves the explorer";
    }
    if (choice < 0.12) {
      if (this.#hasMouse) await page.keyboard.press("Escape");
      else this.device.container.pressBack();
      return "back key";
    }
    if (this.#hasMouse && chance.happens(0.3)) {
      for (let keys = chance.next() * 8; keys > 0; keys--) await page.keyboard.press("Tab");
    }
    // Enter would press the button that has the focus
    const focused = await front.evaluate(() => document.activeElement?.textContent?.trim() ?? "");
    if (choice < 0.24 && !this.avoided.test(focused)) {
      const [text, key] = [chance.one(TYPED), chance.one(KEYS)];
      await page.keyboard.type(text);
      if (chance.happens(0.3)) await this.#disturb();
      await page.keyboard.press(key);
      return `types ${text} and ${key}`;
    }
    return this.#tap();
  }

  /** Causes things that happen by themselves while somebody types, and that must not change the field. */
  async #disturb(): Promise<void> {
    const { page } = this.device;
    const front = await this.#findFront();
    const field = await front.evaluateHandle(() => document.activeElement as HTMLInputElement);
    const read = () => field.evaluate(({ isConnected, value }) => (isConnected ? value : "nothing"));
    const typed = await read();
    await this.chance.one([() => this.#switchNetwork(), () => this.#startSync(), () => this.#turn()])();
    await page.waitForTimeout(this.chance.next() * 1000);
    const left = await read();
    if (typed && left !== typed) this.faults.push(`What was typed, "${typed}", has become "${left}"`);
  }

  get #hasMouse(): boolean {
    return this.device.form === "laptop";
  }

  /** The explorer's page if it covers everything else, otherwise the application's. */
  async #findFront(): Promise<Frame> {
    const { page } = this.device;
    const isExploring = await page.evaluate(() =>
      [...document.querySelectorAll("dialog:modal")].at(-1)?.matches(":has(iframe)"),
    );
    return (isExploring && page.frame({ name: "GearlensWindow" })) || page.mainFrame();
  }

  async #turn(): Promise<string> {
    const screen = this.chance.one([0, 1, 2]);
    await this.device.turn(screen);
    return `turns to screen ${screen}`;
  }

  async #swipe(): Promise<string> {
    const way = this.chance.one([-200, 200]);
    await swipe(this.device.page, way);
    return `swipes ${way}`;
  }

  /** Opens a record, unless a page is being edited, which has to be left first. */
  async #open(key: string): Promise<string> {
    await this.device.page.evaluate((key) => {
      if (KLOR.getClient().getServiceInstance("com.tarvonel.client.statemanager")?.getState()?.disableNavMenu) return;
      void KLOR.getClient().getServiceInstance("com.tarvonel.client.platformspecifics")!.showRecord({ key });
    }, key);
    return `opens ${key}`;
  }

  async #tap(): Promise<string> {
    const { chance } = this;
    const { page } = this.device;
    const front = await this.#findFront();
    const targets = (await front.evaluate(findTargets)).filter(({ name }) => !this.avoided.test(name));
    if (targets.length === 0) return "finds nothing to tap";
    const work = targets.filter(({ name }) => WORK.test(name));
    const others = targets.filter(({ name }) => !NAVIGATION.test(name));
    const wanted = chance.happens(0.25) ? work : chance.happens(0.85) ? others : targets;
    const { name, x, y } = chance.one(wanted.length > 0 ? wanted : targets);
    const isDragged = chance.happens(0.05);
    const tap = () => (this.#hasMouse ? page.mouse.click(x, y) : page.touchscreen.tap(x, y));
    if (isDragged) await dragFrom(page, { x, y }, chance.one([-150, -50, 50, 150]));
    else await tap();
    if (chance.happens(0.1)) await tap();
    return `${isDragged ? "drags" : "taps"} ${name}`;
  }
}

/** What can be tapped: nothing that a dialog covers, and nothing beyond the edge of the screen. */
export async function findTargets(): Promise<{ name: string; x: number; y: number }[]> {
  // a menu that is still sliding in would catch taps on what it is about to cover
  await new Promise((resolve) => setTimeout(resolve, 30));
  const menus = [...document.querySelectorAll(".x-side-menu")].flatMap((menu) => menu.getAnimations());
  await Promise.allSettled(menus.map((motion) => motion.finished));
  const targets =
    "button, input, textarea, canvas, [role=button], [role=row], [role=treeitem], [role=option], [tabindex='0']";
  const found = document.querySelectorAll<HTMLElement>(targets);
  return [...found].flatMap((element) => {
    const { left, top, width, height } = element.getBoundingClientRect();
    if (width === 0) return [];
    const [x, y] = [left + width / 2, top + height / 2];
    const hit = document.elementFromPoint(x, y);
    if (element.matches(":disabled") || !hit || !(element.contains(hit) || hit.contains(element))) return [];
    // skip a list: the tap would hit one of its rows, which is listed by its own name
    const tapped = hit.closest(targets);
    if (tapped !== element && element.contains(tapped)) return [];
    const name =
      element.ariaLabel || element.textContent || (element as HTMLInputElement).labels?.[0]?.textContent || "";
    return [{ name: name.replace(/\s+/g, " ").trim().slice(0, 60), x, y }];
  });
}

/** Whether the page can be tapped. If it can't, it recovers by itself, or asks something first. */
async function isFree(page: Page): Promise<boolean> {
  const isOpen = page.waitForFunction(() => {
    const explorer = document.querySelector<HTMLIFrameElement>("iframe[name=GearlensWindow]")?.contentDocument;
    if (explorer) return explorer.querySelector("button") && !explorer.querySelector("#spincenter");
    const console = globalThis.KLOR?.getCurrentApplication?.() as unknown as {
      getCurrentView?(): { isApplicationBlocked(): boolean };
    };
    return (
      document.querySelector("dialog:modal button") || console?.getCurrentView?.().isApplicationBlocked() === false
    );
  });
  return isOpen.then(
    () => true,
    () => false,
  );
}
