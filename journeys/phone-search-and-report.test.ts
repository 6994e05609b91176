/*
 * Searches the phone's records without a network, then has a customer sign a report and follows it
 * to the org. Both tests switch the network off in the phone's container and come in through
 * `openSearch`. The signed report first counts among the order's documents on the phone, while
 * `reportsAt` still finds none at the org; after the network is back and a sync has run, the same
 * helper supplies the PDF whose text and pictures are checked. `sign` draws on the signature pad
 * and either keeps or drops the drawing.
 */
import type { Locator, Page } from "playwright-core";
import { expect, it } from "vitest";
import { textOfPages } from "../platform/testing/pdf-pages.ts";
import type { Device } from "./device.ts";
import type { FilledDevice } from "./filled-device.ts";
import { reportsAt } from "./reports.ts";
import { shareDevice } from "./shared-device.ts";

let filled: FilledDevice;
let phone: Device;
let page: Page;
shareDevice("phone", (shared) => {
  filled = shared;
  phone = filled.device;
  page = phone.page;
});

const shown = (selector: string): Locator => page.locator(selector).filter({ visible: true });
const button = (name: string): Locator => page.getByRole("button", { name, exact: true }).filter({ visible: true });
/**
 * Reads the whole title bar, with whatever else stands in it, so the tests look for a part of the
 * text instead of comparing it.
 */
const title = () => page.locator(".dpx-console-titlebar").innerText();
const keyword = () => page.getByLabel("Search", { exact: true }).filter({ visible: true });
/** The texts of the results, with their headings. */
const results = () => shown(".dpx-search .klor-list").locator(".x-group-header, .x-row-name").allInnerTexts();

async function openSearch(name: string): Promise<void> {
  await button("Menu").tap();
  await button("Search").tap();
  await shown(".klor-list .x-row").filter({ hasText: name }).dblclick(); // as an unsteady finger does
  await keyword().waitFor();
}

it("finds a record where there is no signal, by a few letters or its barcode", async () => {
  phone.container.switches.noNetwork = true;
  await openSearch("Work Orders");
  await expect.poll(results).toHaveLength(34); // 25 of 30 orders, 7 machines, and their headings
  // The list shows 25 orders and 7 machines, which makes 32; with 30 orders there are 37 to be
  // found. The 34 entries above include the two headings.
  await page.getByText("32 of 37 items found").waitFor();

  // Typed key by key, as a person does, while `fill` below sets the text at once. The digits may
  // stand anywhere in a name: 03 finds WO-00030 as well as No. 1003.
  await keyword().pressSequentially("03");
  await expect
    .poll(results)
    .toEqual(["Work Orders", "WO-00003", "WO-00030", "WO-00031", "Installed Products", "FM-20 No. 1003"]);
  await keyword().fill("nobody is called so");
  await page.getByText("No results found").waitFor();
  phone.container.switches.scannedText = "WO-00003";
  // The scanned text has to replace the words typed before. Added to them, it would find nothing.
  await button("Scan").tap();
  await expect.poll(results).toEqual(["Work Orders", "WO-00003"]);

  await shown(".x-row").filter({ hasText: "WO-00003" }).dblclick();
  await expect.poll(title).toContain("WO-00003");
  await phone.editOrder("WO-00003", "Company", "001000000000002AAA");
  await phone.pressBack();
  // The search page stayed open below the order, so its row has to take up the customer that was
  // just changed, with the keyword still in place.
  await shown(".x-row").filter({ hasText: "Harbour Clinic" }).waitFor();
  expect(await keyword().inputValue()).toBe("WO-00003");
  await phone.pressBack();
  await expect.poll(title).toContain("Lists");
});

