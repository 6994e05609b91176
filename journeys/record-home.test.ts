/*
 * Opens records on a tablet and checks what their page shows: the summary, the related lists, the
 * menu, conflicts and the answers of the office. The tests reach a record by its name through the
 * application's own opener and go on once the title bar names it, so that later steps act on the
 * right page. They work on one org, one device and one page, which the callback of shareDevice
 * fills in. Changes on the office's side are made directly on the org, and a sync carries them to
 * the tablet. Several tests end by putting back what they changed, such as the chosen view or a
 * web service.
 */
import type { Locator, Page } from "playwright-core";
import { expect, it } from "vitest";
import type { RecordHome } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/home";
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

/** Opens a record as the calendar and the search do. */
async function open(kind: string, name: string, table: string): Promise<void> {
  // The function runs inside the page and can't see variables of the test, so name and table go
  // along as its one argument.
  await page.evaluate(
    async ([name, table]) => {
      const { execQuery } = com.tarvonel.client.offline.sal.model.utils;
      // If no record has this name, the lookup of Id below throws in the page, and the test fails
      // here instead of waiting for a title.
      const [record] = await execQuery<{ Id: string }>({ query: `SELECT Id FROM ${table} WHERE Name = '${name}'` });
      const opener = KLOR.getClient().getServiceInstance("com.tarvonel.client.dpxsearch.platformspecifics")!;
      await opener.showRecord({ key: record!.Id });
    },
    [name, table] as const,
  );
  await expectRecord(kind, name);
}

function openOrder(name: string): Promise<void> {
  return open("Work Order", name, "ZAVAZ__Service_Order__c");
}

/** Waits until the page of a record is shown, with its menu. */
async function expectRecord(kind: string, name: string): Promise<void> {
  // The title bar gives kind and name on two lines, for example "Work Order" above "WO-00001".
  // Other text in the bar, such as that of buttons, doesn't matter to toContain.
  await expect.poll(() => titleBar().innerText()).toContain(`${kind}\n${name}`);
}

/** Finds a text on the visible page only, not on those below it. */
function onPage(text: string): Locator {
  return page.getByText(text, { exact: true }).filter({ visible: true });
}

function titleBar(): Locator {
  return page.locator(".dpx-console-titlebar");
}

/**
 * Playwright refuses to tap if several buttons match, so the name has to be unique among the
 * buttons that aren't hidden. The exact flag applies to strings and is ignored for a pattern.
 */
function tap(name: string | RegExp): Promise<void> {
  return page.getByRole("button", { name, exact: true }).tap();
}

function goBack(): Promise<void> {
  // The back button is found by its place as the first button in the bar, not by a name.
  return titleBar().getByRole("button").first().tap();
}

/** The lines of the menu, with those that are disabled in brackets. */
async function readMenu(): Promise<string[]> {
  await tap("Actions");
  const menu = page.locator(".klor-actions-menu");
  // evaluateAll doesn't wait for anything and would return an empty list if the menu weren't there
  // yet.
  await menu.getByText("Actions").waitFor();
  const lines = await menu.locator(".x-label, .x-button").evaluateAll((entries) =>
    entries.map((entry) => {
      const text = entry.textContent!.trim();
      // A label has no disabled property, so brackets can only come from a disabled button.
      return (entry as HTMLButtonElement).disabled ? `(${text})` : text;
    }),
  );
  await page.keyboard.press("Escape");
  // A menu that is still closing could catch the next tap of the caller.
  await menu.waitFor({ state: "hidden" });
  return lines;
}

it("shows what a technician needs at the door, and leads on to the line, the contact and the customer", async () => {
  await openOrder("WO-00001");
  const summary = page.locator(".dpx-summary");
  // The s flag lets the dots run across line breaks, so the pattern checks the order of customer,
  // address, contact and problem, whatever stands between them.
  await expect
    .poll(() => summary.innerText())
    .toMatch(/Northfield Dairy.*Gate 2\nHolstenstrasse 10.*Anna Brandt.*Machine stops after ten minutes\./s);
  await onPage("Repair work").waitFor();
  await page.getByRole("button", { name: "Labour (1)" }).waitFor();

  const usual = page.viewportSize()!;
  await page.setViewportSize({ width: 600, height: 960 }); // a small tablet with large letters
  await page.addStyleTag({ content: ".dpx-summary-date .x-label { font-size: 30px !important }" });
  const boxOf = async (part: string) => (await summary.locator(`.dpx-summary-${part}`).boundingBox())!;
  const [day, purpose] = [await boxOf("day"), await boxOf("purpose")];
  // The right edge of the day must not reach into the purpose: a day at 20 that is 120 wide needs
  // a purpose that starts at 140 or later.
  expect(day.x + day.width).toBeLessThanOrEqual(purpose.x);
  await page.setViewportSize(usual);

  await tap("Parts (3)");
  await onPage("Dosing Pump P-4").tap();
  await tap("Open record");
  await expectRecord("Work Detail", "WD-00000003");
  await goBack();
  // Waiting for the order again keeps the next tap from landing on the page that is being left.
  await expectRecord("Work Order", "WO-00001");

  await summary.getByRole("link", { name: "Anna Brandt" }).tap();
  await expectRecord("Contact", "Anna Brandt");
  await goBack();
  await expectRecord("Work Order", "WO-00001");
  await page.getByRole("link", { name: "Northfield Dairy" }).tap();
  await expectRecord("Account", "Northfield Dairy");
  await goBack();
  await expectRecord("Work Order", "WO-00001");
});

