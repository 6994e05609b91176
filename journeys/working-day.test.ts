/*
 * Plays a technician's day on a tablet by tapping through the real screens, then asks the org what
 * arrived. The middle part runs without a network: an edit, a signed report, a price and a task
 * pile up on the device until the sync at the end. The small helpers look up elements anew at each
 * use, so they keep working as screens change.
 */
import type { Locator, Page } from "playwright-core";
import { afterAll, beforeAll, expect, it } from "vitest";
import { signIn } from "#org/testing/visitor";
import type { Device } from "./device.ts";
import { FilledDevice } from "./filled-device.ts";

let filled: FilledDevice;
let tablet: Device;
let page: Page;

beforeAll(async () => {
  filled = await FilledDevice.start();
  ({ device: tablet } = filled);
  page = tablet.page;
});
afterAll(() => filled.throwAway());

/**
 * Screens that aren't showing can stay in the page with the same labels, so lookups keep to what
 * can be seen.
 */
const visible = (locator: Locator): Locator => locator.filter({ visible: true });
const button = (name: string): Locator => visible(page.getByRole("button", { name, exact: true }));
/**
 * Playwright refuses to act on a locator that matches several elements, hence first().
 */
const seen = (text: string): Locator => visible(page.getByText(text, { exact: true })).first();
const titleBar = (): Locator => page.locator(".dpx-console-titlebar");
const goTo = (app: string) => page.locator(".dpx-console-navbar-panel").getByRole("button", { name: app }).tap();
const goBack = () => titleBar().getByRole("button").first().tap();
const expectTitle = (title: string) => expect.poll(() => titleBar().innerText()).toContain(title);

async function takeStep(name: string): Promise<void> {
  await titleBar().getByRole("button", { name: "Actions" }).tap();
  await button(name).tap();
}

async function sign(): Promise<void> {
  await seen("(tap to sign)").tap();
  // The stroke is laid out relative to the pad: in a box of 400 by 200 it runs from (100, 100) to
  // (200, 50), counted from the box's corner.
  const { x, y, width, height } = (await page.getByRole("img", { name: "Signature" }).boundingBox())!;
  await page.mouse.move(x + width / 4, y + height / 2);
  await page.mouse.down();
  await page.mouse.move(x + width / 2, y + height / 4, { steps: 5 });
  await page.mouse.up();
  const pad = page.getByRole("dialog");
  await pad.getByRole("button", { name: "Done" }).tap();
  await pad.waitFor({ state: "hidden" });
}

/** Reads from the org what the office has in the end. */
async function atOffice(query: string): Promise<Record<string, unknown>[]> {
  // Signs in separately and queries over the API, so the answer doesn't depend on what the tablet
  // shows.
  const { get } = await signIn(filled.org);
  const address = `/services/data/v36.0/query?${new URLSearchParams({ q: query })}`;
  const { body } = await get<{ records: ({ attributes?: unknown } & Record<string, unknown>)[] }>(address);
  // Drops the attributes that come with a record, so that toEqual can compare the queried fields
  // alone.
  return body.records.map(({ attributes: _, ...record }) => record);
}

it("leads through a day with a cellar in it, and leaves the office with all that was done", async () => {
  const visit = page.locator(".calendar-view:not([inert])").getByRole("button", { name: "WO-00001" });
  await visit.tap();
  await expectTitle("Work Order\nWO-00001");
  await takeStep("Troubleshooting");
  const manual = visible(page.locator(".troubleshoot-documents .x-row", { hasText: "Manual" }));
  await manual.getByRole("button", { name: "Download" }).tap();
  // The button disappears when the manual has arrived. The network goes off soon after, so going
  // on earlier could cut the download.
  await manual.getByRole("button", { name: "Download" }).waitFor({ state: "detached" });
  await goBack();

  await tablet.setNetwork(false);
  await takeStep("Edit work order");
  await visible(page.getByLabel("City", { exact: true }).and(page.locator("input, textarea"))).fill("Plön");
  await button("Save").tap();
  await button("Summary").waitFor();
  await takeStep("Service report");
  await sign();
  await button("Done").tap();
  await seen("In Progress").waitFor();

  await goTo("Search");
  await seen("Work Orders").tap();
  await seen("Tap on the titles to expand and collapse the tables").waitFor();
  await page.keyboard.press("Escape");
  await visible(page.getByPlaceholder("Search term")).fill("WO-00006");
  await page.keyboard.press("Enter");
  await seen("Work Orders (1)").tap();
  await visible(page.locator(".klor-collapsible-grid .x-row", { hasText: "WO-00006" })).tap();
  await expectTitle("Work Order\nWO-00006");
  await takeStep("Price work order");
  await button("Get Price").tap();
  await expect
    .poll(() => visible(page.getByLabel("Proforma Invoice Amount", { exact: true })).inputValue())
    .toBe("222.00");
  await button("Save").tap();
  await tablet.confirmWarnings(); // the control panel has no price
  await button("Save").tap();
  await button("Summary").waitFor();

  await goTo("Tasks");
  await button("+ Add").tap();
  await page.getByRole("textbox", { name: "Description" }).fill("Bring a longer hose");
  await button("Save").tap();
  await seen("Bring a longer hose").waitFor();
  await goTo("Recents");
  await seen("WO-00006").waitFor();
  await goTo("Calendar");
  // The calendar has to show the city typed offline, before the sync below carries it to the org.
  await visit.filter({ hasText: "Plön" }).waitFor();

  await tablet.setNetwork(true);
  await goTo("Tools");
  await button("Process Now").tap();
  await button("Start Sync").tap();
  // Waits until no report is queued; asking the office earlier could miss the attachment.
  await seen("0 Report(s) queued").waitFor();
  const orders = "SELECT ZAVAZ__City__c, ZAVAZ__Order_Status__c FROM ZAVAZ__Service_Order__c WHERE Name = 'WO-00001'";
  expect(await atOffice(orders)).toEqual([{ ZAVAZ__City__c: "Plön", ZAVAZ__Order_Status__c: "In Progress" }]);
  const reports = "SELECT Id FROM Attachment WHERE Name LIKE 'WO_REPORT%.pdf'";
  // Exactly one: a report sent twice would fail here.
  expect(await atOffice(reports)).toHaveLength(1);
  expect(await atOffice("SELECT Id FROM Task WHERE Subject = 'Bring a longer hose'")).toHaveLength(1);
});
