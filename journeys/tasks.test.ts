/*
 * Drives the task list in a real browser and compares what the screen shows with the rows in the
 * device's own database and with what the org answers. The callback of shareDevice sets filled and
 * page, which the locators and helpers read when they are called, so none of them may be used
 * earlier. A journey acts by touch, mouse or keyboard, calls sync() at the moment it wants data to
 * move, and then reads the lists again. The last journeys change local tables directly and reload,
 * to see the client start with other rights on tasks.
 */
import type { Locator, Page } from "playwright-core";
import { expect, it } from "vitest";
import { Office } from "#modules/com.tarvonel.client.sync/src/testing/office";
import { signIn } from "#org/testing/visitor";
import type { FilledDevice } from "./filled-device.ts";
import { shareDevice } from "./shared-device.ts";

let filled: FilledDevice;
let page: Page;

shareDevice("tablet", async (shared) => {
  filled = shared;
  ({ page } = filled.device);
  await button("Tasks").tap();
  await task("Order seal kits").waitFor();
});

/**
 * Several buttons may share a name, such as the two "Delete" that follow each other below; the
 * last in the document is taken. The exact match keeps "Delete" from finding "Delete Task".
 */
const button = (name: string): Locator => page.getByRole("button", { name, exact: true }).last();
/**
 * The name is matched as a part, so "Clean tools" also finds "Clean tools and van".
 */
const task = (name: string): Locator => page.getByRole("option", { name });
const description = (): Locator => page.getByRole("textbox", { name: "Description" });
const subjects = (): Promise<string[]> => page.locator(".tasks-subject").allTextContents();

function drafts(): Promise<unknown> {
  const query = "SELECT value FROM ClientCache WHERE key LIKE 'DRAFT.TASK.%'";
  return page.evaluate((query) => com.tarvonel.client.offline.sal.model.utils.execQuery({ query }), query);
}

/**
 * Asks the org itself over its query service and not the device, so it sees only what a sync has
 * really sent. Sorting by subject makes the answer comparable with a fixed list, whatever order
 * the screen uses.
 */
async function tasksOfOrg(): Promise<string[][]> {
  const technician = await signIn(filled.org);
  const query = new URLSearchParams({ q: "SELECT Subject, Priority FROM Task ORDER BY Subject" });
  const { body } = await technician.get<{ records: Record<string, string>[] }>(`/services/data/v60.0/query?${query}`);
  return body.records.map(({ Subject, Priority }) => [Subject!, Priority!]);
}

async function idsOf(subject: string): Promise<string[]> {
  const query = `SELECT Id FROM Task WHERE Subject = '${subject}'`;
  const rows = await page.evaluate(
    (query) => com.tarvonel.client.offline.sal.model.utils.execQuery<{ Id: string }>({ query }),
    query,
  );
  return rows.map(({ Id }) => Id);
}

async function swipeLeft(row: Locator): Promise<void> {
  const { x, y, width, height } = (await row.boundingBox())!;
  await page.mouse.move(x + width / 2, y + height / 2);
  await page.mouse.down();
  // The drag goes 150 pixels to the left in five moves, so that the page sees a movement and not a
  // jump. In a row that starts at 100 and is 600 wide, it runs from 400 to 250.
  await page.mouse.move(x + width / 2 - 150, y + height / 2, { steps: 5 });
  await page.mouse.up();
}

