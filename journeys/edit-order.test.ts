// takes a minute or more
import type { Locator, Page } from "playwright-core";
import { expect, it } from "vitest";
import type { Device } from "./device.ts";
import { reachManyButtons } from "./many-buttons.ts";
import { shareDevice } from "./shared-device.ts";
import { waitingChanges } from "./waiting-changes.ts";

let device: Device;
/**
 * A snapshot of device.page. Device.start() opens a new page, so a test that restarts the device
 * must assign this again before it uses the helpers below, which read it on each call.
 */
let page: Page;

shareDevice("tablet", (filled) => {
  ({ device } = filled);
  page = device.page;
});

/**
 * A string must match the whole text, while a pattern decides for itself how much it matches.
 * Playwright counts covered elements as visible too, and an action fails on more than one match,
 * so callers add first() or last() where a text can stand twice.
 */
const seen = (text: string | RegExp): Locator =>
  page.getByText(text, { exact: typeof text === "string" }).filter({ visible: true });
/**
 * Without the exact match, "Save" would also find "Quick Save", and the tap would fail on two
 * matches.
 */
const button = (name: string | RegExp): Locator =>
  page.getByRole("button", { name, exact: typeof name === "string" }).filter({ visible: true });
/**
 * A label can also name elements that hold no value, so this keeps inputs and text areas, which
 * fill() and inputValue() need.
 */
const field = (label: string): Locator =>
  page.getByLabel(label, { exact: true }).and(page.locator("input, textarea")).filter({ visible: true });

/** Waits until the order is shown, and not being edited. */
const waitForOrder = () => button("Summary").waitFor();

/**
 * Resolves when the step is tapped, not when its page has loaded. Where the order's own page shows
 * the same things, wait for something that belongs to the edit page, such as "Quick Save", before
 * going on.
 */
const edit = (order: number, step = "Edit work order") => device.takeStep(order, step);

async function choose(label: string, choice: string): Promise<void> {
  await field(label).tap();
  await page.locator(".x-select-overlay").getByText(choice, { exact: true }).filter({ visible: true }).tap();
}

async function choices(label: string): Promise<string[]> {
  await field(label).tap();
  const options = page.locator(".x-select-overlay [role=option]").filter({ visible: true });
  // allInnerTexts() takes what is there at that moment without waiting, so a list that is still
  // opening would come back empty.
  await options.first().waitFor();
  const texts = await options.allInnerTexts();
  // Closes the list without choosing, so that the value stays and the next field can be tapped.
  await page.keyboard.press("Escape");
  return texts;
}

/** Tries to save; returns the list of issues. */
async function saveInVain(): Promise<string[]> {
  // Something has to stop this save: if it goes through, the wait for the count of issues runs out
  // and the test fails.
  await button("Save").tap();
  const count = page.locator(".dpx-issues[role=button]").filter({ visible: true });
  await count.tap();
  const listed = page.locator(".dpx-issue .x-button").filter({ visible: true });
  await listed.first().waitFor();
  const list = page.locator(".dpx-issue-panel > .x-inner").filter({ visible: true });
  // The difference is 0 when the whole list fits its box, so no issue is hidden below an edge.
  expect(await list.evaluate((box) => box.scrollHeight - box.clientHeight)).toBe(0);
  const issues = await listed.allInnerTexts();
  // The label has to agree with the list, also in its grammar: "1 Issue Found", but "2 Issues
  // Found".
  expect((await count.innerText()).trim()).toBe(`${issues.length} ${issues.length === 1 ? "Issue" : "Issues"} Found`);
  await page.keyboard.press("Escape");
  return issues;
}

/** Discards the changes, after going back to them once. */
async function leave(): Promise<void> {
  // Each round waits for the question, so a page that closes without asking fails here. After
  // "Continue Editing" the edit page must still be open, or the second "Cancel" could not be
  // tapped.
  for (const answer of ["Continue Editing", "Discard Changes"]) {
    await button("Cancel").tap();
    await seen("Discard Changes?").waitFor();
    await button(answer).tap();
  }
  await waitForOrder();
}