it("shows an order's sections where they stay", async () => {
  await openOrder("WO-00004");
  // This isn't awaited yet: the watch has to run in the page while the next order opens, and its
  // result is collected at the end.
  const places = page.evaluate(async () => {
    const places = new Set<number>();
    // Sections that are there before the second order opens are left out, so that only the new
    // ones are measured.
    const isOld = new Set(document.querySelectorAll(".dpx-summary + *"));
    // Looks once per frame until the summary above a new section has its day filled in. Sections
    // drawn at 200 and pushed down to 260 by the arriving text would leave two positions in the
    // set.
    for (let hasVisit = false; !hasVisit; ) {
      await new Promise(requestAnimationFrame);
      const sections = [...document.querySelectorAll(".dpx-summary + *")].filter((section) => !isOld.has(section));
      for (const section of sections) {
        // With this option a section under "visibility: hidden" counts as not visible, so it may
        // still move before it is shown.
        if (section.checkVisibility({ visibilityProperty: true })) places.add(section.getBoundingClientRect().top);
        hasVisit = Boolean(section.previousElementSibling!.querySelector(".dpx-summary-day")!.textContent);
      }
    }
    return [...places];
  });
  await openOrder("WO-00001");
  // An empty set fails as well, so the sections must have been seen at least once.
  expect(await places).toHaveLength(1);
});

it("has earlier orders at hand, and fetches those that only the office has", async () => {
  await openOrder("WO-00001");
  await tap("Product History (1)");
  // The button may be there more than once, and tap accepts a single match.
  await page.getByRole("button", { name: "Include Online" }).first().tap();
  await onPage("WO-00090").waitFor();
  await page.locator(".dpxdelivery-history-download-icon").tap();
  await page.locator(".dpxdelivery-history-download-icon").waitFor({ state: "hidden" });
  await page.getByText("Downloading...").waitFor({ state: "hidden" }); // before that, a tap cancels the download
  await page.getByRole("grid", { name: "Product History" }).getByText("WO-00090").tap();
  await expectRecord("Work Order", "WO-00090");
  await tap("Actions");
  await tap("Refresh from Salesforce");
  // Playwright taps once nothing else would catch the tap, so this waits until the refresh no
  // longer covers the page.
  await titleBar().getByRole("button", { name: "Actions" }).tap();
  await page.keyboard.press("Escape");
});

it("says what is not known of an order", async () => {
  await openOrder("WO-00005");
  await onPage("Not Scheduled").waitFor();
  await openOrder("WO-00008");
  await onPage("00001031").waitFor(); // only as text, since the case isn't on the device
  // count() answers at once, so it says something only after the number has appeared as text.
  expect(await page.getByRole("link", { name: "00001031" }).count()).toBe(0);
});

/**
 * Runs of menu lines that the expected menus share, in the order of the menu. Labels and buttons
 * stand side by side, since readMenu returns both in one list.
 */
const VISIT = ["Visit", "Edit work order", "Price work order", "Checklists"];
const FOLLOWING = ["Follow-up order", "Order parts again"];
const ONLINE = ["Order in the CRM", "Check entitlement"];
const VIEWS = ["Views", "Work order", "Visit details"];
const ORDER = ["Actions", "Work Order", "New Event"];
const TREE = ["Gearlens", "Open tree view"];

