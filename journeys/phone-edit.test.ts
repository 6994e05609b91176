// takes a minute or more
import type { Locator, Page } from "playwright-core";
import { expect, it } from "vitest";
import type { Device } from "./device.ts";
import type { FilledDevice } from "./filled-device.ts";
import { dragFrom } from "./finger.ts";
import { reachManyButtons } from "./many-buttons.ts";
import { shareDevice } from "./shared-device.ts";
import { waitingChanges } from "./waiting-changes.ts";

let filled: FilledDevice;
let device: Device;
/**
 * The helpers read this variable at each call, so a test that restarts the device only needs to
 * assign the new page.
 */
let page: Page;

shareDevice("phone", (shared) => {
  filled = shared;
  ({ device } = filled);
  ({ page } = device);
});

/**
 * A string has to match the whole text, while a pattern sets its own limits. Without first(),
 * waiting fails if two visible elements match, so callers add first() where a text can occur
 * twice.
 */
const seen = (text: string | RegExp): Locator =>
  page.getByText(text, { exact: typeof text === "string" }).filter({ visible: true });
const button = (name: string | RegExp): Locator =>
  page.getByRole("button", { name, exact: typeof name === "string" }).filter({ visible: true });
/**
 * Narrows the label's matches to elements that can be typed into; values that are only shown go
 * through read.
 */
const field = (label: string): Locator =>
  page.getByLabel(label, { exact: true }).and(page.locator("input, textarea")).filter({ visible: true });
/** Reads a field that can't be changed, which isn't an input. */
const read = (label: string): Promise<string> =>
  page.locator(".klor-readonly-editor", { hasText: label }).filter({ visible: true }).innerText();

async function edit(order: number): Promise<void> {
  await device.takeStep(order, "Edit work order");
  await field("City").tap(); // waits until nothing covers the page
}

/** Waits until the order is shown, and not being edited. */
async function waitForOrder(): Promise<void> {
  await button("Summary").waitFor();
}

/** Does everything at once: each step begins before the last one is over. */
function tapAndPressBack(names: string[], times: number): Promise<void> {
  // All of this runs in one go inside the page, so no timer or promise of the application gets a
  // turn between the clicks and the back presses. Separate taps from the test would leave such
  // gaps.
  return page.evaluate(
    ({ names, times }) => {
      // The buttons are collected before the first click. A button that only appears as a result
      // of an earlier click is not found, and the call fails.
      const buttons = [...document.querySelectorAll("button")].filter((button) => button.checkVisibility());
      for (const name of names) buttons.find(({ textContent }) => textContent === name)!.click();
      for (let press = 0; press < times; press++) document.hardwareBackHandler!();
    },
    { names, times },
  );
}

async function choose(label: string, choice: string): Promise<void> {
  await field(label).tap();
  const choices = page.locator(".x-select-overlay").filter({ visible: true });
  await choices.getByText(choice, { exact: true }).tap();
  // The list has to be gone before the caller's next tap, which it could otherwise cover.
  await choices.waitFor({ state: "hidden" });
}

/** Tries to save, and expects exactly one issue. */
async function expectRefusal(reason: string | RegExp): Promise<void> {
  await button("Save").tap();
  // This title stands for a single issue; several are announced with their number, as in "3 Issues
  // Found". The form stays open afterwards, so the caller can correct the entry.
  await seen("Missing or Incorrect Entry").waitFor();
  await seen(reason).waitFor();
  await button("Review and Update").tap();
}

const openProblem = () =>
  page
    .locator(".klor-textarea-extended-editable-indicator", { hasText: "Problem Description" })
    .filter({ visible: true })
    .tap();

/** Returns the previous text. */
async function writeProblem(text: string): Promise<string> {
  await openProblem();
  // Read before filling, so that a test can empty the text and later put the old one back.
  const before = await field("Problem Description").inputValue();
  await field("Problem Description").fill(text);
  await button("Update").tap();
  return before;
}

/**
 * Expects the question about discarding, which also comes when nothing was changed: some tests
 * open an order and leave it straight away.
 */
async function leave(): Promise<void> {
  await button("Cancel").tap();
  await button("Discard Changes").tap();
  await waitForOrder();
}

/** Adds a line, and picks its product. */
async function addPart(product: string): Promise<void> {
  await button("Add").tap();
  await field("Actual Quantity").waitFor();
  // The order's own form can hold a field of the same name, so the last one is taken, which
  // belongs to the line just opened.
  await field("Product").last().tap();
  await page.getByPlaceholder("Search").filter({ visible: true }).fill(product);
  await seen(product).tap();
  // The price arrives some time after the product is picked. Waiting for it here lets callers read
  // it at once.
  await expect.poll(() => field("Actual Price").inputValue()).not.toBe("");
}

