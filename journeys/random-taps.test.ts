import type { Browser, Page } from "playwright-core";
import { afterAll, beforeAll, expect, it } from "vitest";
import { Chance } from "#modules/com.tarvonel.client.sync/src/testing/chance";
import { type Org, startOrg } from "#org/org";
import { Device } from "./device.ts";
import { openBrowser } from "./stage.ts";

/** `TAPS_SEED` and `TAPS_STEPS` choose another hour of work. */
const SEED = Number(process.env["TAPS_SEED"] ?? 1);
const STEPS = Number(process.env["TAPS_STEPS"] ?? 120);
const ORDER = "a0W000000000001EAA";
/** What changes a record at once, as everybody expects. */
const CHANGING =
  /^(Save|Quick Save|Submit|Edit line|Check entitlement|Send to billing|Customer page|Order in the CRM|Checklists|Delete|Apply|OK|Open record)$/;
const TYPED = ["Pump", "12.5", "Kühlraum <b>3</b>", "'; DROP TABLE Account; --"];

let org: Org;
let browser: Browser;

beforeAll(async () => {
  org = await startOrg();
  browser = await openBrowser();
});
afterAll(async () => {
  await browser.close();
  await org.stop();
});

it("leaves every record as it was, and every screen usable, however one taps without saving", async () => {
  const tablet = new Device(browser, "tablet", org.address);
  await tablet.start();
  const { page } = tablet;
  const errors: string[] = [];
  page.on("pageerror", ({ message }) => errors.push(message));
  await tablet.signIn();
  await tablet.isOpen();
  await openHome(page);
  const before = new Set(await stored(page));

  const chance = new Chance(SEED);
  const diary: string[] = [];
  for (let step = 0; step < STEPS; step++) {
    if (chance.happens(0.03)) tablet.container.switches.noNetwork = !tablet.container.switches.noNetwork;
    diary.push(await act(page, chance));
    if (!(await isFree(page))) throw new Error(`The screen stays covered:\n${diary.join("\n")}`);
  }
  const after = new Set(await stored(page));
  const changed = [...after].filter((row) => !before.has(row));
  const gone = [...before].filter((row) => !after.has(row));
  expect([...changed, ...gone], diary.join("\n")).toEqual([]);
  expect(errors, diary.join("\n")).toEqual([]);
  await tablet.throwAway();
});

function openHome(page: Page): Promise<void> {
  return page.evaluate(async (key) => {
    await KLOR.getClient().getServiceInstance("com.tarvonel.client.dpxsearch.platformspecifics")!.showRecord({ key });
  }, ORDER);
}

/** Everything that records consist of, and what waits for the next sync: a text for each row. */
function stored(page: Page): Promise<string[]> {
  return page.evaluate(async () => {
    const { execQuery } = com.tarvonel.client.offline.sal.model.utils;
    const tables = ["Account", "Contact", "ZAVAZ__Service_Order__c", "ZAVAZ__Service_Order_Line__c"];
    const logs = ["ClientSyncLog", "ClientSuccSyncLog", "ClientWriteIntent"];
    const read = async (table: string) => {
      const rows = await execQuery({ query: `SELECT * FROM ${table}` });
      return rows.map((row) => `${table} ${JSON.stringify(row)}`);
    };
    return (await Promise.all([...tables, ...logs].map(read))).flat();
  });
}

/** One thing that a hurried technician does. Answers what it was. */
async function act(page: Page, chance: Chance): Promise<string> {
  const isAway = await page.evaluate(() => {
    const console = KLOR.getCurrentApplication() as unknown as {
      getCurrentView(): { console: { getAppTypeId(): string } };
    };
    return console.getCurrentView().console.getAppTypeId() !== "dpxdelivery";
  });
  if (isAway) {
    await openHome(page);
    return "opens the order";
  }
  if (chance.happens(0.15)) {
    await page.evaluate(() => document.hardwareBackHandler!());
    return "back key";
  }
  if (chance.happens(0.15)) {
    const text = chance.one(TYPED);
    await page.keyboard.type(text);
    return `types ${text}`;
  }
  const targets = (await page.evaluate(findTargets)).filter(({ name }) => !CHANGING.test(name));
  if (targets.length === 0) return "finds nothing to tap";
  const { name, x, y } = chance.one(targets);
  await page.touchscreen.tap(x, y);
  if (chance.happens(0.1)) await page.touchscreen.tap(x, y);
  return `taps ${name}`;
}

/** What can be tapped now: nothing below a dialog or beyond the edge of the screen. */
function findTargets(): { name: string; x: number; y: number }[] {
  const found = document.querySelectorAll<HTMLElement>(
    "button, input, textarea, [role=row], [role=option], [tabindex='0']",
  );
  return [...found].flatMap((element) => {
    const { left, top, width, height } = element.getBoundingClientRect();
    const [x, y] = [left + width / 2, top + height / 2];
    const hit = document.elementFromPoint(x, y);
    if (element.matches(":disabled") || !hit || !(element.contains(hit) || hit.contains(element))) return [];
    const name =
      element.ariaLabel || element.textContent || (element as HTMLInputElement).labels?.[0]?.textContent || "";
    return [{ name: name.replace(/\s+/g, " ").trim().slice(0, 60), x, y }];
  });
}

/** Covered screens become free again by themselves. */
async function isFree(page: Page): Promise<boolean> {
  const isOpen = page.waitForFunction(() => {
    const console = KLOR.getCurrentApplication() as unknown as {
      getCurrentView?(): { isApplicationBlocked(): boolean };
    };
    return console.getCurrentView?.().isApplicationBlocked() === false;
  });
  return isOpen.then(
    () => true,
    () => false,
  );
}
