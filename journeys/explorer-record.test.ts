/*
 * Edits one machine by touch and then by keyboard, cutting the power in between, and checks that
 * the edits are there after each restart and reach the org in the end. Every test gets a fresh
 * tablet with the machine already open. The helpers share the device and the explorer's frame
 * through module variables, so they work only after the setup has run. The long test is one chain:
 * later expectations contain values that earlier steps have left.
 */
import type { FrameLocator, Locator } from "playwright-core";
import { afterEach, beforeEach, expect, it } from "vitest";
import { signIn } from "#org/testing/visitor";
import { FilledDevice } from "./filled-device.ts";

/**
 * Set anew before each test. The helpers read both variables when they are called, not when they
 * are defined, so they follow every new value.
 */
let filled: FilledDevice;
let explorer: FrameLocator;

beforeEach(async () => {
  filled = await FilledDevice.start("tablet");
  await openMachine();
});
afterEach(() => filled.throwAway());

/**
 * Used for the first opening and again after each restart or departure, as the explorer is closed
 * then. Waiting for the serial number's field makes sure that the machine's form is there before a
 * test touches it.
 */
async function openMachine(): Promise<void> {
  const { device } = filled;
  await device.takeStep(1, "Open tree view");
  explorer = device.explorer;
  await explorer.locator(".explorer-tree").getByText("FM-20 No. 1001").first().tap();
  await field("Serial Lot Number").waitFor();
}

/** Finds a field of any kind. */
function field(name: string): Locator {
  return explorer.locator(".explorer-view").filter({ visible: true }).getByLabel(name, { exact: true });
}

const button = (name: string) => explorer.getByRole("button", { name, exact: true }).filter({ visible: true });

/** Waits a moment first: nobody pulls the plug that quickly. */
async function pullPlug(): Promise<void> {
  await filled.device.page.waitForTimeout(100);
  await filled.device.stop();
  await filled.device.start();
  await filled.device.waitUntilReady();
  await openMachine();
}

/**
 * Reads the form as one object, so that the states before and after a power cut can be compared
 * whole. A filled Site is the sign that the record has been loaded; without that wait the fields
 * could be read while still empty. The checkbox is read with isChecked, since its input value
 * doesn't tell whether it is ticked.
 */
async function shown(): Promise<Record<string, string | boolean>> {
  const names = ["Serial Lot Number", "Site", "Status", "Condition", "Date Installed", "Last Reading"];
  await expect.poll(() => field("Site").inputValue()).not.toBe("");
  const values = names.map(async (name) => [name, await field(name).inputValue()]);
  return { ...Object.fromEntries(await Promise.all(values)), "Is Swapped": await field("Is Swapped").isChecked() };
}