/** Returns the previous text. */
async function writeProblem(text: string): Promise<string> {
  // The long text has an editor of its own, which this indicator opens; "Update" takes the text
  // over into the edit page.
  await page.locator(".klor-textarea-extended-editable-indicator", { hasText: "Problem Description" }).tap();
  // Read before fill() replaces it, so that the caller can put the text back later.
  const before = await field("Problem Description").inputValue();
  await field("Problem Description").fill(text);
  await button("Update").tap();
  return before;
}

/** Picks a day in the field's calendar, counted from the chosen one. */
async function plan(days: number): Promise<void> {
  await field("Scheduled Date Time").tap();
  // The arrow keys move from the focused day, so the chosen day needs the focus first.
  await page.locator("td.selected").filter({ visible: true }).focus();
  // One press moves one day: plan(-1) presses ArrowLeft once, and a following plan(1) returns to
  // the day before that. Zero presses nothing and confirms the chosen day.
  for (let day = 0; day < Math.abs(days); day++) await page.keyboard.press(days < 0 ? "ArrowLeft" : "ArrowRight");
  await page.keyboard.press("Enter");
  await button("Done").tap();
}

/**
 * Sets the named filters and leaves the others as they are, so successive calls add up. A filter
 * that already has the wanted state is not tapped.
 */
async function filter(filters: Record<string, boolean>): Promise<void> {
  await button("Filters").tap();
  for (const [name, isOn] of Object.entries(filters)) await page.getByLabel(name).setChecked(isOn);
  await button("Apply").tap();
}

/** The names of the records in the open lookup. */
async function found(): Promise<string[]> {
  // The first row holds the column titles and is dropped. Of each other row, the first line of
  // text is the name. Nothing here waits for rows, so callers poll until the list is as expected.
  const [, ...rows] = await page.locator("dialog [role=row]").filter({ visible: true }).allInnerTexts();
  return rows.map((row) => row.trim().split("\n")[0]!);
}