it("edits an order and its lines with one thumb, and leaves exactly that for the next sync", async () => {
  await edit(1);
  await choose("Order Status", "--None--");
  await button("Work Order").tap(); // collapses the section with the field
  await expectRefusal("The field Order Status is required");
  // The field can be reached again although its section was collapsed: the refusal has opened it.
  await choose("Order Status", "Closed");
  const problem = await writeProblem("");
  await expectRefusal("A closed order needs a problem description.");
  await writeProblem(problem);
  // Status and description are now back to their first values, which is why neither is in the list
  // of waiting changes at the end.
  await choose("Order Status", "Open");
  await field("Customer Down").tap();
  await expect.poll(() => read("Visit Note")).toContain("Priority High, customer down");
  // The second tap takes the flag back, but the note it caused stays and is among the waiting
  // changes below.
  await field("Customer Down").tap();

  await button("Parts (3)").tap();
  for (const [product, price] of [
    ["Seal Kit SK-1", "12.50"],
    ["Valve V-10", "65.00"],
  ] as const) {
    await addPart(product);
    expect(await field("Actual Price").inputValue()).toBe(price);
    // The line total shows the price of one piece, since the quantity hasn't been touched.
    expect(await read("Estimated Line Total")).toContain(price);
    expect(await read("From Location")).toContain("Van 7");
    await button("Update").tap();
    await button("Add").waitFor();
    const { y } = (await button("Add").boundingBox())!; // it is at the same height as before, where the thumb is
    // Heights are measured downwards from the top, so a smaller y means that Add stands above
    // Save.
    expect(y).toBeLessThan((await button("Save").boundingBox())!.y);
  }
  await button("Parts (5)").waitFor();
  // Two lines have this product by now. The first is the one the order came with, so the change
  // ends up as an update of a stored line and not as part of an insert.
  await button("Seal Kit SK-1").first().tap();
  await field("Actual Quantity").fill("150");
  // Update accepts 150 pieces; the limit of 100 is checked when the whole order is saved.
  await button("Update").tap();
  await expectRefusal("Parts: At most 100 pieces a line."); // this also opens the line
  await field("Actual Quantity").fill("4");
  // Moves the focus out of the quantity, after which the total follows: 4 × 12.50 = 50.00.
  await field("Actual Price").tap();
  await expect.poll(() => read("Estimated Line Total")).toContain("50.00");
  await button("Update").tap();
  await button("Save").tap();
  await waitForOrder();
  await seen("620.00").waitFor();
  // One changed line, two new ones and the order itself, and nothing from the saves that were
  // refused.
  expect(await waitingChanges(page)).toEqual([
    ["a0L000000000001EAA", "update detail", "ZAVAZ__Actual_Quantity2__c", "ZAVAZ__Estimated_Line_Total__c"],
    ["a0L new", "insert detail"],
    ["a0L new", "insert detail"],
    ["a0W000000000001EAA", "update master", "ZAVAZ__Visit_Note__c", "ZAVAZ__Estimated_Total__c"],
  ]);
});

it("forgets a line that was given up, and removes one that is not wanted any more", async () => {
  await edit(6);
  await button("Parts (3)").tap();
  await addPart("Drive Motor DM-7");
  // Both the order and the line have a Cancel button; the last one belongs to the line. Only the
  // line is given up, so the count stays at three.
  await button("Cancel").last().tap();
  await button("Discard Changes").tap();
  await button("Parts (3)").waitFor();
  await button("Dosing Pump P-4").tap();
  await button("Remove").tap();
  await button("Yes").tap();
  await button("Parts (2)").waitFor();
  // Discards the removal together with the edit, so the order has three parts again when it is
  // opened below.
  await leave();
  await edit(6); // the order isn't locked any more
  await button("Parts (3)").waitFor();
  await button("Save").waitFor();
  await leave();
});