it("keeps the technician's tasks in order, here and at the office", async () => {
  expect(await subjects()).toEqual([
    "Return test device",
    "Order seal kits",
    "Write travel report",
    "Call Anna Brandt",
    "Check van stock",
    "Clean tools",
  ]);

  await button("+ Add").tap();
  // A space and a line break are not a description, so saving must be refused.
  await description().fill(" \n");
  await button("Save").tap();
  const complaint = page.getByText("A description is required to save a task");
  await complaint.waitFor();
  await button("Ok").tap();
  await complaint.waitFor({ state: "detached" });
  await description().fill("Kühlraum <b>abschließen</b>");
  await page.getByText("Low", { exact: true }).tap();
  // Both clicks happen within one call in the page, with no waiting between them as there would be
  // between two taps. The lists below hold the new subject once, so the second click must store
  // nothing.
  await button("Save").evaluate((save: HTMLElement) => {
    for (let tap = 0; tap < 2; tap++) save.click(); // two taps, faster than the device can store
  });
  await description().waitFor({ state: "detached" });
  // The tags are found as part of the visible name, so they must be shown as text and not become
  // markup.
  await task("Kühlraum <b>abschließen</b>").waitFor();

  await swipeLeft(task("Check van stock"));
  // The sync comes between the swipe and the tap, and the button that the swipe uncovered must
  // still be there afterwards.
  await filled.device.sync();
  await button("Delete").tap();
  await button("Delete").tap();
  await task("Check van stock").waitFor({ state: "detached" });

  await task("Order seal kits").tap();
  // The office renames the task while it is open here. Only the priority is then changed and
  // saved, so the office's new words must survive: the result is "Order ten seal kits" with
  // "Normal".
  filled.org.happen("a task gets other words");
  await filled.device.sync();
  await page.getByText("Normal", { exact: true }).tap();
  await button("Save").tap();
  await description().waitFor({ state: "detached" });
  // With its lower priority the opened task moves from second to fourth place, and the new one
  // with "Low" comes last.
  const expected = [
    "Return test device",
    "Write travel report",
    "Call Anna Brandt",
    "Order ten seal kits",
    "Clean tools",
    "Kühlraum <b>abschließen</b>",
  ];
  expect(await subjects()).toEqual(expected);

  await filled.device.sync();
  // The list may be drawn again after the sync, so it is read until it matches.
  await expect.poll(subjects).toEqual(expected);
  expect(await tasksOfOrg()).toEqual([
    ["Call Anna Brandt", "Normal"],
    ["Clean tools", "Low"],
    ["Kühlraum <b>abschließen</b>", "Low"],
    ["Order ten seal kits", "Normal"],
    ["Return test device", "High"],
    ["Write travel report", "Normal"],
  ]);
});

it("deletes a new task that a sync has brought to the office while it was open", async () => {
  await button("+ Add").tap();
  await description().fill("Typed in error");
  await button("Save").tap();
  await task("Typed in error").tap();
  // The task was opened before it was ever sent. This sync gives it to the office, and the open
  // dialog must still delete the right one.
  await filled.device.sync();
  await button("Delete Task").tap();
  await button("Delete").tap();
  await task("Typed in error").waitFor({ state: "detached" });
  // Carries the deletion to the office; without it the org would still have the task.
  await filled.device.sync();
  expect((await tasksOfOrg()).flat()).not.toContain("Typed in error");
});

it("opens a new task that gets the office's id under the finger", async () => {
  await button("+ Add").tap();
  await description().fill("Just written");
  await button("Save").tap();
  await task("Just written").hover();
  // The button stays down during both syncs and is released only when the row has a new id and a
  // new subject. The release must still count as a tap on that task.
  await page.mouse.down();
  await filled.device.sync();
  // Exactly one row must remain, and its id must no longer be a local one. Only then can the
  // office be told to change the task by that id.
  await expect.poll(() => idsOf("Just written")).toEqual([expect.not.stringContaining("local")]);
  await (await Office.open(filled.org)).change("Task", { Id: (await idsOf("Just written"))[0]!, Subject: "Just read" });
  await filled.device.sync();
  await task("Just read").waitFor();
  await page.mouse.up();
  await description().waitFor();
  await button("Cancel").tap();
});

it("has what was typed before the battery was empty", async () => {
  await task("Clean tools").tap();
  await description().fill("Clean tools and van");
  await page.getByText("High", { exact: true }).tap();
  // The draft is written some time after the typing, so it is polled for. The pattern wants the
  // new words and the new priority in the same draft.
  await expect.poll(drafts).toEqual([{ value: expect.stringMatching(/van.*High/) }]);
  // The last letter and the reload share one call, so no timer can run between them. Setting value
  // fires no event by itself, so the input event is sent by hand.
  await description().evaluate((text: HTMLTextAreaElement) => {
    text.value += "s";
    text.dispatchEvent(new Event("input", { bubbles: true }));
    location.reload(); // before the typing pauses
  });
  await page.waitForEvent("load");
  await filled.device.waitUntilReady();
  await button("Tasks").tap();
  await task("Clean tools").tap();
  await expect.poll(() => description().inputValue()).toBe("Clean tools and vans");
  await filled.device.pressBack();
  // Going back with unsaved words asks first, and choosing to continue must leave the text as it
  // was.
  await button("Continue Editing").tap();
  expect(await description().inputValue()).toBe("Clean tools and vans");
  await button("Cancel").tap();
  // Cancelling gives the words up, so no draft may come back at the next start.
  await expect.poll(drafts).toEqual([]);
});