// Two saves go through here: "Quick Save" on order 1 and "Save" on order 2. The edits of orders 4
// and 5 are discarded, and order 11 can't be edited, so the list at the end also proves that
// giving up an edit leaves nothing to sync.
it("edits an order by touch as far as its rules allow, and leaves exactly that for the next sync", async () => {
  await edit(1);
  await button("Quick Save").waitFor();
  await button("Start work").waitFor();
  // The note is worked out after a tap or a change of lines, so it is polled. Each call makes a
  // new poll.
  const note = () => expect.poll(() => field("Visit Note").inputValue());
  await note().toBe("Priority High");
  await field("Customer Down").tap();
  await note().toBe("Priority High, customer down");
  // Taking the tick away must restore the first text: the note is worked out anew, not added to.
  await field("Customer Down").tap();
  await note().toBe("Priority High");

  // The choices depend on each other: Record Type limits Priority, Order Type limits Purpose of
  // Visit, and that limits Billing Type. Each list is therefore read after the field that governs
  // it has been set.
  await choose("Record Type", "New installation");
  expect(await choices("Priority")).toEqual(["--None--", "High", "Medium"]);
  await choose("Record Type", "Service");
  expect(await choices("Priority")).toEqual(["--None--", "High", "Medium", "Low", "Critical"]);
  await choose("Order Type", "Maintenance");
  expect(await choices("Purpose of Visit")).toEqual(["--None--", "Inspection", "Calibration"]);
  await choose("Order Type", "Repair work");
  expect(await choices("Purpose of Visit")).toEqual(["--None--", "Breakdown", "Leak"]);
  await choose("Purpose of Visit", "Breakdown");
  expect(await choices("Billing Type")).toEqual(["--None--", "To be checked", "Time and material"]);

  await choose("Order Status", "--None--");
  expect(await saveInVain()).toEqual(["The field Order Status is required"]);
  await choose("Order Status", "Closed");
  const problem = await writeProblem("");
  expect(await saveInVain()).toEqual(["A closed order needs a problem description."]);
  await choose("Order Status", "Open");
  // The old text and an open status go back in, so that the next save in vain reports the date
  // alone.
  await writeProblem(problem);
  await plan(-1);
  // The message contains a date that depends on the day of the run, so a pattern stands in its
  // place.
  expect(await saveInVain()).toEqual([expect.stringMatching(/^Planned for .*, which is over\.$/)]);
  // Counted from the day chosen just before, this restores the original date.
  await plan(1);

  await field("Contact").tap();
  await expect.poll(found).toEqual(["Anna Brandt", "Ben Carlsen", "Clara Dietz"]);
  // The lookup opens limited to the order's account, which gives three contacts, and this filter
  // leaves one of them. Lifting the account's filter then gives three with a mobile number from
  // all accounts, and lifting this one too gives all six.
  await filter({ "With mobile number": true });
  await expect.poll(found).toEqual(["Anna Brandt"]);
  await filter({ "Only for Account: Northfield Dairy": false });
  await expect.poll(found).toHaveLength(3);
  await filter({ "With mobile number": false });
  await expect.poll(found).toHaveLength(6);
  // The edit page below has a "Cancel" as well, which counts as visible although it is covered;
  // the lookup's comes last.
  await button("Cancel").last().tap();
  await field("Component").tap();
  await expect.poll(found).toHaveLength(5);
  await button("Cancel").last().tap();

  // The button's label ends in the number of lines, so a pattern finds it whatever the number is.
  await button(/^Parts/).tap();
  await button("Add").first().tap();
  const usual = page.viewportSize()!;
  await page.setViewportSize({ width: 600, height: 960 }); // even a small tablet shows the names in full
  const name = page.locator("dialog .x-lines", { hasText: "Filling Machine FM-20" });
  // Text that was cut off would make the content higher than its box.
  expect(await name.evaluate((text) => text.scrollHeight <= text.clientHeight)).toBe(true);
  await page.setViewportSize(usual);
  await filter({ "In my van": true });
  await expect.poll(found).toEqual(["Seal Kit SK-1", "Valve V-10"]);
  // The same product can also stand in the lines of the page below; the last match is the one in
  // the lookup.
  for (const product of ["Seal Kit SK-1", "Valve V-10"]) await seen(product).last().tap();
  await button("Add Selected").tap();
  await button("Parts (5)").waitFor();
  await note().toBe("5 parts lines");
  const lines = page.locator("[role=row]", { hasText: /SK-1|V-10/ }).filter({ visible: true });
  // Counted from 0, this is the first of the two lines just added. "Next" then leads to the
  // second, the valve.
  await lines.nth(2).tap();
  const line = () =>
    Promise.all(
      ["Product", "Actual Quantity", "Actual Price", "From Location"].map((name) => field(name).last().inputValue()),
    );
  await expect.poll(line).toEqual(["Seal Kit SK-1", "1.00", "12.50", "Van 7"]);
  expect(await page.getByLabel("Is Billable").isChecked()).toBe(true);
  expect(await field("Date Requested").inputValue()).not.toBe("");
  await button("Next").tap();
  await button("OK").tap();
  await expect.poll(line).toEqual(["Valve V-10", "1.00", "65.00", "Van 7"]);
  await button("Done").tap();
  await lines.first().tap();
  await field("Actual Quantity").fill("150");
  await button("Done").tap();
  // This notice would stay for ten minutes, far longer than the wait below lasts. If it goes, the
  // failed save has removed it, and not its own time limit.
  await page.evaluate(() => void KLOR.Msg.toast({ text: "Saved", duration: 600_000 }));
  expect(await saveInVain()).toEqual(["Parts: At most 100 pieces a line."]);
  await page.getByText("Saved", { exact: true }).waitFor({ state: "hidden" }); // it was about an earlier save
  await seen("1 Issue Found").tap();
  await seen("Parts: At most 100 pieces a line.").tap(); // opens the line that breaks the rule
  await field("Actual Quantity").fill("4");
  // Leaving the quantity field lets the line's formula run: 4 pieces at 12.50 make 50.00.
  await field("Actual Price").tap();
  await expect.poll(() => field("Estimated Line Total").inputValue()).toBe("50.00");
  // The order still counts the line with 150 pieces: 150 × 12.50 = 1,875.00, and the other lines
  // make 570.00. After "Done" the line counts 50.00, which gives 620.00.
  expect(await field("Estimated Total").inputValue()).toBe("2,445.00"); // until the line is confirmed
  await button("Done").tap();
  await expect.poll(() => field("Estimated Total").inputValue()).toBe("620.00");
  await button("Quick Save").tap();
  await device.waitForNotice("Saved Successfully");
  // Each entry has the record, what happens to it, and for updates the fields that changed. Lines
  // that were added here have no Id from the org yet and appear as new.
  const changes = [
    ["a0L000000000001EAA", "update detail", "ZAVAZ__Actual_Quantity2__c", "ZAVAZ__Estimated_Line_Total__c"],
    ["a0L new", "insert detail"],
    ["a0L new", "insert detail"],
    ["a0W000000000001EAA", "update master", "ZAVAZ__Visit_Note__c", "ZAVAZ__Estimated_Total__c"],
  ];
  expect(await waitingChanges(page)).toEqual(changes);

  await button("Actions").filter({ visible: true }).first().tap();
  await button("Edit line").tap();
  await seen('Changes to "Edit work order" are automatically saved when you select a linked action.').waitFor();
  await button("Cancel").last().tap();
  // While the question is still there, the page has two "Cancel" buttons, and leave() would fail
  // on them.
  await seen(/linked action/).waitFor({ state: "hidden" });
  await leave();

  // This order has no parts, which is a warning: once it is confirmed, the same save goes through.
  // The issue of order 4 below is not confirmed, and that edit is given up.
  await edit(2);
  expect(await saveInVain()).toEqual(["Parts: Work Detail has no lines."]);
  await device.confirmWarnings();
  await button("Save").tap();
  await waitForOrder();

  await edit(4);
  expect(await saveInVain()).toEqual(['Critical order WO-00004: check contact and "Customer Down".']);
  await leave();

  await edit(5);
  await field("Account").tap();
  await seen("Lakeside Brewery").last().tap();
  // Choosing another account also fills in the address.
  await expect.poll(() => field("City").inputValue()).toBe("Preetz");
  await leave();

  await edit(11);
  await seen("A canceled order can't be edited.").waitFor();
  await button("OK").tap();
  await waitForOrder();
  expect(await waitingChanges(page)).toEqual([
    ...changes,
    ["a0W000000000002EAA", "update master", "ZAVAZ__Estimated_Total__c"],
  ]);
});

