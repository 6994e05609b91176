/*
 * Searches on a tablet, among the records of the device and with those of the office included, and
 * reads the results back from the visible tables. The helpers look their elements up anew at each
 * call, so that a poll sees the current state of the page. Delays, failures and a missing network
 * are set by switches on the org and the container while the application runs. Downloaded orders,
 * the page size and the last search term outlive a single search, and later steps count on them.
 */
import type { Locator, Page } from "playwright-core";
import { beforeEach, expect, it } from "vitest";
import type { Org } from "#org/org";
import type { Device } from "./device.ts";
import { shareDevice } from "./shared-device.ts";

let org: Org;
let tablet: Device;
let page: Page;

shareDevice("tablet", async (filled) => {
  ({ org, device: tablet } = filled);
  page = tablet.page;
  await openSearch("Work Orders");
  await page.getByText("Tap on the titles to expand and collapse the tables").waitFor(); // shown once on each device
  await page.keyboard.press("Escape");
});
beforeEach(() => {
  // A test that stops halfway would otherwise leave its mishap or delay to the next one.
  org.switches.mishaps.length = 0;
  org.switches.delay = 0;
});

/**
 * Pages that were left may stay in the document while hidden, and their elements would match as
 * well.
 */
const shown = (selector: string) => page.locator(selector).filter({ visible: true });
const tap = (name: string | RegExp) => page.getByRole("button", { name, exact: true }).filter({ visible: true }).tap();
const goTo = (app: string) => page.locator(".dpx-console-navbar-panel").getByRole("button", { name: app }).tap();
const goBack = () => page.locator(".dpx-console-titlebar").getByRole("button").first().tap();
const title = () => page.locator(".dpx-console-titlebar").innerText();
/**
 * The field is known by its name or by its placeholder, and whichever is visible is taken.
 */
const keyword = () => shown(".dpxsearch-bar [name=keyWord], .dpxsearch-bar [placeholder='Search term']");
/** The title above the results of each object. */
const titles = () => shown(".klor-collapsible-title-bar").allInnerTexts();
/**
 * Gives the first cell of each visible row from top to bottom. Collapsed results have no visible
 * cells and give an empty list.
 */
const names = () => shown(".klor-collapsible-grid .x-row > .x-cell:first-child").allInnerTexts();
/**
 * Matches a text anywhere in the row, so a row can also be found by its priority.
 */
const row = (name: string): Locator => shown(".klor-collapsible-grid .x-row").filter({ hasText: name });

async function openSearch(name: string): Promise<void> {
  await goTo("Search");
  await shown(".klor-list .x-row").filter({ hasText: name }).tap();
  await keyword().waitFor();
}

/** Expands the results of the first object, if only their title is shown. */
async function unfold(): Promise<void> {
  const title = shown(".klor-collapsible-title-bar").first();
  // Tapping a title that is already expanded would fold its results away.
  if ((await title.getAttribute("aria-expanded")) === "false") await title.tap();
}

async function search(text: string, { online = false } = {}): Promise<void> {
  await keyword().fill(text);
  // The control goes by either of two labels. Without the online option it isn't touched.
  if (online)
    await page
      .getByLabel(/^(Include Online|Refresh Online Items)$/)
      .filter({ visible: true })
      .tap();
  await keyword().press("Enter");
}