// The whole list is compared, so a line that is missing, added or moved fails too. WO-00005
// differs from WO-00001 by two disabled lines and by having no "Troubleshooting"; WO-00009 ends
// with "After closing" and its steps in place of the views.
it.for([
  {
    name: "WO-00001",
    menu: [
      ...ORDER,
      "Troubleshooting",
      ...TREE,
      ...VISIT,
      "Service report",
      ...FOLLOWING,
      "Customer page",
      ...ONLINE,
      ...VIEWS,
    ],
  },
  {
    name: "WO-00005",
    menu: [...ORDER, ...TREE, ...VISIT, "(Service report)", ...FOLLOWING, "(Customer page)", ...ONLINE, ...VIEWS],
  },
  {
    name: "WO-00009",
    menu: [
      ...ORDER,
      ...TREE,
      ...VISIT,
      "(Service report)",
      ...FOLLOWING,
      "Customer page",
      ...ONLINE,
      "After closing",
      "Reopen",
      "Send to billing",
    ],
  },
])("offers what can be done with $name", async ({ name, menu }) => {
  await openOrder(name);
  expect(await readMenu()).toEqual(menu);
});

it("says what the office answers to a step, and asks it once however often it is tapped", async () => {
  const service = "DemoService.Refuse";
  const refuse = org.webServices[service]!;
  let answer = () => {};
  // Holds the call back until answer() is called, then passes its arguments on to the usual
  // service, which refuses.
  org.webServices[service] = (...call) =>
    new Promise<void>((resolve) => (answer = resolve)).then(() => refuse(...call));
  await openOrder("WO-00009");
  for (let time = 0; time < 2; time++) {
    await tap("Actions");
    await tap("Send to billing");
  }
  // The notice shows that the second tap was turned down while the first step was under way, so
  // the answer may be given only after it.
  await tablet.waitForNotice("The step before is still at work.");
  answer();
  await page.getByText("Billing is closed.").waitFor();
  expect(org.webServiceCalls.filter((call) => call.service === service)).toHaveLength(1);
  org.webServices[service] = refuse;
  await tap("OK");
  // This tap succeeds only when nothing covers the title bar any more.
  await titleBar().getByRole("button", { name: "Actions" }).tap();
  await page.keyboard.press("Escape");
});

it("stays covered until the office has answered a step, also when a sync brings the record anew", async () => {
  const service = "DemoService.CheckEntitlement";
  let answer = () => {};
  org.webServices[service] = () => new Promise<void>((resolve) => (answer = resolve));
  await openOrder("WO-00005");
  await tablet.editOrder("WO-00005", "ZAVAZ__City__c", "Eckernförde");
  await tap("Actions");
  await tap("Check entitlement"); // this sends the change first
  // The new city on the page shows that the record was loaded anew, which is the moment when the
  // cover could get lost.
  await onPage("Eckernförde").first().waitFor();
  // Until the call has arrived, answer is still the empty function, and calling it would release
  // nothing.
  await expect.poll(() => org.webServiceCalls.at(-1)?.service).toBe(service);
  const isCovered = () =>
    page.evaluate(() => {
      const application = KLOR.getCurrentApplication() as unknown as { getCurrentView(): RecordHome };
      return application.getCurrentView().isApplicationBlocked();
    });
  // Checked once and without polling, since a poll would also accept a cover that was gone and
  // came back.
  expect(await isCovered()).toBe(true);
  answer();
  await expect.poll(isCovered).toBe(false);
  delete org.webServices[service];
});

it("shows long texts one below the other", async () => {
  // Three times 74 characters, less the blank at the end, make 221, which is too long for one
  // line.
  const purpose = "Yearly inspection of the whole line together with the responsible foreman ".repeat(3).trim();
  await page.evaluate((purpose) => {
    const query = `UPDATE ZAVAZ__Service_Order__c SET ZAVAZ__Purpose_of_Visit__c = '${purpose}' WHERE Name = 'WO-00010'`;
    return com.tarvonel.client.offline.sal.model.utils.execQuery({ query });
  }, purpose);
  await openOrder("WO-00010");
  // The text filter picks the box of this order, as summaries of other orders may still be in the
  // document.
  const boxOf = async (part: string) =>
    (await page
      .locator(`.dpx-summary-${part}`)
      .filter({ hasText: /Yearly|Belt/, visible: true })
      .boundingBox())!;
  const [above, below] = [await boxOf("purpose"), await boxOf("problem")];
  // Without this, the check below would also pass for a purpose that was cut to one line.
  expect(above.height).toBeGreaterThan(60); // several lines
  expect(below.y).toBeGreaterThanOrEqual(above.y + above.height);
});