it("has a customer sign a report without a connection, and brings it to the order with the next sync", async () => {
  phone.container.switches.noNetwork = true;
  // Sets a fraction in the phone's database, so that the finished PDF can show whether 2.5
  // survives.
  await page.evaluate(() => {
    const query = "UPDATE ZAVAZ__Service_Order_Line__c SET ZAVAZ__Actual_Quantity2__c = 2.5 WHERE Name = 'WD-00000001'";
    return com.tarvonel.client.offline.sal.model.utils.execQuery({ query });
  });
  await openSearch("Work Orders");
  await keyword().fill("WO-00001");
  await shown(".x-row").filter({ hasText: "WO-00001" }).tap();
  await button("Actions").tap();
  await button("Service report").tap();
  await button("Cancel").waitFor();
  // Ten minutes, so that the notice can't vanish by itself before the next steps have dealt with
  // it.
  await page.evaluate(() => void KLOR.Msg.toast({ text: "Your data has been updated.", duration: 600_000 }));
  // A trial makes Playwright check that the button could receive the tap, without tapping it.
  await button("Cancel").tap({ trial: true }); // the notice doesn't cover it
  await page.getByText("Your data has been updated.").tap({ force: true }); // a tap removes the notice
  await page.setViewportSize({ width: 844, height: 390 }); // the application turns the phone like this
  await page.getByRole("heading", { name: "Service report WO-00001" }).waitFor();
  expect(await button("Done").isDisabled()).toBe(true);

  const place = page.locator("[id^=Customer]");
  await page.setViewportSize({ width: 844, height: 190 }); // the phone's keyboard is open
  // `force` sends the tap without waiting for the button to count as ready, so the page itself has
  // to answer that the signature is missing.
  await button("Done").tap({ force: true });
  await page.setViewportSize({ width: 844, height: 390 });
  const notice = (await page.getByText("Still missing: Customer signature").boundingBox())!;
  // The page moves the focus to the place of the missing signature. Measuring before that would
  // give a position from before the page scrolled.
  await place.locator("button:focus").waitFor();
  const { y, height } = (await place.boundingBox())!;
  // The place has to lie wholly between the lower edge of the notice and the bottom of the screen
  // at 390.
  expect(y).toBeGreaterThan(notice.y + notice.height);
  expect(y + height).toBeLessThan(390);
  await sign("Customer signature", "Save");
  const picture = place.locator("img");
  const first = await picture.getAttribute("src");
  expect((await place.boundingBox())!.height).toBe(height); // nothing below it moves
  // A cancelled drawing has to leave the saved picture as it was, while the next saved one
  // replaces it and doesn't add a second.
  await sign("Customer signature", "Cancel");
  expect(await picture.getAttribute("src")).toBe(first);
  await sign("Customer signature", "Save");
  await expect.poll(() => picture.getAttribute("src")).not.toBe(first);
  expect(await picture.count()).toBe(1);
  // Tapped twice in a row, and still there may be one report: the count of documents and the org's
  // list below would show another.
  await button("Done").dblclick();
  await expect.poll(title).toContain("WO-00001");
  await page.setViewportSize({ width: 390, height: 844 });
  await page.getByText("In Progress", { exact: true }).filter({ visible: true }).waitFor();
  await page.getByText("Sections", { exact: true }).filter({ visible: true }).tap();
  await page.getByText("Attached Documents (4)").waitFor(); // including the report
  expect(await reportsAt(filled.org)).toEqual([]);

  phone.container.switches.noNetwork = false;
  await phone.sync();
  // The org is asked anew on each attempt, because the report may arrive a little after the sync.
  await expect.poll(async () => (await reportsAt(filled.org)).length).toBe(1);
  const [pdf] = await reportsAt(filled.org);
  const text = textOfPages(pdf!).join("\n");
  expect(text).toContain("So far: about 530.00 EUR");
  expect(text).toMatch(/Seal Kit SK-1\s+2\.5\s/); // half a piece is not rounded
  expect(text).toContain("Customer signature");
  expect(text).not.toContain("Technician"); // who hasn't signed
  // Latin-1 turns each byte into one character, so the binary file can be searched like a text.
  expect(pdf!.toString("latin1").match(/\/Subtype \/Image/g)?.length).toBeGreaterThanOrEqual(2); // the logo and the signature

  await page.getByText("Attached Documents (4)").tap();
  await page.getByText(/^WO_REPORT.*pdf$/).waitFor(); // it replaces the page that was signed
  expect(await page.getByText("Service Report", { exact: true }).filter({ visible: true }).count()).toBe(0);
});

/**
 * Draws one stroke across the pad and closes it with the given answer. On a pad 400 wide that
 * starts at 0, the stroke goes from 50 over 200 to 430.
 */
async function sign(name: string, answer: "Save" | "Cancel"): Promise<void> {
  await button(name).dblclick();
  const { x, y, width, height } = (await page.getByRole("img", { name: "Signature" }).boundingBox())!;
  await page.mouse.move(x + width / 8, y + height / 2); // not in the same place as the last tap
  await page.mouse.down();
  await page.mouse.move(x + width / 2, y + height / 4, { steps: 5 });
  await page.mouse.move(x + width + 30, y + height / 2, { steps: 5 }); // beyond the edge
  await page.mouse.up();
  // This tap lies outside the pad and must not close the dialog, since the answer is tapped in it
  // next.
  await page.touchscreen.tap(x + width + 30, y + height / 2); // as if the hand rested there
  // Looks inside the dialog, because the report page behind it has a Cancel button of its own.
  await page.getByRole("dialog").getByRole("button", { name: answer }).tap();
}