it("finds work orders here and at the office, and brings one along with its lines until the next purge", async () => {
  await openSearch("Work Orders");
  await search("WO-000");
  await expect
    .poll(titles)
    .toEqual(["Work Orders (Showing 25 of 30) Refine search to narrow results", "Installed Products (0)"]);
  expect(await names()).toEqual([]); // the results are collapsed
  await page.setViewportSize({ width: 600, height: 960 }); // a small tablet has room for the keyword too
  // More than half of the 600 that the screen is wide.
  expect((await keyword().boundingBox())!.width).toBeGreaterThan(300);
  await tablet.turn(0);
  await page.getByLabel("Show", { exact: true }).tap();
  await page.getByRole("option", { name: "50", exact: true }).tap();
  await expect.poll(titles).toEqual(["Work Orders (30)", "Installed Products (0)"]);

  await search("WO-0009", { online: true });
  await expect.poll(titles).toEqual(["Work Orders (3)", "Installed Products (0)"]);
  await shown(".klor-collapsible-title-bar").first().tap();
  expect(await shown(".dpxsearch-download-icon").count()).toBe(3);
  await row("WO-00091").getByRole("button", { name: "Info" }).tap();
  const popover = shown(".dpxsearch-popover");
  await popover.getByRole("button", { name: "Download" }).tap();
  // The tap waits until the popover offers "Open", so no separate wait for the download is needed.
  await popover.getByRole("button", { name: "Open" }).tap();
  await expect.poll(title).toContain("WO-00091");
  // The order's part is listed, so its lines came along with it.
  await page.getByRole("button", { name: "Parts (1)" }).waitFor();
  await tap("Actions");
  await page.getByRole("button", { name: "Refresh from Salesforce" }).waitFor();
  await page.keyboard.press("Escape");
  await goBack();
  // WO-00091 has moved to the front because it was downloaded; the two others follow by name.
  await expect.poll(names).toEqual(["WO-00091", "WO-00090", "WO-00092"]); // orders on the device come first

  await openSearch("Customers");
  await expect.poll(titles).toEqual([expect.stringMatching(/^Customers \(\d+\)$/)]);
  expect((await names()).length).toBeGreaterThan(0); // the results are expanded

  await goTo("Tools");
  await tap("Purge Data Now");
  await tap("Start Purge");
  await page.locator("#purgeSyncStatus", { hasText: "Success" }).waitFor();
  await openSearch("Work Orders");
  await expect.poll(titles).toEqual(["Work Orders (0)", "Installed Products (0)"]); // the last search term still applies
  await search("WO-0009", { online: true });
  await expect.poll(titles).toEqual(["Work Orders (3)", "Installed Products (0)"]);
});

it("shows what was found also where the technician's browser translates pages", async () => {
  await openSearch("Customers");
  await search("Harbour");
  await expect.poll(names).toEqual(["Harbour Clinic"]);
  // Does what a translating browser does to a page: each text node gives way to a font element
  // with the text inside, so nodes that the application may still hold are no longer in the
  // document.
  await page.evaluate(() => {
    const texts = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT);
    while (texts.nextNode()) {
      const text = texts.currentNode as Text;
      // Skips what is marked as not to be translated, and mere white space.
      if (!text.parentElement!.translate || !text.data.trim()) continue;
      const translated = Object.assign(document.createElement("font"), { textContent: text.data });
      text.replaceWith(translated);
      // The replaced node has left the document, so the walker must go on from its copy. Set to
      // the font element instead, it would find the copy next and wrap it again without end.
      texts.currentNode = translated.firstChild!;
    }
  });
  // Makes the application change texts whose nodes were replaced.
  await search("Northfield");
  await expect.poll(names).toEqual(["Northfield Dairy"]);
});

it("lets nobody wait for the office, and shows the answer to the last question only", async () => {
  await openSearch("Work Orders");
  await unfold();
  org.switches.delay = 1500;
  await search("WO-0009", { online: true });
  // Makes sure that the first search is under way before the second one overtakes it.
  await expect.poll(title).toContain("Searching...");
  await search("WO-00001"); // the technician types on during the search
  await expect.poll(names).toEqual(["WO-00001"]);
  await expect.poll(title).toContain("Work Orders");

  await search("WO-0009", { online: true });
  await tap("Cancel Search");
  await expect.poll(title).toContain("Work Orders");
  await search("WO-00002");
  await expect.poll(names).toEqual(["WO-00002"]);
  await page.waitForTimeout(2000); // by then the office has answered both searches
  // Read once, since a late answer would have replaced the result during the wait above.
  expect(await names()).toEqual(["WO-00002"]);

  org.switches.delay = 0;
  for (const kind of ["broken", "cut"] as const) {
    org.switches.mishaps = [{ kind, on: "DPX_SEARCH" }];
    // The two rounds look for different orders, so the second can't pass with the row that the
    // first has left.
    await search(kind === "cut" ? "WO-00003" : "WO-00004", { online: true });
    await page.getByText("The online search failed.").waitFor();
    await expect.poll(names).toEqual([kind === "cut" ? "WO-00003" : "WO-00004"]);
  }
});