it("is entered only once, even if the power goes right after it is stored", async () => {
  await button("+ Add").tap();
  await description().fill("Fetch oil");
  await expect.poll(drafts).toEqual([{ value: expect.stringContaining("Fetch oil") }]);
  // Holds the device still in the middle of saving. Messages through a WebSocket wait for
  // wakeDevice() and then leave in the order they were sent, since they all hang on one promise.
  // Deleting from the cache does nothing from here on, so the draft has to disappear without that
  // call. The reload later removes both changes.
  await page.evaluate(() => {
    const { Cache } = com.tarvonel.client.offline.sal.model.utils;
    Object.assign(Cache, { deleteFromDBCache: () => {} }); // nothing is deleted after the power has gone
    const { send } = WebSocket.prototype;
    const isAwake = new Promise((wakeDevice) => Object.assign(window, { wakeDevice }));
    WebSocket.prototype.send = function (message) {
      void isAwake.then(() => send.call(this, message));
    };
  });
  await button("Save").tap();
  await page.locator(".tasks-box [inert]", { has: description() }).waitFor(); // what is typed now would be lost
  await page.evaluate("wakeDevice()");
  await task("Fetch oil").waitFor();
  await page.reload();
  await filled.device.waitUntilReady();
  // Were the draft still stored, the technician would be offered a task that already exists.
  expect(await drafts()).toEqual([]);
  await button("Tasks").tap();
});

it("needs no finger", async () => {
  await task("Write travel report").focus();
  // Up and down again must end on the same row, because the dialog that Enter opens is expected to
  // hold this subject.
  await page.keyboard.press("ArrowUp");
  await page.keyboard.press("ArrowDown");
  await page.keyboard.press("Enter");
  await page.keyboard.press("ArrowLeft"); // picks the day before
  await page.keyboard.press("Enter");
  await page.keyboard.press("Tab");
  // Moves the caret behind the existing words, so that the typing adds to them.
  await page.keyboard.press("End");
  await page.keyboard.type(" for Kiel");
  await page.keyboard.press("Tab");
  await page.keyboard.press("ArrowRight");
  // The count fits the controls that lie between the priorities and the button; another one in
  // between needs another step.
  for (let step = 0; step < 3; step++) await page.keyboard.press("Tab");
  await page.keyboard.press("Enter");
  // After saving, the focus must return to the row under its new name, since the next key is
  // pressed without focusing anything.
  await task("Write travel report for Kiel").and(page.locator(":focus")).waitFor();
  await page.keyboard.press("Enter"); // opens the same task
  expect(await description().inputValue()).toBe("Write travel report for Kiel");
  await page.keyboard.press("Escape");
  await description().waitFor({ state: "detached" });

  await button("+ Add").tap();
  await page.getByRole("radio", { name: "Normal" }).focus();
  await page.keyboard.press("Tab"); // once around the dialog
  await button("Cancel").and(page.locator(":focus")).waitFor();
  await page.keyboard.press("Escape");
  await description().waitFor({ state: "detached" });
});

// leaves a conflict open, which the next sync shows instead of the tasks
it("asks where the office has given an open task other words than the technician, and shows it", async () => {
  await task("Clean tools").tap();
  // The id is read while the subject is still the old one, because the lookup goes by subject.
  const [Id] = await idsOf("Clean tools");
  await (await Office.open(filled.org)).change("Task", { Id: Id!, Subject: "Clean all tools" });
  await filled.device.sync();
  await description().fill("Clean tools and van");
  await button("Save").tap();
  await description().waitFor({ state: "detached" });
  await page.locator(".tools-conflict-row", { hasText: "Clean tools and van" }).tap(); // the list opens by itself
  await button("View").tap();
  await task("Clean tools and van").waitFor();
  // Showing the conflict decides nothing, so the org still has the office's words.
  expect((await tasksOfOrg()).flat()).toContain("Clean all tools");
});

