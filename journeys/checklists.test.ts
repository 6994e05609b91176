/*
 * Fills in, leaves, resumes and reads the checklists of one work order on a tablet. The tests
 * share the tablet and run in order: each begins on the page where the one before has ended, and
 * finds the checklists it has added. What the page shows is compared with two places in the
 * device's database, the stored checklists and the drafts that keep answers before they are saved.
 * Power cuts are played by stopping and starting the tablet, after which the list has to be opened
 * anew.
 */
import type { Locator, Page } from "playwright-core";
import { expect, it } from "vitest";
import { Office } from "#modules/com.tarvonel.client.sync/src/testing/office";
import type { Org } from "#org/org";
import type { Device } from "./device.ts";
import { shareDevice } from "./shared-device.ts";

const ORDER = "a0W000000000001EAA";

let tablet: Device;
let org: Org;
let page: Page;

shareDevice("tablet", async (filled) => {
  ({ device: tablet, org } = filled);
  await openChecklists();
});

/**
 * Takes the page from the tablet each time, because after a restart the previous one is of no use.
 * The helpers below read this variable when they are called, and so follow along.
 */
async function openChecklists(): Promise<void> {
  page = tablet.page;
  await tablet.showRecord(ORDER);
  await tap("Actions");
  await tap("Checklists");
}

function tap(name: string): Promise<void> {
  return page.getByRole("button", { name, exact: true }).tap();
}

/**
 * These are functions rather than fixed locators, as a locator would stay bound to the page it was
 * made from.
 */
const row = (name: string): Locator => page.getByRole("row").filter({ hasText: name, visible: true });
const heading = (text: string): Locator => page.getByRole("heading", { name: text, exact: true });
const pressure = (): Locator => page.getByLabel("Pressure in bar", { exact: true });

/**
 * Waits for the heading of the section, so that the next tap can't hit the page that is just being
 * left.
 */
async function turnTo(section: string): Promise<void> {
  await tap("Next");
  await heading(section).waitFor();
}

interface Stored {
  status: string;
  answers: string;
  /** When the checklist has noted in the order that it is safe. */
  safeSince: string;
}

/** The checklists of the order. */
async function stored(): Promise<Stored[]> {
  // The order by Id keeps the first entry the same checklist from call to call, which the tests
  // rely on. The safety date is a field of the order, so it is repeated in the row of every
  // checklist.
  return page.evaluate(async (order) => {
    const query = `SELECT ZAVAZ__Status__c AS status, ZAVAZ__ChecklistJSON__c AS answers,
        ZAVAZ__Safety_Check_Done__c AS safeSince
      FROM ZAVAZ__Checklist__c AS checklist JOIN ZAVAZ__Service_Order__c AS served ON served.Id = ZAVAZ__What_Id__c
      WHERE served.Id = '${order}' ORDER BY checklist.Id`;
    return com.tarvonel.client.offline.sal.model.utils.execQuery<Stored>({ query });
  }, ORDER);
}

/** Has a finished checklist also change a field that the order's page shows. */
async function letChecklistSetCity(city: string): Promise<void> {
  // Copies the existing rule of the safety checklist and exchanges only the field, the value and
  // the operation. Process and target stay the same, so the copy takes effect at the same moment
  // as the original.
  await page.evaluate((city) => {
    const query = `INSERT INTO SFSourceUpdate SELECT process, target_process_node, configuration_type, 'ZAVAZ__City__c', '',
      '${city}', 'Set' FROM SFSourceUpdate WHERE target_process_node = 'C_CL_SAFETY'`;
    return com.tarvonel.client.offline.sal.model.utils.execQuery({ query });
  }, city);
}