it("brings a record along while others are looked for, and opens it where there is no signal", async () => {
  await openSearch("Work Orders");
  await unfold();
  await search("WO-00092 ", { online: true }); // keyboards add a blank after a suggested word
  await expect.poll(names).toEqual(["WO-00092"]);
  // Leaves enough time to cancel the download while it runs.
  org.switches.delay = 2000;
  await row("WO-00092").getByRole("button", { name: "Info" }).tap();
  const popover = shown(".dpxsearch-popover");
  await popover.getByRole("button", { name: "Download" }).tap();
  await popover.getByText("Cancel Download").tap();
  // Needs the exact name, as "Cancel Download" contains "Download" too.
  await popover.getByRole("button", { name: "Download", exact: true }).waitFor();
  await page.keyboard.press("Escape");

  // The second tap must not cancel what the first has begun; the running download is looked for
  // further down.
  await row("WO-00092").getByRole("button", { name: "Download" }).dblclick(); // as an unsteady finger does
  await search("WO-00001");
  await expect.poll(names).toEqual(["WO-00001"]);
  // The new search is answered without delay, while the download started before is still running.
  org.switches.delay = 0;
  await search("WO-00092", { online: true });
  await row("WO-00092").getByRole("button", { name: "Cancel Download" }).waitFor();
  await expect.poll(() => row("WO-00092").getByRole("button").count()).toBe(1); // the order is on the device

  tablet.container.switches.noNetwork = true;
  // The bar is disabled once the application has noticed that the network is gone. Before that,
  // opening the order would prove little.
  await shown(".dpxsearch-bar .x-disabled").waitFor();
  await row("WO-00092").getByRole("button", { name: "Info" }).tap();
  await popover.getByRole("button", { name: "Open" }).tap();
  await expect.poll(title).toContain("Work Order\nWO-00092");
  tablet.container.switches.noNetwork = false;
  await goBack();

  await search("WO-000");
  // The choice of 50 from the first test may still apply, and with it all results would fit.
  await page.getByLabel("Show", { exact: true }).tap();
  await page.getByRole("option", { name: "25", exact: true }).tap();
  // The 30 orders of the first test and WO-00092, which was brought along, make 31.
  await expect.poll(titles).toContainEqual(expect.stringContaining("Showing 25 of 31"));
  await shown(".x-grid-header").getByRole("button", { name: "Name" }).tap();
  // the last one of all results, not only of those that were shown
  await expect.poll(async () => (await names())[0]).toBe("WO-00092");
});

it("takes neither words nor results away when a sync ends", async () => {
  await openSearch("Work Orders");
  await unfold();
  await search("WO-0009", { online: true });
  await expect.poll(names).toHaveLength(3);
  // Typing goes on behind the text that is there: "WO-0009" and "2 and mo" give "WO-00092 and mo",
  // and "re" follows after the sync. Enter isn't pressed, so the three results have to stay.
  await keyword().press("End");
  await keyword().pressSequentially("2 and mo");
  await tablet.sync();
  await keyword().pressSequentially("re");
  expect(await keyword().inputValue()).toBe("WO-00092 and more");
  expect(await names()).toHaveLength(3);

  const download = row("WO-00091").getByRole("button", { name: "Download" });
  await download.tap();
  // The button must be gone before the purge, or its return would show nothing.
  await download.waitFor({ state: "detached" });
  await tablet.sync("PURGE");
  await download.waitFor(); // the order is only in the office again
});

it("takes nothing off the device by an old configuration", async () => {
  // Changes the order on the tablet, so that there is something to lose when data is purged.
  await tablet.editOrder("WO-00003", "City", "Rome");
  org.happen("the configuration changes");
  await goTo("Tools");
  await tap("Purge Data Now");
  await page.getByText("Configuration must be updated before you can purge data").waitFor();
  await tap("Update");
  await page.locator("#configSyncStatus", { hasText: "Success" }).waitFor();

  await openSearch("Work Orders");
  await search("WO-00003");
  await expect.poll(titles).toEqual(["Work Orders (1)", "Installed Products (0)"]);
  await unfold();
  await row("WO-00003").tap();
  await page.getByText("Rome").first().waitFor();
  await tablet.editOrder("WO-00003", "Priority", "Critical");
  await goBack();
  // Finding the row by its new priority shows that the results took up the edit without another
  // search.
  await row("Critical").tap();
  await expect.poll(title).toContain("Work Order\nWO-00003");
  await tap("Actions");
  await tap("Edit work order");
  await expect.poll(title).toContain("Change work order");
});
