/*
 * Follows records through the screens of one shared tablet: an order made without network, refused
 * at the sync, mended and sent again; the list of recent items with its search; and the choices
 * for new events after new settings. The device and its data carry over from test to test, so the
 * recent items of the second may include the order from the first. The helpers look up the page
 * afresh at each call, since it is assigned only when the device is ready.
 */
import type { Locator, Page } from "playwright-core";
import { expect, it } from "vitest";
import type { Org } from "#org/org";
import type { Device } from "./device.ts";
import { shareDevice } from "./shared-device.ts";

let org: Org;
let tablet: Device;
let page: Page;

shareDevice("tablet", (filled) => {
  ({ org, device: tablet } = filled);
  page = tablet.page;
});

const shown = (selector: string) => page.locator(selector).filter({ visible: true });
/**
 * Screens that were left can stay in the document, so only visible buttons count.
 */
const button = (name: string | RegExp): Locator =>
  page.getByRole("button", { name, exact: true }).filter({ visible: true });
const goTo = (app: string) => page.locator(".dpx-console-navbar-panel").getByRole("button", { name: app }).tap();
const goBack = () => page.locator(".dpx-console-titlebar").getByRole("button", { name: "Back" }).tap();
const choices = () => shown(".klor-list .x-row").allInnerTexts();
const tables = () => shown(".klor-collapsible-title-bar").allInnerTexts();
const names = () => shown(".klor-collapsible-grid .x-row > .x-cell:first-child").allInnerTexts();
const item = (name: string | RegExp) => shown(".klor-collapsible-grid .x-row").filter({ hasText: name });
const waitForOrder = () => button("Summary").waitFor();

/**
 * The tap alone doesn't show that the tab has changed, so this also waits until the same button is
 * marked as pressed.
 */
async function chooseTab(name: string): Promise<void> {
  await button(name).tap();
  await button(name).and(page.locator("[aria-pressed=true]")).waitFor();
}

async function sync(): Promise<void> {
  await goTo("Tools");
  await button("Sync Data Now").tap();
  await button("Start Sync").tap();
}

/** Saves in spite of the rules' warnings. */
async function saveAnyhow(): Promise<void> {
  // The first save brings up the issues instead of finishing. Once they are confirmed, the second
  // one goes through.
  await button("Save").tap();
  await page.locator(".dpx-issues[role=button]").filter({ visible: true }).tap();
  await page.getByRole("checkbox", { name: "Confirm" }).tap();
  await button("Save").tap();
}

/** Opens a record as screens do. */
async function openRecord(key: string): Promise<void> {
  await page.evaluate(async (key) => {
    await KLOR.getClient().getServiceInstance("com.tarvonel.client.dpxsearch.platformspecifics")!.showRecord({ key });
  }, key);
}

it("makes an order in a cellar, and mends from the recent items what the office refuses", async () => {
  // Without network the order can't get its number from the office, which is why it is listed as
  // "New Record" below.
  await tablet.setNetwork(false);
  await goTo("Create New");
  await expect.poll(choices).toEqual(["New event", "New work order"]);
  await page.getByText("New work order").tap();
  await button("Save").tap();
  await waitForOrder();
  await goBack();
  // Going back has to lead to the choices again, not to the form that was just saved.
  await expect.poll(choices).toEqual(["New event", "New work order"]);

  await goTo("Recents");
  await expect.poll(names).toEqual(["New Record"]);
  await tablet.setNetwork(true);
  await sync();
  // The refusal shows only after the sync has sent the order.
  await page.getByText("Unresolved").waitFor();

  await goTo("Recents");
  await chooseTab("Created");
  await item("New Record").tap();
  await waitForOrder();
  const bar = page.locator(".dpx-console-titlebar");
  const title = bar.locator(".dpx-delivery-title-conflicted").filter({ visible: true });
  const isWhole = () => title.evaluate((button) => button.getBoundingClientRect().bottom < 56); // the height of the bar
  await expect.poll(isWhole).toBe(true); // even while the order has no name
  await bar.getByRole("button", { name: "Actions" }).tap();
  await button("Edit work order").tap();
  // The label can belong to more than the field itself, so the match is narrowed to the input.
  await page.getByLabel("Account", { exact: true }).and(page.locator("input")).filter({ visible: true }).tap();
  await page.getByText("Lakeside Brewery").last().tap();
  await saveAnyhow();
  await waitForOrder();
  await goTo("Tools");
  await button("Resolve").tap();
  // the title tells which record it is about: there may be several new ones
  await page.getByRole("dialog").getByText("New Record").waitFor();
  // Retry only marks the refused record for another attempt. The sync further down sends it.
  await page.getByLabel("Retry").tap();
  await button("Apply").tap();
  await button("OK").tap();
  await button("Sync Data Now").and(page.locator(".x-main-button")).waitFor(); // nothing else is left to do
  await sync();
  await tablet.waitForNotice("Data sync completed successfully");

  await goTo("Recents");
  // The pattern stands for a number such as WO-00001, given by the office, so it proves that the
  // order has arrived.
  await item(/^WO-\d{5}/).tap();
  await waitForOrder();
});

it("folds recent records by object, and finds one among them", async () => {
  // The order is opened first and the account last, so the account's table comes first in the
  // list.
  for (const id of ["a0W000000000001EAA", "001000000000001AAA"]) await openRecord(id);
  await goTo("Recents");
  await page.getByText("Tap on the titles to expand and collapse the tables").waitFor();
  await page.keyboard.press("Escape");
  // The count of work orders is left open, because an earlier test may have added one.
  expect(await tables()).toEqual(["Account (1)", expect.stringMatching(/^Work Order/)]);

  // Small letters, though the name has capitals: the search has to find it all the same.
  await page.getByPlaceholder("Search").filter({ visible: true }).fill("wo-00001");
  await expect.poll(tables).toEqual(["Account (0)", "Work Order (1)"]);
  // A tap on the title folds an open table as well as opening a folded one, so it is tapped only
  // if the row isn't there.
  if (!(await names()).includes("WO-00001")) await page.getByText("Work Order (1)").tap();
  await item("WO-00001").tap();
  await waitForOrder();
  await goBack();
  // the latest is first, and the search term is still there
  await expect.poll(tables).toEqual(["Work Order (1)", "Account (0)"]);

  // The focus is set before the name changes. After the sync the renamed row has to hold it, so
  // redrawing the list mustn't lose the user's place.
  await item("WO-00001").focus();
  await page.evaluate(() => {
    const query = "UPDATE ZAVAZ__Service_Order__c SET Name = 'WO-00001 B' WHERE Name = 'WO-00001'"; // a sync does this
    return com.tarvonel.client.offline.sal.model.utils.execQuery({ query });
  });
  await tablet.sync();
  await item("WO-00001 B").and(page.locator(":focus")).waitFor();
});

it("offers the events that the technicians plan with", async () => {
  // The switch changes what the office hands out. The tablet learns of it only through the
  // configuration sync that follows.
  org.switches.secondSettings = true;
  await goTo("Tools");
  await button("Sync Config Now").tap();
  await button("OK").tap();
  await page.locator("#configSyncStatus", { hasText: "Success" }).waitFor();
  await goTo("Create New");
  await expect.poll(choices).toEqual(["New service event", "New work order"]);
});