it("takes a checklist up where it was left, and accepts it once every required question is answered", async () => {
  // Has to be in place before the checklist is submitted, since finishing it is what sets the
  // city.
  await letChecklistSetCity("Husum");
  expect(await row("Site safety").innerText()).toContain("In Progress");
  expect(await row("Van stock").innerText()).toMatch(/2 Complete\s+Start New/);
  await row("Site safety").tap();
  await heading("Measurements (2/3)").waitFor();

  await tap("Previous");
  await heading("Safety (1/3)").waitFor();
  for (const answer of ["Yes", "Hose set", "Filter"]) {
    expect(await page.getByLabel(answer, { exact: true }).isChecked()).toBe(true);
  }
  expect(await page.getByLabel("Protective gear", { exact: true }).inputValue()).toBe("Gloves");

  await turnTo("Measurements (2/3)");
  // The first round submits without a pressure and is told that it is required. It ends by typing
  // 1013, whose four digits before the point are what the second round is refused for.
  for (const reason of ["required field", "at most 3 digits before the point"]) {
    await turnTo("Remarks (3/3)");
    await turnTo("End of Checklist");
    await tap("Submit");
    const issues = page.getByText("1 Issue Found");
    // The line with the number of issues must get the focus by itself, and a tap on an issue must
    // move it on to the field concerned.
    await expect.poll(() => issues.evaluate((line) => line === document.activeElement)).toBe(true);
    await issues.tap();
    await page.getByText(`Pressure in bar - ${reason}`).tap();
    await expect.poll(() => pressure().evaluate((input) => input === document.activeElement)).toBe(true);
    // A refused submission leaves both the checklist and the order as they were.
    expect((await stored())[0]).toMatchObject({ status: "In Process", safeSince: "" });
    await pressure().selectText();
    await page.keyboard.type("1013");
  }

  await pressure().selectText();
  await page.keyboard.type("12.5");
  await turnTo("Remarks (3/3)");
  await turnTo("End of Checklist");
  await tap("Submit");
  await expect.poll(() => row("Site safety").innerText()).toContain("1 Complete");
  const [checklist] = await stored();
  // The answer is stored as a number, without quotation marks around 12.5.
  expect(checklist).toMatchObject({ status: "Completed", answers: expect.stringContaining('"Q4":12.5') });
  expect(checklist!.safeSince).toMatch(/^\d{4}-/);

  // The order's page was opened before the city changed, so it must have been refreshed to show
  // Husum.
  await tablet.pressBack();
  await page.getByText("Husum", { exact: true }).filter({ visible: true }).first().waitFor();
  await tap("Actions");
  await tap("Checklists");
  await row("Site safety").waitFor();
});

it("asks before a new checklist is left, and goes on with it later", async () => {
  const before = (await stored()).length;
  const missing = () => page.getByLabel("What is missing?", { exact: true });
  const start = async () => {
    await row("Van stock").getByRole("button", { name: "Start New" }).tap();
    // A trial run makes Playwright wait until the field could be tapped, without tapping it.
    await missing().tap({ trial: true }); // the question can be answered now
  };
  await start();
  await tablet.pressBack();
  await page.getByText("Save Changes?").waitFor();
  await tablet.pressBack(); // closes only the question
  await page.getByText("Save Changes?").waitFor({ state: "detached" });
  await page.waitForTimeout(100); // nobody presses the key again within the millisecond in which the question closes
  await tablet.pressBack();
  await tap("Discard Changes");
  await row("Van stock").waitFor();
  // Starting and discarding must not leave an empty checklist behind.
  expect(await stored()).toHaveLength(before);

  await start();
  await missing().tap();
  await page.getByRole("option", { name: "Filter" }).tap();
  await tap("Apply");
  await page.getByRole("option", { name: "Filter" }).waitFor({ state: "hidden" });
  // The draft has to be written before the next step, or there would be nothing for the save to
  // clear away.
  await expect.poll(() => tablet.readDrafts()).toContain("Filter");
  // From here on, deleting through the cache does nothing. The draft must therefore disappear with
  // the save itself and not in a separate step after it.
  await page.evaluate(() => {
    const { Cache } = com.tarvonel.client.offline.sal.model.utils;
    Object.assign(Cache, { deleteFromDBCache: () => {} }); // as if the power went right after the save
  });
  await tablet.pressBack();
  await tap("Save");
  await expect.poll(() => row("Van stock").innerText()).toContain("In Progress");
  expect(await tablet.readDrafts()).toBe("[]"); // otherwise the next new checklist would begin with these answers
  await row("Van stock").tap();
  await expect.poll(() => missing().inputValue()).toBe("Filter");
  await turnTo("End of Checklist");
  await tap("Submit");
  await expect.poll(() => row("Van stock").innerText()).toContain("3 Complete");
  // Starting, saving, resuming and submitting add one checklist in all, so resuming must not have
  // made a copy.
  expect(await stored()).toHaveLength(before + 1);
});