it("asks about each warning once, and lists issues where there are several", async () => {
  await edit(2);
  await choose("Order Status", "--None--");
  await page.locator(".klor-lookup", { hasText: "Account" }).getByRole("button", { name: "Clear" }).tap();
  await button("Work Order").tap(); // collapses the section with the fields
  await button("Save").tap();
  await seen("3 Issues Found").waitFor();
  // A tap on an issue leads to its field and opens the collapsed section around it.
  await seen("The field Account is required").tap();
  await field("Account").waitFor();
  await leave();

  await edit(2);
  await choose("Priority", "Critical");
  await button("Save").tap();
  await seen("Parts: Work Detail has no lines.").waitFor();
  // The question lies over the form and has a Save button of its own, which comes last. Confirming
  // it leads to the next warning.
  await button("Save").last().tap();
  await seen(/^Critical order WO-00002/).waitFor();
  await button("Cancel").last().tap();
  await seen(/^Critical order WO-00002/).waitFor({ state: "hidden" });
  // The warning about lines was confirmed and isn't asked again. The one about the critical order
  // was cancelled, so it comes back.
  await button("Save").tap();
  await seen(/^Critical order WO-00002/).waitFor();
  await button("Save").last().tap();
  await waitForOrder();
  await seen("Critical").waitFor();
});

it("takes a finger that slides a little off a button for a tap", async () => {
  await edit(3);
  const { x, y, width } = (await button("Cancel").boundingBox())!;
  // The finger lands in the middle, 20 pixels below the top edge, and slides 30 to the left. On a
  // button 40 wide that ends 10 pixels outside.
  await dragFrom(page, { x: x + width / 2, y: y + 20 }, -30, 0);
  await button("Discard Changes").tap();
  await waitForOrder();
});

it("keeps the field in sight that is being filled in, when the phone is turned or its keyboard comes up", async () => {
  const upright = page.viewportSize()!;
  const staysInSight = async (label: string) => {
    // The sizes stand for a turned phone, a turned phone with its keyboard, an upright one with
    // its keyboard, and a small screen. From 390 by 844 the first three become 844 by 390, 844 by
    // 195 and 390 by 422.
    for (const size of [
      { width: upright.height, height: upright.width },
      { width: upright.height, height: upright.width / 2 },
      { width: upright.width, height: upright.height / 2 },
      { width: 360, height: 320 },
    ]) {
      await page.setViewportSize(size);
      const isInSight = () =>
        field(label).evaluate((field) => {
          const { x, y, width, height } = field.getBoundingClientRect();
          // Asks which element lies at the middle of the field. The answer differs both when the
          // field is scrolled out of view and when something covers it, which its position alone
          // wouldn't tell.
          return document.elementFromPoint(x + width / 2, y + height / 2) === field;
        });
      // The scrolling that follows a change of size takes a moment, so the check is repeated until
      // it holds.
      await expect.poll(isInSight).toBe(true);
    }
    await page.setViewportSize(upright);
  };
  await edit(3);
  await staysInSight("City");
  // also after scrolling away to read
  await field("Priority").focus();
  await field("City").evaluate((field) => {
    // The listener is there before the scrolling starts, or the event could be missed. It listens
    // in the capture phase because the scrollend of an inner element doesn't bubble up to the
    // window. Without any scrolling the promise would stay open, so the focus goes to another
    // field first.
    const isThere = new Promise((resolve) => window.addEventListener("scrollend", () => resolve(true), true));
    field.closest(".x-field")!.scrollIntoView();
    return isThere;
  });
  await staysInSight("City");
  await button(/^Parts/).tap();
  await button("Seal Kit SK-1").tap();
  await field("Actual Price").tap();
  await staysInSight("Actual Price");
  // twice as large, as some people set their phone
  await page.addStyleTag({ content: ".dpx-way .x-label { font: 28px / 36px sans-serif !important }" });
  await staysInSight("Actual Price");
  // Gives up the line first, then waits for the order's form before leaving that too.
  await button("Cancel").last().tap();
  await button("Discard Changes").tap();
  await button("Save").waitFor();
  await leave();
});

it("keeps what is being typed while a sync brings other news of the same order", async () => {
  await edit(3);
  await field("City").fill("Plön");
  await openProblem();
  const text = field("Problem Description");
  // Fifty lines make the text longer than the screen, so typing goes on at an end that has to be
  // scrolled to.
  await text.fill(`${"More than the screen can show.\n".repeat(50)}Leaks`);
  filled.org.happen("somebody else changes WO-00003");
  // Not awaited yet, so that the typing below falls into the running sync.
  const synced = device.sync();
  await text.pressSequentially(" at the valve");
  await synced;
  await button("Update").tap();
  await button("Save").tap();
  await waitForOrder();
  // The pattern needs both halves joined, "Leaks" from before the sync and "at the valve" from
  // during it.
  for (const value of ["Plön", /Leaks at the valve$/, "Medium"]) await seen(value).waitFor();
});

