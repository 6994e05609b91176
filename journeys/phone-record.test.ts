/*
 * Takes a technician through an order on a phone: from the calendar to the order, its summary and
 * customer, down to its lines, and back. The callback of `shareDevice` fills `filled`, `phone` and
 * `page`, and the helpers read them at the time of the call, so they work only once it has run.
 * The title in the title bar tells which page has arrived, which is why the steps poll it before
 * they touch the page. The first test begins on the calendar; the later ones go to their order
 * with `open` or `openLines`.
 */
import type { Locator, Page } from "playwright-core";
import { expect, it } from "vitest";
import type { Device } from "./device.ts";
import type { FilledDevice } from "./filled-device.ts";
import { shareDevice } from "./shared-device.ts";

let filled: FilledDevice;
let phone: Device;
let page: Page;

shareDevice("phone", (shared) => {
  filled = shared;
  phone = filled.device;
  page = phone.page;
});

/**
 * Playwright refuses to tap a locator with several matches, so hidden buttons of the same name
 * have to be filtered out.
 */
const button = (name: string): Locator => page.getByRole("button", { name, exact: true }).filter({ visible: true });
/**
 * Takes the first match, since a text such as a price may stand in several places and `waitFor`
 * would fail on more than one.
 */
const seen = (text: string): Locator => page.getByText(text, { exact: true }).filter({ visible: true }).first();
/**
 * One string per visible row, with a line break between its name and its details. It doesn't wait
 * for rows and gives an empty list when there are none, so callers poll it.
 */
const rows = (): Promise<string[]> => page.locator(".x-row-body").filter({ visible: true }).allInnerTexts();
const title = (): Promise<string> => page.locator(".dpx-console-titlelabel").innerText();

/** Opens an order, unless it is on the screen: while a second page of it loads, the two would look the same. */
async function open(order: number): Promise<void> {
  const name = `WO-${String(order).padStart(5, "0")}`;
  if ((await title()) === name) return;
  // Pads the number to twelve digits, which makes a record ID of 18 characters: order 6 becomes
  // a0W000000000006EAA.
  const key = `a0W${String(order).padStart(12, "0")}EAA`;
  await phone.showRecord(key);
  await expect.poll(title).toBe(name);
}

async function openLines(order: number, kind: string): Promise<void> {
  await open(order);
  await button("Sections").tap();
  // The `^` keeps "Parts" from matching inside another entry, and `\d` stands for a single digit,
  // so a section with ten or more lines would not be found.
  await page
    .getByText(new RegExp(`^${kind} \\(\\d\\)$`))
    .filter({ visible: true })
    .tap();
  await expect.poll(title).toBe(kind);
}

it("leads from the day to the customer: when, where, and whom to call", async () => {
  await page.locator(".event-bar").filter({ hasText: "Northfield Dairy" }).first().tap();
  await expect.poll(title).toBe("WO-00001");
  await seen("Repair work").waitFor();

  await button("Summary").tap();
  const summary = page.locator(".dpx-summary");
  // The `s` flag lets `.*` run across line breaks, so the pattern checks the order of the details
  // and not what stands between them.
  await expect
    .poll(() => summary.innerText())
    .toMatch(/8:00 AM.*Northfield Dairy.*Gate 2\nHolstenstrasse 10.*Anna Brandt.*Breakdown.*Machine stops/s);
  await button("Call").tap();
  await page.getByRole("button", { name: "+49 170 5550111" }).waitFor();
  await phone.pressBack();
  // The second tap on Call has to wait until the closing list is gone, or it could land on that
  // list.
  await seen("Select Number").waitFor({ state: "hidden" });
  await button("Call").tap();
  await page.getByRole("button", { name: "+49 431 5550111" }).tap();
  // The number is dialled without its spaces. Comparing the whole list also shows that leaving the
  // first choice with the back key called nobody.
  await expect.poll(() => phone.opened).toEqual(["tel:+494315550111"]);

  await summary.getByRole("link", { name: "Anna Brandt" }).tap();
  await expect.poll(title).toBe("Contact");
  expect(await button("Sections").isDisabled()).toBe(true); // a contact has no sections
  await phone.pressBack();
  await expect.poll(title).toBe("WO-00001");
  await button("Menu").tap();
  await button("Back: Calendar").waitFor(); // beside the calendar's own entry
  await phone.pressBack();
});