it("still has the answers of an open page after a power cut, until they are discarded", async () => {
  const missing = () => page.getByLabel("What is missing?", { exact: true });
  const start = () => row("Van stock").getByRole("button", { name: "Start New" }).tap();
  // Gives one row for each kept draft, so a length of 1 means that the answers have reached the
  // database and will outlast the restart.
  const isKept = async () => {
    const query = "SELECT value FROM ClientCache WHERE key LIKE 'DRAFT.CHECKLIST_ANSWERS.%'";
    return page.evaluate((query) => com.tarvonel.client.offline.sal.model.utils.execQuery({ query }), query);
  };
  await start();
  await missing().tap();
  await page.getByRole("option", { name: "Oil" }).tap();
  await tap("Apply");
  await expect.poll(isKept).toHaveLength(1);
  await page.evaluate(() => {
    // Adds a key to the stored answers and leaves the others alone. After the restart, Oil must
    // return to its question, while the answer without a question is shown as text so that it can
    // be typed elsewhere.
    const answered = "json_set(value, '$.Q_GONE', 'Seal leaks')"; // an answer to a question that the office has removed since
    const query = `UPDATE ClientCache SET value = ${answered} WHERE key LIKE 'DRAFT.CHECKLIST_ANSWERS.%'`;
    return com.tarvonel.client.offline.sal.model.utils.execQuery({ query });
  });

  await tablet.stop();
  await tablet.start();
  await tablet.waitUntilReady();
  await openChecklists();
  await start();
  const lost = page.getByText(/typed this: "Seal leaks"/);
  await lost.waitFor();
  await tap("OK");
  await lost.waitFor({ state: "hidden" });
  await expect.poll(() => missing().inputValue()).toBe("Oil");
  await tablet.pressBack();
  await tap("Discard Changes");
  await row("Van stock").waitFor();
  // A third start shows that discarding has removed the draft too: the field is ready, and empty.
  await start();
  await missing().tap({ trial: true });
  expect(await missing().inputValue()).toBe("");
  // Leaving by the button in the page must ask the same question as the back key.
  await tap("Checklists");
  await tap("Discard Changes");
  await row("Van stock").waitFor();
});

it("lets finished checklists be read, and nothing else", async () => {
  await tablet.waitUntilSynced(); // a sync would bring back what the test removes here
  // A finished checklist without a completion date must not upset the list or the choice between
  // copies.
  await page.evaluate(() => {
    const query = "UPDATE ZAVAZ__Checklist__c SET ZAVAZ__Completed_On__c = NULL WHERE Id = 'a5C000000000002EAA'";
    return com.tarvonel.client.offline.sal.model.utils.execQuery({ query });
  });
  await tablet.pressBack();
  await tap("Actions");
  await tap("Checklists");
  // Takes the number from the row's text, so "3 Complete" gives "3". It stays a string, because it
  // is compared with the text of the last choice.
  const [, copies] = (await row("Van stock").innerText()).match(/(\d+) Complete/)!;
  await row("Van stock").tap();
  await page.getByText(`There are ${copies} copies of Van stock. Select one to view.`).waitFor();
  await expect.poll(() => page.locator(".x-choice").last().innerText()).toBe(copies);
  await page.locator(".x-choice").last().tap();
  await heading("Stock (1/1)").waitFor();
  const answer = page.getByLabel("What is missing?", { exact: true });
  await expect.poll(() => answer.inputValue()).toBe("Hose set");
  // The field lies within an inert part of the page, so its answer can be seen but not changed.
  await expect.poll(() => answer.evaluate((input) => input.closest("[inert]") !== null)).toBe(true);
  await page.getByRole("button", { name: "Next" }).waitFor({ state: "hidden" });
  await tap("Checklists");

  await tap("Show Completed");
  await page.getByText("Completed Checklists").first().waitFor();
  const completed = (await stored()).filter(({ status }) => status === "Completed");
  // The list must have exactly as many rows as the database has completed checklists, with no
  // heading or empty row among them.
  await expect.poll(() => page.getByRole("row").filter({ visible: true }).count()).toBe(completed.length);
  await tablet.pressBack();
  await row("Site safety").waitFor();
});