it("goes back one screen at a time, whatever is under way", async () => {
  // Position in the application's stack of screens: one higher for a screen that opens, one lower
  // for one that closes.
  const depth = () =>
    page.evaluate(() => KLOR.getClient().getServiceInstance("com.tarvonel.client.statemanager")!.getIndex());
  await edit(1);
  const page1 = await depth();
  await button(/^Parts/).tap();
  await button("Dosing Pump P-4").tap();
  await field("Actual Quantity").tap();
  await field("Actual Quantity").fill("2");
  await field("Component").last().tap();
  await seen("Find Component").waitFor();
  await button("Menu").tap();
  await button("Calendar").tap();
  await button("Continue Editing").tap();
  await seen("Discard Changes?").waitFor({ state: "hidden" });
  // Two screens are open above the order, the line and the search for a component. This closes the
  // search and leaves the line at page1 + 1; the next press asks about the line.
  await device.pressBack();
  await expect.poll(depth).toBe(page1 + 1);
  await device.pressBack();
  await button("Discard Changes").tap();
  await expect.poll(depth).toBe(page1);

  await tapAndPressBack(["Add"], 1);
  await expect.poll(depth).toBe(page1 + 1); // the new line has opened behind the question
  await button("Discard Changes").tap();
  await waitForOrder();
  // The question came while the order was on top, so discarding ends the whole edit, with the new
  // line that opened meanwhile. That is one below the form, where the order is shown.
  expect(await depth()).toBe(page1 - 1);
  await edit(1);
  await field("City").fill("Plön");
  await tapAndPressBack(["Start work"], 1);
  await button("Discard Changes").tap();
  await waitForOrder();

  await edit(1); // there is no message about lost work
  const page2 = await depth();
  await field("City").fill("Preetz");
  // Three presses come while the order is being saved. The text must still be stored, and only the
  // form may close, so the depth falls by one and not by three.
  await tapAndPressBack(["Save"], 3);
  await waitForOrder();
  await seen("Preetz").waitFor();
  expect(await depth()).toBe(page2 - 1);
});

it("doesn't ask whether to discard what a tap on Save is about to store", async () => {
  await edit(1);
  await field("City").fill("Kappeln");
  await tapAndPressBack(["Start work", "Save"], 1); // the second one is put off
  await waitForOrder();
  for (const value of ["Kappeln", "In Progress"]) await seen(value).waitFor();
  // Looks once, without waiting, so it has to come after the order is shown again.
  expect(await button("Discard Changes").count()).toBe(0);
});

it("leaves the files alone where an order is only shown, since another page edits it", async () => {
  await edit(4);
  // Opens a second edit page for the same order on top of the first, which the interface itself
  // might not offer.
  await page.evaluate(() => {
    const options = { KLOR_processId: "WO_EDIT", KLOR_recordId: "a0W000000000004EAA" };
    KLOR.getClient()
      .getServiceInstance("com.tarvonel.client.statemanager")!
      .pushState({ app: "dpxdelivery", view: "edit", options });
  });
  await button("OK").tap();
  const offersToAdd = async () => {
    await button(/^Attachments/).tap();
    await button(/^Attached Documents/).tap();
    await button("Actions").tap();
    // The menu must be open before the buttons are counted: counting doesn't wait, and a menu
    // still on its way would look like one without Add.
    await button("Select").waitFor();
    const count = await button("Add").count();
    await device.pressBack(); // closes the menu
    await button("Select").waitFor({ state: "hidden" });
    // Goes back once more, from the list of files to the order, so that the caller ends on the
    // page where it began.
    await device.pressBack();
    return count > 0;
  };
  expect(await offersToAdd()).toBe(false);
  await button("Cancel").tap();
  await button("Save").waitFor();
  // The page below still edits the order and does offer Add, which shows that the false above came
  // from the upper page and not from a wrong path through the menus.
  expect(await offersToAdd()).toBe(true);
  await leave();
});

it("says what a new screen is, though a notice still stands over the title of the last one", async () => {
  // The notice would stay for ten minutes, so if it goes during the test, the new screen has
  // removed it. The void keeps the notice object from being handed back to the test.
  await page.evaluate(() => void KLOR.Msg.toast({ text: "Saved Succesfully", duration: 600_000 }));
  await seen("Saved Succesfully").waitFor();
  await edit(1);
  await seen("Saved Succesfully").waitFor({ state: "hidden" });
  await leave();
});

it("has room for every button of an office that has many", async () => {
  await reachManyButtons(device);
  await leave();
});