// The two warnings come one after the other, each stopping a save of its own. The first
// confirmation must outlast the second save, and both must outlast "Quick Save", since the final
// "Save" has to go through without a list.
it("saves an order once every warning is confirmed, whoever has warned", async () => {
  await edit(9);
  await plan(-1);
  const warnings = [await saveInVain()];
  await device.confirmWarnings();
  warnings.push(await saveInVain());
  await device.confirmWarnings();
  await button("Quick Save").tap();
  await seen("Saved Successfully").waitFor();
  await button("Save").tap();
  await waitForOrder();
  expect(warnings).toEqual([["Parts: Work Detail has no lines."], [expect.stringContaining("which is over")]]);
});

it("asks about a confirmed warning no more after a linked action", async () => {
  // The last tap agrees to the automatic save that comes before a linked action. That save obeys
  // the same rules as "Save", so a warning can stop it and the line doesn't open.
  const editLine = async () => {
    await page.locator("[role=row]").getByRole("button", { name: "Actions" }).filter({ visible: true }).first().tap();
    await button("Edit line").tap();
    await button("OK").tap();
  };
  await edit(6);
  await plan(-1);
  // The past date stops this first attempt. After the confirmation, the second one gets through to
  // the line.
  await editLine();
  await device.confirmWarnings();
  await editLine();
  // On the page of a linked action, this button bears the name of the process that it leads back
  // to, so it shows that the line's page is open.
  await button("Edit work order").waitFor();
  await button("Save").tap();
  // The line's page and the order's page both have a "Save". City belongs to the order's, so
  // waiting for it keeps the next tap from hitting the wrong one.
  await field("City").waitFor();
  await button("Save").tap();
  await waitForOrder();
});