it("has room for each tab on a small phone", async () => {
  await open(1);
  const usual = page.viewportSize()!;
  await page.setViewportSize({ width: 320, height: 568 });
  // Runs inside the browser, so it can use nothing from this module. A range measures the text at
  // its full width even where the button clips it: 90 pixels of text in a tab of 80 give true.
  const isCut = (tab: Element) => {
    const text = document.createRange();
    text.selectNodeContents(tab.querySelector(".x-button-text")!);
    return text.getBoundingClientRect().width > tab.clientWidth;
  };
  for (const name of ["Details", "Sections", "Summary"]) {
    await expect.poll(() => button(name).evaluate(isCut)).toBe(false);
  }
  await page.setViewportSize(usual);
});

it("leads to the lines of an order, to each line, and back by the device's key", async () => {
  await open(1);
  await button("Sections").tap();
  await expect
    .poll(rows)
    .toEqual(["Parts (3)", "Labour (1)", "Ordered parts (0)", "Attached Documents (3)", "Attached Images/Video (2)"]);
  await seen("Parts (3)").dblclick(); // as an unsteady finger does
  await expect.poll(title).toBe("Parts");
  await expect
    .poll(rows)
    .toEqual([
      "Seal Kit SK-1\nActual Quantity: 3.00",
      "Seal Kit SK-1\nActual Quantity: 1.00",
      "Dosing Pump P-4\nActual Quantity: 1.00",
    ]);

  await seen("Dosing Pump P-4").dblclick();
  await expect.poll(title).toBe("WD-00000003");
  await seen("480.00").first().waitFor();
  // A single press has to lead back to the parts. Had the double tap opened the line twice, the
  // title would still be that of the line.
  await phone.pressBack();
  await expect.poll(title).toBe("Parts");
  await phone.pressBack();
  await expect.poll(title).toBe("WO-00001");
  await seen("Labour (1)").waitFor();
});

it("offers the steps of an order also among its lines, and says which of them a phone can't take", async () => {
  await openLines(1, "Labour");
  await button("Actions").tap();
  await button("Checklists").tap();
  await seen("This type of wizard is not yet supported").waitFor();
  await button("OK").tap();
  await button("Actions").tap();
  await button("Edit work order").tap();
  await button("Cancel").tap();
  await button("Discard Changes").tap();
  // Leaving the editor returns to the lines where it was started, not to the order's first page.
  await expect.poll(title).toBe("Labour");
});

it("keeps up with what is saved while somebody reads the lines", async () => {
  await openLines(1, "Parts");
  await seen("Dosing Pump P-4").tap();
  await seen("480.00").first().waitFor();
  await button("Actions").tap();
  await button("Edit work order").tap();
  await button("Parts (3)").tap();
  await button("Dosing Pump P-4").tap();
  await page.getByLabel("Actual Price").filter({ visible: true }).fill("500");
  await button("Update").tap();
  // Two buttons bear this name. The first is the line with a quantity of 3.00, so the one with
  // 1.00 has to remain at the end.
  await button("Seal Kit SK-1").first().tap();
  await button("Remove").tap();
  await button("Yes").tap();
  await button("Save").tap();
  // The page of the line was open under the editor and has to show the new price without being
  // opened again.
  await seen("500.00").first().waitFor();
  await phone.pressBack();
  await expect.poll(rows).toEqual(["Seal Kit SK-1\nActual Quantity: 1.00", "Dosing Pump P-4\nActual Quantity: 1.00"]);
});

it("leaves a record with its lines when a sync has taken it away", async () => {
  await openLines(1, "Parts");
  await openLines(6, "Parts");
  // Removes the order from the phone's own database while its lines are on the screen. The sync
  // that follows is what makes the page notice.
  await page.evaluate(() => {
    const query = "DELETE FROM ZAVAZ__Service_Order__c WHERE Name = 'WO-00006'";
    return com.tarvonel.client.offline.sal.model.utils.execQuery({ query });
  });
  await phone.sync();
  await seen("This record is not on the device").waitFor();
  await button("OK").tap();
  await expect.poll(title).toBe("Parts"); // still of the previous order
  await seen("Dosing Pump P-4").waitFor();
});

it("says what is not known of an order, and shows what the office has changed", async () => {
  await open(5);
  await button("Summary").tap();
  await seen("Not Scheduled").waitFor();
  await seen("Not Entered").waitFor();
  await open(8);
  await button("Summary").tap();
  // The summary is already open when the name changes, so the new name has to appear in place
  // after the sync.
  filled.org.happen("a customer gets a new name");
  await phone.sync();
  await seen("Harbour Clinic North").waitFor();
});