it("writes down at once what was looked up for a line", async () => {
  await edit(1);
  await button(/^Parts/).tap();
  await button("Dosing Pump P-4").tap();
  await field("Actual Quantity").waitFor();
  await field("Product").last().tap();
  await seen("Display D-3").tap();
  // Checked before Update is tapped: the draft must hold the product as soon as it is picked,
  // though nothing was typed.
  await expect.poll(() => device.readDrafts()).toContain("Display D-3");
  await button("Update").tap();
  await leave();
});

it("forgets at once a long text that was given up in a line", async () => {
  await edit(1);
  await button(/^Labour/).tap();
  await button("Repair").tap();
  await button(/^Work Description/).tap();
  await field("Work Description").fill("Meant for another order");
  await expect.poll(() => device.readDrafts()).toContain("Meant for another order");
  await device.pressBack();
  await button("Discard Changes").tap();
  // Discarding has to take the text out of the stored draft as well, while the line stays open and
  // can still be updated.
  await expect.poll(() => device.readDrafts()).not.toContain("Meant for another order");
  await field("Activity Type").waitFor();
  await button("Update").tap();
  await leave();
});

/** Has the office allow new parts and hours, but no deletions. */
function forbidDeletions(): Promise<void> {
  return page.evaluate(async () => {
    // The quotes and the colon are part of the search, so only this entry in the stored layout
    // turns from true to false.
    const right = '"ZAVAZ__Allow_Delete_Lines__c":';
    const forbid = `UPDATE SFPageLayout SET page_data = replace(page_data, '${right}true', '${right}false')`;
    // Kept answers to GetPageLayout are deleted too, or the old right could still be read from
    // there.
    for (const query of [forbid, "DELETE FROM ClientCache WHERE key LIKE '%GetPageLayout%'"]) {
      await com.tarvonel.client.offline.sal.model.utils.execQuery({ query });
    }
  });
}

it("gives back what was typed when the phone goes off in the middle of an edit, until it is saved", async () => {
  // by what the draft then holds: "37" alone could also be part of a time or of an id
  const work = {
    "Actual_Quantity2__c.{1,90}:37\\b": async () => {
      await button(/^Parts/).tap();
      await button("Add").tap();
      await field("Actual Quantity").fill("37");
    },
    Plön: async () => {
      await field("City").fill("Plön");
      await button(/^Parts/).tap();
      await button("Add").tap();
      await field("Actual Quantity").waitFor(); // the new part is left empty
    },
    "End_Date_and_Time__c.{1,90}:00\\b": async () => {
      await button(/^Labour/).tap();
      await button("Add").tap();
      await field("End Date and Time").tap();
      await button("Done").tap(); // a time is picked, but nothing typed
    },
    "Leaks at night": async () => {
      await openProblem();
      await field("Problem Description").fill("Leaks at night");
    },
  };
  await forbidDeletions();
  // The rounds run in the order written and build on each other, as each edit of order 6 picks up
  // the draft of the round before. At the end one order holds the traces of all four.
  for (const [typed, begin] of Object.entries(work)) {
    await edit(6);
    await begin();
    // The phone may only go off once the draft is written, or the test would depend on chance.
    await expect.poll(() => device.readDrafts()).toMatch(new RegExp(typed));
    await device.stop();
    await device.start();
    // The restart brings a new page; the helpers would otherwise go on asking the old one.
    ({ page } = device);
    await seen(/^"Edit work order WO-00006" was closed before it was saved. Open it again/).waitFor();
    await button("OK").tap();
  }
  await edit(6);
  await expect.poll(() => field("City").inputValue()).toBe("Plön");
  await expectRefusal("Parts: The field Product is required"); // the part was still being added; its section opens
  // There is one line without a name, though two parts were begun: the one with 37 pieces came
  // back, the one left empty did not.
  await button("No Name").tap();
  // A part that was never stored can be removed even though deletions are forbidden.
  await button("Remove").waitFor();
  await field("Product").last().tap();
  await seen("Display D-3").tap();
  await field("Actual Quantity").waitFor();
  await button("Update").tap();
  await button("Save").tap();
  await seen(/This work took no time$/).waitFor();
  // This is a warning and not a refusal: the Save button in the question stores the order all the
  // same.
  await page.getByRole("alertdialog").getByRole("button", { name: "Save" }).tap();
  await waitForOrder();
  for (const text of ["Plön", "Leaks at night"]) await seen(text).first().waitFor();
  // Saving must also empty the drafts, or the next start would offer an edit that is already
  // stored.
  expect(await device.readDrafts()).toBe("[]");
});