it("makes one new order out of an old one, however often Save is tapped, and adds parts to the old one", async () => {
  // Counts in the device's own database. The function runs in the page and can't see variables of
  // the test, so the table and the condition are handed over as arguments. An empty table name
  // means the orders themselves.
  const count = (table: string, where: string) =>
    page.evaluate(
      ([table, where]) =>
        com.tarvonel.client.offline.sal.model.utils
          .execQuery({ query: `SELECT COUNT(*) AS count FROM ZAVAZ__Service_Order${table}__c WHERE ${where}` })
          .then(([row]) => row!["count"]),
      [table, where] as const,
    );
  await edit(1, "Follow-up order");
  // wait for the new order, since the one below it also has parts
  await expect.poll(() => field("City").inputValue()).toBe("Kiel");
  // The second tap arrives while the first save is under way, and must not create another order.
  await button("Save").dblclick();
  await waitForOrder();
  await device.waitForNotice('You will find the new record under "Recents"'); // the page shows the old one
  expect(await count("", "Id LIKE '%_local_%' AND ZAVAZ__City__c = 'Kiel'")).toBe(1);
  expect(await count("", "Name = 'WO-00001' AND ZAVAZ__Visit_Count__c = 4")).toBe(1);

  await edit(6, "Order parts again");
  // The copied lines have to be there before the save, or there would be fewer to order.
  await button("Parts (3)").waitFor();
  await button("Save").tap();
  await button("Ordered parts (3)").waitFor();
});

it("opens a linked action on the copied line that was tapped, also where the save has sorted it elsewhere", async () => {
  await page.evaluate(async () => {
    const field = "ZAVAZ__Actual_Quantity2__c";
    // With the highest quantity first, the line that gets 99 below moves from the end of the list
    // to its top when it is saved.
    const sorting = { lstSortingRec: [{ queryField: field, fieldAPIName: field, sortingOrder: "DESC" }] };
    // The follow-up process has to offer linked actions on its parts, so it borrows the targets of
    // the existing links. Stored page layouts are deleted as well, since they would still show the
    // process without these changes.
    const queryArray = [
      `UPDATE SFProcessComponent SET advanced_options = '${JSON.stringify(sorting)}' WHERE Id = 'C_WO_FOLLOWUP_PARTS'`,
      `INSERT INTO SFLinkedProcess (source_header, source_detail, target_header)
        SELECT process_id, Id, target_header FROM SFProcessComponent, SFLinkedProcess WHERE Id = 'C_WO_FOLLOWUP_PARTS'`,
      "DELETE FROM ClientCache WHERE key LIKE '%GetPageLayout_%'",
    ];
    await com.tarvonel.client.offline.sal.model.utils.execQuery({ queryArray });
  });
  await edit(1, "Order parts again");
  await button("Save").tap();
  await waitForOrder();
  await edit(1, "Follow-up order");
  await expect.poll(() => field("City").inputValue()).toBe("Kiel");
  // Looked up anew at each use. The line keeps its place until the save, so after "Done" this is
  // still the line that was edited.
  const last = page.locator(".dpx-lines [role=row]", { hasText: "Seal Kit" }).filter({ visible: true }).last();
  await last.tap();
  await field("Actual Quantity").fill("99");
  await button("Done").tap();
  await last.getByRole("button", { name: "Actions" }).tap();
  await button("Edit line").tap();
  await button("OK").tap();
  await button("Follow-up order").waitFor();
  // The quantity identifies the line: 99.00 proves that the action followed the tapped line, and
  // not the place where it had been.
  await expect.poll(() => field("Actual Quantity").inputValue()).toBe("99.00");
  await button("Save").tap();
  await field("City").waitFor();
});

