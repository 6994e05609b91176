/*
 * Checks on a tablet what an order costs: the lines after Get Price, the total on the customer's
 * report, and what the org holds after a sync. `openPrices` enters the pricing step, `prices` and
 * `explanation` read its page, and `expectReport` opens the report and leaves it unsigned. The
 * tests share one device, and their order matters: the second starts from the total of 231.00 that
 * the first has saved for order 6. Steps that aren't meant to be kept end with `leave`.
 */
import type { Locator, Page } from "playwright-core";
import { expect, it } from "vitest";
import { signIn } from "#org/testing/visitor";
import type { FilledDevice } from "./filled-device.ts";
import { shareDevice } from "./shared-device.ts";

const NOT_CHECKED = "Please check entitlement before getting the price.";

let filled: FilledDevice;
let page: Page;

shareDevice("tablet", (shared) => {
  filled = shared;
  page = filled.device.page;
});

const button = (name: string): Locator => page.getByRole("button", { name, exact: true }).filter({ visible: true });
/**
 * The value of a field by its label. Several pages can show the same label, so the last visible
 * one is taken.
 */
const shown = (label: string) => page.getByLabel(label, { exact: true }).filter({ visible: true }).last().inputValue();

async function openPrices(order: number): Promise<void> {
  await filled.device.takeStep(order, "Price work order");
  await button("Get Price").waitFor();
}

/** The lines as the page lists them, each with its name, quantity and price, parts also with that of a piece. */
async function prices(): Promise<string[]> {
  // The heading is a row too, and is left out because it contains column headers.
  const lines = page.locator(".dpx-lines [role=row]", { hasNot: page.getByRole("columnheader") });
  const rows = await lines.filter({ visible: true }).allInnerTexts();
  // Cuts a row at line breaks and tabs and drops empty cells, so a line without a price per piece
  // gives three entries: "Labor, Repair, 1.500, 90.00".
  return rows.map((row) =>
    row
      .split(/\s*\n\s*|\t/)
      .filter(Boolean)
      .join(", "),
  );
}

/** The page's explanation of a line's price. */
async function explanation(line: string): Promise<string> {
  // Opens the line to read the text and closes it with Done, so the page is back at its list for
  // the next call.
  await page.locator(".dpx-lines [role=row]", { hasText: line }).filter({ visible: true }).tap();
  const text = await page.getByLabel("Billing Information").last().innerText();
  await button("Done").tap();
  return text;
}

const field = (label: string): Locator =>
  page.getByLabel(label, { exact: true }).and(page.locator("input")).filter({ visible: true }).last();

/**
 * The first Add button belongs to the parts. The product is picked in a dialog, and the new line
 * starts with a quantity of 1.
 */
async function addPart(product: string): Promise<void> {
  await button("Add").first().tap();
  await field("Product").tap();
  await page.locator("dialog [role=row]", { hasText: product }).filter({ visible: true }).tap();
  await button("Done").tap();
}

/** The lines as the office would bill them. */
async function billed(order: string): Promise<unknown[]> {
  const technician = await signIn(filled.org);
  const read = async (query: string) => {
    const { body } = await technician.get<{ records: Record<string, unknown>[] }>(
      `/services/data/v60.0/query?${new URLSearchParams({ q: query })}`,
    );
    return body.records;
  };
  // The default `{}` keeps the destructuring from failing when no order has this name. The ID
  // found here is needed for the second query, so the two can't run side by side.
  const [{ Id, ZAVAZ__Proforma_Invoice_Amount__c: total } = {}] = await read(
    `SELECT Id, ZAVAZ__Proforma_Invoice_Amount__c FROM ZAVAZ__Service_Order__c WHERE Name = '${order}'`,
  );
  const lines = await read(
    `SELECT ZAVAZ__Billable_Line_Price__c FROM ZAVAZ__Service_Order_Line__c WHERE ZAVAZ__Service_Order__c = '${Id}'`,
  );
  // The order's stored total first, then the prices of its lines, as in [null, [27, 80]].
  return [total, lines.map((line) => line["ZAVAZ__Billable_Line_Price__c"])];
}

/** What the customer reads above the place to sign. */
async function expectReport(order: number, total: string, more?: Locator): Promise<void> {
  await filled.device.takeStep(order, "Service report");
  await page.getByText(total, { exact: true }).waitFor();
  // Awaiting nothing is harmless, so callers without a further text to look for leave `more` out.
  await more?.waitFor();
  await button("Cancel").tap();
}

async function leave(): Promise<void> {
  await button("Cancel").tap();
  await button("Discard Changes").tap();
  await button("Summary").waitFor();
}