it("shows a long text to its end", async () => {
  await tablet.editOrder("WO-00011", "ZAVAZ__Problem_Description__c", `${"It stops.\n".repeat(80)}Call first.`);
  await openOrder("WO-00011");
  await page.locator(".x-field-textarea-extended", { hasText: "It stops." }).filter({ visible: true }).first().tap();
  const text = page.locator("dialog[open]").getByText("Call first.");
  // The wheel scrolls what lies under the mouse, so the mouse must be over the text first.
  await text.hover({ position: { x: 50, y: 50 } });
  await page.mouse.wheel(0, 5000);
  // The end is reached when the lower edge of the text is no longer below that of its sheet. It is
  // polled, since wheel() doesn't wait for the scrolling to finish.
  const isAtEnd = () =>
    text.evaluate(
      (label) => label.getBoundingClientRect().bottom <= label.closest(".x-sheet")!.getBoundingClientRect().bottom,
    );
  await expect.poll(isAtEnd).toBe(true);
  await tap("Cancel");
});

it("opens orders in the view that was chosen last", async () => {
  const waitForSection = (title: string) => page.getByRole("heading", { name: title, exact: true }).waitFor();
  await openOrder("WO-00001");
  await tap("Actions");
  await tap("Visit details");
  await waitForSection("Visit");
  await openOrder("WO-00003");
  await waitForSection("Visit");
  await tap("Actions");
  // Besides checking the way back, this leaves the view as the other tests expect it.
  await tap("Work order");
  await waitForSection("Order");
});

it("shows what the office has changed, and leaves an open menu alone", async () => {
  await openOrder("WO-00008");
  await tap("Actions");
  org.happen("a customer gets a new name");
  await tablet.sync();
  // The open menu may hide the page from a search by role, hence includeHidden.
  await page.getByRole("link", { name: "Harbour Clinic North", includeHidden: true }).first().waitFor();
  expect(await page.locator(".klor-actions-menu").isVisible()).toBe(true);
  await page.evaluate(() => {
    const application = KLOR.getCurrentApplication() as unknown as { getCurrentView(): RecordHome };
    // Puts another list of items into the view, as a sync could do at any moment; "once" limits
    // this to the next click.
    const renew = () => application.getCurrentView().__showInfo({ menuItems: [{ text: "Newer" }] });
    addEventListener("click", renew, { once: true });
  });
  await tap("Visit details"); // the menu is replaced during the tap, which still has to count
  await page.getByRole("heading", { name: "Visit", exact: true }).waitFor();
  await tap("Actions");
  await tap("Work order");
});

it("marks a record whose change was refused, and lets the technician decide there", async () => {
  await openOrder("WO-00003");
  // The tablet's change comes first, then one at the office, and only then the sync, so that it
  // finds both sides changed.
  await tablet.editOrder("WO-00003", "Priority", "High");
  org.happen("somebody else changes WO-00003");
  await tablet.sync();
  await onPage("Unresolved").waitFor(); // the list of all conflicts opens
  await goBack();
  await tablet.sync("AGGRESSIVE"); // a sync after a save doesn't open the list
  await page.locator(".dpx-delivery-title-conflicted").tap();
  await page.getByLabel("Keep my changes and replace server version").tap();
  await tap("Apply");
  await tap("OK");
  // Sends the change that the technician decided to keep, after which the mark has to go.
  await tablet.sync();
  await onPage("High").waitFor();
  await page.locator(".dpx-delivery-title-conflicted").waitFor({ state: "hidden" });
});

it("leaves a record that the office has deleted", async () => {
  await openOrder("WO-00001");
  // The product opens on top of the order, so there is a page to return to when the product is
  // gone.
  await open("Installed Product", "Dosing Pump No. 2001", "ZAVAZ__Installed_Product__c");
  org.happen("a part of a machine is scrapped");
  await tablet.sync();
  await page.getByText("not on the device").waitFor();
  await tap("OK");
  await expectRecord("Work Order", "WO-00001");
});

it("shows each section once, also after another module has opened the record anew in its place", async () => {
  await openOrder("WO-00001");
  const sections = () => page.locator(".klor-nav-link").filter({ visible: true }).allInnerTexts();
  const before = await sections();
  // A doubled section makes the set smaller than the list: two equal titles count as one against
  // two.
  expect(new Set(before).size).toBe(before.length);
  await page.evaluate(async () => {
    const engine = com.tarvonel.client.dpxdelivery.engine.DeliveryEngineImpl.engines.at(-1)!;
    // Bound before the navigation starts, or the event could pass unnoticed and the wait would not
    // end.
    const isShown = new Promise((resolve) => engine.getEventBus().bind("DATA_LOADED", resolve));
    engine.navigateToViewprocess({ recordId: engine.recordId, processId: "WO_VIEW" });
    await isShown;
  });
  await expect.poll(sections).toEqual(before);
});