it("opens another process for the copy of a line, and not for the line that it was copied from", async () => {
  await page.evaluate(async () => {
    const { execQuery } = com.tarvonel.client.offline.sal.model.utils;
    // The join gives a row for each existing link; the limit keeps one, so the lines offer a
    // single "Edit line".
    await execQuery({
      query: `INSERT INTO SFLinkedProcess (source_header, source_detail, target_header)
        SELECT process_id, Id, target_header FROM SFProcessComponent, SFLinkedProcess WHERE Id = 'C_WO_REORDER_PARTS' LIMIT 1`,
    });
    await execQuery({ query: "DELETE FROM ClientCache WHERE key LIKE '%GetPageLayout_%'" });
  });
  await edit(7, "Order parts again");
  await page.locator("[role=row]").getByRole("button", { name: "Actions" }).filter({ visible: true }).first().tap();
  await button("Edit line").tap();
  await button("OK").tap();
  // The fields are empty while the line is loading. Without this wait, the empty name below would
  // prove nothing.
  await expect.poll(() => field("Product").inputValue()).not.toBe("");
  expect(await field("Name").inputValue()).toBe(""); // only the org numbers the lines
  await button("Order parts again").tap();
  await button("Discard Changes").tap();
  await button("Parts (1)").waitFor(); // the copy of the order has only the new part
  await leave();
});

it("returns from a linked action that is given up while it is loading", async () => {
  await edit(7);
  await page.locator("[role=row]").getByRole("button", { name: "Actions" }).filter({ visible: true }).first().tap();
  await button("Edit line").tap();
  // Not awaited yet: the loop has to be running in the page before the tap below starts the
  // loading, which may be over before a call from the test could arrive.
  const isGivenUp = page.evaluate(async () => {
    const page = [...document.querySelectorAll(".widget-dpx-delivery-editview-view")].at(-1)!;
    // The toolbar goes away when loading begins. Checking on each frame catches that moment.
    while (page.querySelector(".dpx-edit-toolbar")) await new Promise(requestAnimationFrame);
    document.dispatchEvent(new Event("backbutton"));
    const answer = [...document.querySelectorAll("button")].find(
      ({ textContent }) => textContent === "Discard Changes",
    );
    answer!.click();
    // Still no toolbar means that the action was given up before it had loaded.
    return !page.querySelector(".dpx-edit-toolbar");
  });
  await button("OK").tap();
  expect(await isGivenUp).toBe(true);
  // The edit page must be usable again: it takes a change and saves it.
  await field("City").fill("Plön");
  await button("Save").tap();
  await waitForOrder();
  await seen("Plön").first().waitFor();
});

it("has room for every button of an office that has many", async () => {
  await reachManyButtons(device);
  await leave();
});

it("counts as unsaved work only what was typed, and not what formulas find anew", async () => {
  await page.evaluate(async () => {
    // No line's stored total fits its quantity and price any more, so opening a line makes its
    // formula change a value that nobody has typed.
    const query = "UPDATE ZAVAZ__Service_Order_Line__c SET ZAVAZ__Estimated_Line_Total__c = 1";
    await com.tarvonel.client.offline.sal.model.utils.execQuery({ query });
  });
  await edit(1);
  await button("Quick Save").waitFor();
  await page.locator(".dpx-lines [role=row]", { hasText: "SK-1" }).filter({ visible: true }).first().tap();
  await field("Actual Quantity").waitFor();
  await button("Done").tap();
  // That no draft appears can't be polled for, since the list is empty at the start as well.
  await page.waitForTimeout(1000); // drafts are saved when typing pauses
  expect(await device.readDrafts()).toBe("[]");
  await page.locator(".dpx-lines [role=row]", { hasText: "SK-1" }).filter({ visible: true }).first().tap();
  await field("Actual Quantity").fill("37");
  await button("Done").tap(); // before the typing pauses
  await expect.poll(() => device.readDrafts()).toContain("37");
  await leave();
});