it("prices an order under contract, line by line, with its travel", async () => {
  await openPrices(6);
  await button("Get Price").tap();
  // The kit costs 12.50 apiece but 9.00 under the contract, so three make 27.00. With 80.00 for
  // the pumps, 90.00 for labor and a flat 25.00 for travel the total is 222.00; the panel without
  // a known price adds nothing.
  await expect
    .poll(prices)
    .toEqual([
      "Seal Kit SK-1, 3.000, 12.50, 27.00",
      "Dosing Pump P-4, 2.000, 40.00, 80.00",
      "Control Panel CP-2, 0.000, 0.00",
      "Labor, Repair, 1.500, 90.00",
    ]);
  expect(await Promise.all(["Travel Rate", "Travel Unit", "Proforma Invoice Amount"].map(shown))).toEqual([
    "25.00",
    "Flat Rate",
    "222.00",
  ]);
  // The page puts its reasons one after the other without a space, and the comparison is exact.
  expect(await explanation("Seal Kit SK-1")).toBe(
    "Parts discount defined in contract.Part is not covered by contract.Parts price defined in standard price book.",
  );
  expect(await explanation("Control Panel CP-2")).toContain("The price for this part could not be determined.");

  await addPart("Seal Kit SK-1");
  await button("Get Price").dblclick();
  await expect.poll(prices).toContain("Seal Kit SK-1, 1.000, 12.50, 9.00");
  // The first Save meets warnings. Once they are confirmed, it takes a second one to save the
  // order.
  await button("Save").tap();
  await filled.device.confirmWarnings();
  await button("Save").tap();
  await button("Summary").waitFor();
  await filled.device.sync();
  expect(await billed("WO-00006")).toEqual([null, [27, 80, 0, 90, 9]]); // the office would bill too little
  // The 222.00 from above and 9.00 for the added kit.
  await expectReport(6, "So far: 231.00 EUR");
});

it("has the customer sign a total that follows the lines, whether or not somebody taps Get Price", async () => {
  await openPrices(6);
  await page.locator(".dpx-lines [role=row]", { hasText: "Control Panel" }).filter({ visible: true }).tap();
  // Only without the pricebook can a price be typed. Get Price isn't tapped in this test, so the
  // report has to work out the total by itself: 231.00 + 100.00 = 331.00.
  await page.getByLabel("Use Price From Pricebook").last().uncheck();
  await field("Actual Price").fill("100");
  await button("Done").tap();
  await button("Save").tap();
  await button("Summary").waitFor();
  await expectReport(6, "Total: 331.00 EUR");

  await filled.device.takeStep(6, "Edit work order");
  await button("Quick Save").waitFor(); // the order's own page lists the same lines
  await page.locator(".dpx-lines [role=row]", { hasText: "Control Panel" }).filter({ visible: true }).tap();
  await field("Actual Quantity").fill("2");
  await button("Done").tap();
  await button("Save").tap();
  await button("Summary").waitFor();
  // Two panels at 100.00 on top of the 231.00.
  await expectReport(6, "So far: about 431.00 EUR");
});

it("has the customer sign for an ordered part once it is fitted, and takes along what isn't fitted yet", async () => {
  await filled.device.takeStep(1, "Order parts again");
  await button("Save").tap();
  await button("Ordered parts (3)").waitFor();
  // Finds the pump in the table that contains the given text, so that ordered and used parts
  // aren't mixed up.
  const pumpIn = (table: string) => page.getByRole("table").filter({ hasText: table }).getByText("Dosing Pump P-4");
  await expectReport(1, "So far: about 530.00 EUR", pumpIn("Ordered, not fitted yet"));

  await filled.device.takeStep(1, "Edit work order");
  await button("Quick Save").waitFor();
  const ordered = page.getByRole("grid", { name: "Ordered parts" });
  await ordered.getByRole("row", { name: "Dosing Pump" }).tap();
  // The new record type turns the ordered part into a used one: the ordered parts go from three to
  // two.
  await field("Record Type").tap();
  await page.locator(".x-select-overlay").getByText("Used", { exact: true }).filter({ visible: true }).tap();
  await button("Done").tap();
  await button("Save").tap();
  await button("Ordered parts (2)").waitFor();
  // The fitted pump adds 480.00 to the 530.00 from before. `last` is needed because the order
  // already had a pump among its used parts.
  await expectReport(1, "So far: about 1,010.00 EUR", pumpIn("Parts used").last());

  await filled.device.takeStep(1, "Follow-up order");
  // The two parts that were ordered but not fitted have to appear as parts of the follow-up order.
  await button("Parts (2)").waitFor();
  await leave();
});

it("asks for the entitlement check first, by whichever way the technician leaves the message", async () => {
  await openPrices(7);
  // The message has to come again after either way of closing it, and must be gone before the next
  // tap.
  for (const close of [() => button("OK").tap(), () => filled.device.pressBack()]) {
    await button("Get Price").tap();
    await page.getByText(NOT_CHECKED).waitFor();
    await close();
    await page.getByText(NOT_CHECKED).waitFor({ state: "hidden" });
  }
  expect(await prices()).toEqual([expect.stringMatching(/^Seal Kit SK-1/)]);
  expect(await shown("Proforma Invoice Amount")).toBe("");
  await leave();

  // Not awaited here: the page has to listen before the step begins, or the end of the sync could
  // pass unnoticed.
  const hasAnswer = page.evaluate(() => {
    const manager = KLOR.getClient().getServiceInstance("com.tarvonel.client.syncmanager")!;
    return new Promise<void>((goOn) => manager.bind("SYNC_STOPPED", () => goOn()));
  });
  await filled.device.takeStep(7, "Check entitlement");
  await hasAnswer; // the step syncs by itself to get the answer
  await filled.device.waitUntilSynced();
  await openPrices(7);
  await button("Get Price").tap();
  await expect.poll(prices).toEqual(["Seal Kit SK-1, 1.000, 12.50, 12.50"]);
  await leave();
});

it("charges nothing for parts under warranty", async () => {
  await openPrices(8);
  await button("Get Price").tap();
  // The price per piece stays visible, but the two kits, otherwise 25.00, are charged at 0.00.
  await expect.poll(prices).toEqual(["Seal Kit SK-1, 2.000, 12.50, 0.00"]);
  expect(await explanation("Seal Kit SK-1")).toContain("Part is covered by warranty.");
});