it("keeps each edit when the power goes after it, and brings them all to the org", async () => {
  // Sets what the scanner will deliver, so it has to come before the tap on Scan.
  filled.device.container.switches.scannedText = "77-A";
  await field("Serial Lot Number").tap();
  await button("Scan").tap();
  await field("Site").tap();
  await explorer.getByRole("row", { name: "Northfield Plant Northfield Dairy", exact: true }).tap();
  await field("Status").tap();
  await explorer.getByText("Ordered", { exact: true }).tap();
  await field("Condition").tap();
  await explorer.getByText("In transit", { exact: true }).tap();
  await field("Date Installed").tap();
  // The text filter matches parts of a text, but among the days 1 to 31 only 20 contains "20".
  // Days of the previous month are left out, as they could show the same number.
  await explorer.locator("td.day:not(.prevmonth)", { hasText: "20" }).tap();
  await button("Done").tap();
  await field("Last Reading").tap();
  await button("Done").tap();
  await field("Is Swapped").tap();
  const touched = await shown();
  expect(touched).toMatchObject({ "Serial Lot Number": "77-A", Site: "Northfield Plant", "Date Installed": "3/20/21" });
  await pullPlug();
  expect(await shown()).toEqual(touched);

  const keys = async (...pressed: string[]) => {
    for (const key of pressed) {
      await filled.device.page.keyboard.press(key);
      await filled.device.page.waitForTimeout(50); // nobody types faster
    }
  };
  await field("Serial Lot Number").focus();
  await filled.device.page.keyboard.type("-B");
  await field("Status").focus();
  // Enter opens the list, ArrowDown goes from Ordered to the next entry, Retired, and Enter takes
  // it. The expected state below also has Condition emptied, though no key was pressed in that
  // field.
  await keys("Enter", "ArrowDown", "Enter");
  await field("Date Installed").focus();
  // ArrowRight moves the calendar on by one day, from 3/20/21 to 3/21/21.
  await keys("Enter", "ArrowRight", "Enter");
  await button("Done").focus();
  await keys("Enter");
  await field("Is Swapped").focus();
  await keys("Space");
  const typed = await shown();
  expect(typed).toEqual({
    ...touched,
    "Serial Lot Number": "77-A-B",
    Status: "Retired",
    Condition: "",
    "Date Installed": "3/21/21",
    "Is Swapped": false,
  });
  await pullPlug();
  expect(await shown()).toEqual(typed);

  const place = (name: string) => explorer.locator(".explorer-tree").getByText(name).first();
  await place("Northfield Plant").tap();
  await expect.poll(() => field("Name").inputValue()).toBe("Northfield Plant");
  await field("Name").fill("Northfield Works"); // the field isn't left, and the record isn't opened again
  // Gives the unfinished edit time to be stored as a draft, since no blur will save it.
  await filled.device.page.waitForTimeout(600);
  await pullPlug();
  await place("Northfield Works").waitFor();

  // an edit is stored and forgotten together: the power may go in between
  await explorer.locator("body").evaluate(() => {
    // Turns this deletion into a no-op inside the explorer's frame. The draft must still vanish
    // once the field is left, so its removal can't depend on this call. The replacement lives in
    // the frame's memory and is gone after the next restart.
    const { Cache } = com.tarvonel.client.offline.sal.model.utils;
    Object.assign(Cache, { deleteFromDBCache: async () => {} });
  });
  // While the field has the focus, the text is found among the drafts; moving to Name stores the
  // edit, and the draft has to go.
  await field("Serial Lot Number").fill("77-D");
  await expect.poll(() => filled.device.readDrafts()).toContain("77-D");
  await field("Name").focus();
  await expect.poll(() => filled.device.readDrafts()).not.toContain("77-D");

  await field("Serial Lot Number").fill("77-C");
  await field("Name").fill("New filler"); // the office's rules forbid this name
  await field("Serial Lot Number").focus();
  await button("Ok").waitFor();
  await pullPlug();
  await expect.poll(() => field("Name").inputValue()).toBe("New filler");
  const question = explorer.getByRole("alertdialog");
  // The Back button belongs to the page around the explorer's frame, hence the search from the
  // page; the last match is taken.
  const leave = () => filled.device.page.getByRole("button", { name: "Back", exact: true }).last().tap();
  await leave();
  await question.waitFor();
  filled.device.container.pressBack(); // this closes the question without an answer
  await explorer.owner().waitFor({ state: "detached" });
  await openMachine();
  await expect.poll(() => field("Name").inputValue()).toBe("New filler");
  // This time the question is answered with Ok, so both ways out are covered, and the forbidden
  // name is expected in the org after the sync.
  await leave();
  await question.getByRole("button", { name: "Ok" }).tap();
  await explorer.owner().waitFor({ state: "detached" });
  await filled.device.sync();
  // The emptied Condition arrives as null and 3/21/21 as an ISO date. The site's name comes
  // through the machine's reference, which proves the renaming of the site as well.
  expect(await atOrg()).toMatchObject({
    Name: "New filler",
    ZAVAZ__Serial_Lot_Number__c: "77-C",
    ZAVAZ__Site__r: { Name: "Northfield Works" },
    ZAVAZ__Status__c: "Retired",
    ZAVAZ__Condition__c: null,
    ZAVAZ__Date_Installed__c: "2021-03-21",
    ZAVAZ__IsSwapped__c: false,
  });
});

async function atOrg(): Promise<object> {
  const office = await signIn(filled.org);
  const fields = "Serial_Lot_Number__c,Site__r.Name,Status__c,Condition__c,Date_Installed__c,IsSwapped__c".split(",");
  // The prefix goes before the whole path, so "Site__r.Name" becomes "ZAVAZ__Site__r.Name".
  const names = fields.map((name) => `ZAVAZ__${name}`).join();
  const q = `SELECT Name, ${names} FROM ZAVAZ__Installed_Product__c WHERE Id = 'a0I000000000001EAA'`;
  const { body } = await office.get<{ records: object[] }>(`/services/data/v60.0/query?${new URLSearchParams({ q })}`);
  return body.records[0]!;
}