it("gives back what was typed when the tablet goes off in the middle of an edit, until it is saved", async () => {
  // Leaves the editor open without "Update", so the draft has to include text that the edit page
  // has not taken over yet.
  const writeLong = async (label: string, text: string) => {
    await page.locator(".klor-textarea-extended-editable-indicator", { hasText: label }).tap();
    await field(label).fill(text);
  };
  const ZIP = "24103"; // drafts also contain the old value, so this finds the emptied field
  // Each key is a text that the drafts must contain once its action is done.
  const work = {
    [ZIP]: () => field("Zip").locator("..").getByRole("button", { name: "Clear" }).tap(),
    Plön: () => field("City").fill("Plön"),
    "New seal": async () => {
      // The second "Add" belongs to the work lines, the first one to the parts.
      await button("Add").nth(1).tap();
      await writeLong("Work Description", "New seal");
    },
    "Leaks at night": () => writeLong("Problem Description", "Leaks at night"),
  };
  // some offices leave the order's number out of the page
  await page.evaluate(async () => {
    const { execQuery } = com.tarvonel.client.offline.sal.model.utils;
    // The path of the first field in the first section of the page's header.
    const number = "'$.header.sections[0].fields[0]'";
    const layout = `UPDATE SFPageLayout SET page_data = json_remove(page_data, ${number})`;
    await execQuery({ query: `${layout} WHERE page_layout_id = 'PL_WO_EDIT'` });
    await execQuery({ query: "DELETE FROM ClientCache WHERE key LIKE '%GetPageLayout_%'" });
  });
  // Nothing is saved between the rounds, so each one must carry on the work of those before it
  // through another restart. At the end, the draft holds all four changes.
  for (const [typed, begin] of Object.entries(work)) {
    await edit(3);
    await begin();
    // The device may go off once the draft is written; stopped sooner, it would lose what was
    // typed.
    await expect.poll(() => device.readDrafts()).toContain(typed);
    await device.stop();
    await device.start();
    page = device.page;
    await seen(/^"Edit work order WO-00003" was closed before it was saved. Open it again/).waitFor();
    await button("OK").tap();
  }
  await edit(3);
  await expect.poll(() => field("City").inputValue()).toBe("Plön");
  expect(await field("Zip").inputValue()).toBe("");
  await button("Save").tap();
  await device.confirmWarnings(); // the new work has no end yet
  await button("Save").tap();
  await waitForOrder();
  for (const text of Object.keys(work)) if (text !== ZIP) await seen(text).first().waitFor();
});

it("asks nobody to stay for the sake of a page that a configuration sync has closed under an open line", async () => {
  await edit(1);
  await button("Quick Save").waitFor(); // wait for the edit page, since the order's own page lists the same lines
  await page.locator("[role=row]", { hasText: "SK-1" }).filter({ visible: true }).first().tap();
  await field("Actual Quantity").fill("5");
  await device.sync("CONFIG");
  await seen(/^"Edit work order WO-00001" was closed before it was saved/).waitFor();
  await button("OK").tap();
  // dispatchEvent() returns false if a listener has cancelled the event, which is how a page asks
  // the user to stay. The result is therefore true when the question would come.
  const isAsked = () => page.evaluate(() => !dispatchEvent(new Event("beforeunload", { cancelable: true })));
  expect(await isAsked()).toBe(false);
});

it("keeps what was typed just before Save, even if the tablet goes off before the office's snippet lets the save begin", async () => {
  // The order is opened while it still has its name. Afterwards takeStep() could not be used,
  // since it waits for the number that is removed below.
  await device.showRecord("a0W000000000007EAA");
  await seen("WO-00007").first().waitFor();
  await page.evaluate(async () => {
    const { execQuery } = com.tarvonel.client.offline.sal.model.utils;
    // Holds the save back for ten minutes, so the device goes off while the save is still waiting
    // to begin.
    const snippet = "setTimeout($RETURN, 600000, context);";
    await execQuery({ query: `UPDATE ZAVAZ__Code_Snippet__c SET ZAVAZ__Data__c = '${snippet}'` });
    // like a new order, which gets its name from the server
    await execQuery({ query: "UPDATE ZAVAZ__Service_Order__c SET Name = '' WHERE Name = 'WO-00007'" });
  });
  await button("Actions").tap();
  await button("Edit work order").tap();
  await button("Quick Save").waitFor();
  // The function below needs the button itself, so that both clicks happen in one go within the
  // page, with no pause in which a draft could be written.
  const save = await button("Save").elementHandle();
  await field("Customer Down").evaluate((box: HTMLElement, save) => {
    box.click();
    (save as HTMLElement).click(); // before the typing pauses
  }, save);
  await expect.poll(() => device.readDrafts()).toContain("Customer_Down");
  await device.stop();
  await device.start();
  page = device.page;
  // Without a number, the message names the order by its account.
  await seen(/^"Edit work order Northfield Dairy" was closed before it was saved/).waitFor();
  await button("OK").tap();
});