it("leads from a checklist that the office has refused to its order", async () => {
  // Writes the refusal into the database directly, as the org has no reason to refuse anything
  // here. The checklist has no page of its own to go to from the list of conflicts, so View must
  // open the order.
  await page.evaluate(() => {
    const query = `INSERT INTO ClientSyncConflict (Id, operation, error_type, error_message, override_flag)
      SELECT Id, 'update', 'error', 'No access', '' FROM ZAVAZ__Checklist__c LIMIT 1`;
    return com.tarvonel.client.offline.sal.model.utils.execQuery({ query });
  });
  await tablet.pressBack();
  await tap("Tools");
  await tap("Resolve");
  await tap("View");
  await page.locator(".dpx-console-titlebar", { hasText: "WO-00001" }).waitFor();
  await page.evaluate(() => {
    const query = "DELETE FROM ClientSyncConflict"; // otherwise the application soon leads back to the list of conflicts
    return com.tarvonel.client.offline.sal.model.utils.execQuery({ query });
  });
});

it("asks before an answer from before a power cut replaces one that somebody has given since", async () => {
  const missing = () => page.getByLabel("What is missing?", { exact: true });
  // Returns only once the answer is in the draft. The tablet is stopped soon after the second
  // call, and an answer that isn't kept by then would be lost.
  const answer = async (item: string) => {
    await missing().tap();
    await page.getByRole("option", { name: item }).tap();
    await tap("Apply");
    await expect.poll(() => tablet.readDrafts()).toContain(item);
  };
  await openChecklists();
  await row("Van stock").getByRole("button", { name: "Start New" }).tap();
  await answer("Oil");
  await tablet.pressBack();
  await tap("Save");
  await row("Van stock").waitFor();
  // Brings the saved checklist to the office, which can change it later only if it has it.
  await tablet.sync();
  await row("Van stock").tap();
  await expect.poll(() => missing().inputValue()).toBe("Oil");
  await answer("Filter");
  // The stored checklist still says Oil, because Filter is only in the draft. That makes it
  // possible to find the checklist by its old answer.
  const [checklist] = await page.evaluate(() => {
    const query = "SELECT Id FROM ZAVAZ__Checklist__c WHERE ZAVAZ__ChecklistJSON__c LIKE '%\"Oil\"%'";
    return com.tarvonel.client.offline.sal.model.utils.execQuery<{ Id: string }>({ query });
  });
  await tablet.stop();
  // Three answers now compete: Oil as last synced, Filter in the draft on the tablet, and Hose set
  // from the office, given while the tablet is off.
  const given = { ...checklist!, ZAVAZ__ChecklistJSON__c: '{"Q9":"Hose set"}' };
  await (await Office.open(org)).change("ZAVAZ__Checklist__c", given);

  await tablet.start();
  await tablet.waitUntilReady();
  await tablet.sync();
  await openChecklists();
  await row("Van stock").tap();
  // The draft comes first on the page even though the sync has brought a newer answer.
  await expect.poll(() => missing().inputValue()).toContain("Filter");
  await tablet.pressBack();
  await tap("Save");
  await row("Van stock").waitFor();
  const conflicts = () =>
    page.evaluate(() => {
      const query = "SELECT Id FROM ClientSyncConflict WHERE error_type = 'conflict'";
      return com.tarvonel.client.offline.sal.model.utils.execQuery({ query });
    });
  // Saving must record a conflict for this one checklist, so that somebody decides between Filter
  // and Hose set.
  await expect.poll(conflicts).toEqual([checklist]);
});