/** Removes conflicts, which a sync would show instead of the tasks. */
const WITHOUT_CONFLICTS = ["DELETE FROM ClientSyncLog", "DELETE FROM ClientSyncConflict"];

/**
 * Changes the stored description of Task and restarts the client, so that it works with the new
 * one. The change is SQL text: pairs of a JSON path and a value, put into json_set as they are. It
 * ends with a task open, which callers rely on.
 */
async function describeTasksOtherwise(change: string): Promise<void> {
  const queryArray = [
    `UPDATE SFObjectDescribe SET object_describe = json_set(object_describe, ${change}) WHERE object_name = 'Task'`,
    ...WITHOUT_CONFLICTS,
  ];
  await page.evaluate(
    (queryArray) => com.tarvonel.client.offline.sal.model.utils.execQuery({ queryArray }),
    queryArray,
  );
  await page.reload();
  await filled.device.waitUntilReady();
  await button("Tasks").tap();
  await task("Call Anna Brandt").tap();
}

it("lets the technician only read the day that the office alone sets", async () => {
  // Finds where the field stands in the description, as a path such as $.fields[7]. The caller
  // adds ".updateable" to it, so the test needs no fixed position.
  const day = "SELECT fullkey FROM json_each(object_describe, '$.fields') WHERE value ->> 'name' = 'ActivityDate'";
  const execute = (query: string) =>
    page.evaluate((query) => com.tarvonel.client.offline.sal.model.utils.execQuery({ query }), query);
  // An empty day is set on purpose: saving other words later must leave it empty and not put in
  // the day that a calendar might show.
  await execute("UPDATE Task SET ActivityDate = '' WHERE Subject = 'Call Anna Brandt'");
  filled.device.container.switches.noNetwork = true; // so that no sync changes the log
  await describeTasksOtherwise(`(${day}) || '.updateable', json('false')`);
  const calendar = page.locator(".tasks-box :has([role=grid])");
  await calendar.and(page.locator("[inert]")).waitFor();
  await description().fill("Call Anna Brandt today");
  await button("Save").tap();
  await description().waitFor({ state: "detached" });
  expect(await execute("SELECT ActivityDate FROM Task WHERE Subject = 'Call Anna Brandt today'")).toEqual([
    { ActivityDate: "" },
  ]);
  filled.device.container.switches.noNetwork = false;
  await button("+ Add").tap();
  // count() looks only once, so the dialog must be there before the missing calendar means
  // anything.
  await description().waitFor();
  expect(await calendar.count()).toBe(0);
});

it("lets the technician only read tasks where the office alone gives them", async () => {
  // Here the rights on the whole object are taken away, not those on one field: neither adding nor
  // changing is allowed.
  await describeTasksOtherwise("'$.createable', json('false'), '$.updateable', json('false')");
  await description().and(page.locator("[readonly], :disabled")).waitFor();
  await button("Cancel").tap();
  await task("Call Anna Brandt").waitFor();
  expect(await button("+ Add").count()).toBe(0);
});

it("says plainly that the office shows this technician no tasks", async () => {
  filled.device.container.switches.noNetwork = true; // a sync would bring changed tasks back
  // A sync that is still running could write to the table while it is being dropped, so it has to
  // end first.
  await filled.device.waitUntilSynced();
  const hidden = ["DROP TABLE Task", "DELETE FROM SFObjectDescribe WHERE object_name = 'Task'"];
  await page.evaluate(
    (queryArray) => com.tarvonel.client.offline.sal.model.utils.execQuery({ queryArray }),
    [...hidden, ...WITHOUT_CONFLICTS],
  );
  await page.reload();
  await filled.device.waitUntilReady();
  await button("Tasks").tap();
  await filled.device.waitForNotice("Only the office can see tasks.");
  // Missing rights are a normal state, so none of the words for a failure may stand beside the
  // notice.
  expect(await page.getByText(/could not be read|Failed/).count()).toBe(0);
});
