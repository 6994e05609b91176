/*
 * Plays through what a technician does with appointments on a tablet: planning, moving, opening
 * and deleting them, by finger and by keyboard. The tests share one device and its page, which are
 * filled in before they run, and they look at the local database with SQL as well as at the
 * screen. Several of them reload the page in the middle of typing, as after a power cut, and check
 * that the stored draft comes back or is rightly ignored. As data and open pages carry over from
 * one test to the next, each has to leave the calendar ready for the one after it.
 */
import type { Locator, Page } from "playwright-core";
import { expect, it } from "vitest";
import type { Device } from "./device.ts";
import { holdAndDrag } from "./finger.ts";
import { shareDevice } from "./shared-device.ts";

let tablet: Device;
let page: Page;

shareDevice("tablet", async (filled) => {
  // The helpers below read these two variables when they are called, so none of them can be used
  // before this has run.
  ({ device: tablet } = filled);
  page = tablet.page;
  // whether a new time overlaps with other appointments depends on the hour of the day
  await page.addLocatorHandler(page.getByText("Are you sure you want to do this?"), () => button("Yes").tap());
});

/**
 * `exact` keeps "Delete" from matching "Delete Event". Where several visible buttons have the
 * name, the last in the document is taken, which is the one in a dialog that was added after the
 * page behind it.
 */
function button(name: string): Locator {
  return page.getByRole("button", { name, exact: true }).filter({ visible: true }).last();
}

/** Waits until something can be tapped. Unlike a plain wait, this also answers a question that covers it. */
function see(what: Locator) {
  return what.tap({ trial: true });
}

async function acknowledge(): Promise<void> {
  await button("OK").tap();
  await page.locator("dialog[open]").waitFor({ state: "detached" }); // before that, no field accepts text
}

/**
 * The database belongs to the page, so the query is passed into the browser as an argument; the
 * inner `query` is that copy and not the outer variable.
 */
function execute(query: string) {
  return page.evaluate((query) => com.tarvonel.client.offline.sal.model.utils.execQuery({ query }), query);
}

it("keeps what was typed of a new event until it is stored, and then shows its order's time", async () => {
  // Goes to the order by its key, without using the search. It waits for "Not Scheduled" first,
  // which also proves that the order has no event yet, and it is used again after the reload.
  const planVisit = async () => {
    await page.evaluate(() => {
      const opener = KLOR.getClient().getServiceInstance("com.tarvonel.client.dpxsearch.platformspecifics");
      void opener!.showRecord({ key: "a0W000000000005EAA" });
    });
    await see(page.getByText("Not Scheduled"));
    await button("Actions").tap();
    await button("New Event").tap();
  };
  await planVisit();
  await button("Save").tap();
  await page.getByText("Subject is required field.").waitFor();
  await acknowledge();
  const subject = page.getByRole("textbox", { name: "Subject" });
  // Gives the `aria-invalid` text only if the field has the focus, and `false` otherwise.
  // Comparing with "true" therefore checks both at once.
  const isSubjectMarked = () => subject.evaluate((input) => input === document.activeElement && input.ariaInvalid);
  await expect.poll(isSubjectMarked).toBe("true");
  const description = page.getByRole("textbox", { name: "Description" });
  await description.waitFor();
  await subject.fill("Fetch <b>seals</b>");
  const end = page.getByRole("combobox", { name: "End Date and Time" });
  // Kept so that a valid end can be put back later, since the next line leaves a date that is only
  // half typed.
  const proposed = await end.inputValue();
  await end.fill("12/3");

  // Drafts are written some time after typing, so the test polls for "12/3" before it reloads; an
  // earlier reload could lose the text.
  const drafts = () => execute("SELECT value FROM ClientCache WHERE key LIKE 'DRAFT.EVENT.%'");
  await expect.poll(async () => JSON.stringify(await drafts())).toContain("12/3");
  await execute("ALTER TABLE Event RENAME COLUMN Description TO Secret"); // the org no longer has a description for events
  // The quotation marks are part of the search, so only the whole name `Description` is replaced.
  // Table and description of the object have to change together, or the app would ask for a column
  // that is gone.
  const renamed = `replace(object_describe, '"Description"', '"Secret"')`;
  await execute(`UPDATE SFObjectDescribe SET object_describe = ${renamed} WHERE object_name = 'Event'`);
  await page.reload(); // as after a power cut
  await tablet.waitUntilReady();
  await tablet.waitForSyncOfStart();
  await planVisit();
  await expect.poll(() => subject.inputValue()).toBe("Fetch <b>seals</b>");
  expect(await description.isVisible()).toBe(false);
  expect(await end.inputValue()).toBe("12/3");
  await end.fill(proposed);

  await page.evaluate(async () => {
    const view = (KLOR.getCurrentApplication() as unknown as { getCurrentView(): CalendarView }).getCurrentView();
    await view.deliveryEngine.refreshData(); // as after a sync
  });
  // Makes each insert of an event fail inside the database. The dialog must then stay open with
  // what was typed, and the same Save must work once the trigger is dropped.
  await execute("CREATE TRIGGER full BEFORE INSERT ON Event BEGIN SELECT RAISE(ABORT, 'disk full'); END");
  await button("Save").tap();
  await see(page.getByText("The event could not be saved."));
  await acknowledge();
  expect(await subject.inputValue()).toBe("Fetch <b>seals</b>");

  await execute("DROP TRIGGER full");
  await button("Save").tap();
  await tablet.waitForNotice("Saved Successfully");
  await see(button("Actions"));
  await page.getByText("Not Scheduled").waitFor({ state: "detached" });
  // The subject must be stored with its tags as typed, neither escaped nor stripped, and linked to
  // the order from which it was planned.
  const stored = await execute("SELECT Subject, WhatId FROM Event WHERE Subject LIKE 'Fetch%'");
  expect(stored).toEqual([{ Subject: "Fetch <b>seals</b>", WhatId: "a0W000000000005EAA" }]);
  await expect.poll(drafts).toEqual([]);
});

it("opens an event that is for no record, and deletes it", async () => {
  const titleBar = page.locator(".dpx-console-titlebar");
  // The first button of the title bar leads back to the calendar, here from the order that the
  // previous test left open.
  await titleBar.getByRole("button").first().tap();
  const event = appointment("Van check");
  await event.tap();
  await expect.poll(() => titleBar.innerText()).toContain("Van check");
  await titleBar.getByRole("button").first().tap();
  // Holding the event brings up its edit icon, which opens the dialog with "Delete Event"; a plain
  // tap would open the event's page instead.
  await holdAndDrag(page, event);
  await event.locator(".dpxevent-icon-edit").tap();
  await button("Delete Event").tap();
  await button("Delete").tap();
  await event.waitFor({ state: "detached" });
});

it("opens an event itself when the device lacks what it is for", async () => {
  // Points the event at a record that the device doesn't have. After the message, the title must
  // name the event itself.
  await execute("UPDATE Event SET WhatId = '006000000000001AAA' WHERE Subject = 'Case visit'");
  await tablet.sync();
  await appointment("Case visit").tap();
  await page.getByText("This record is not on this device.").waitFor();
  await acknowledge();
  const titleBar = page.locator(".dpx-console-titlebar");
  await expect.poll(() => titleBar.innerText()).toContain("Event\nCase visit");
  await titleBar.getByRole("button").first().tap();
});

it("lasts as long as before when it gets another start, until its end is chosen", async () => {
  await button("+ New").tap();
  const [start, end] = ["Start", "End"].map((which) =>
    page.getByRole("combobox", { name: `${which} Date and Time` }),
  ) as [Locator, Locator];
  // Leaving the field with Tab makes the page take over the typed time; until then the other field
  // doesn't follow.
  const enter = async (time: Locator, value: string) => {
    await time.fill(value);
    await time.press("Tab");
  };
  // The proposed event lasts an hour, so a start at 11:30 PM moves the end to 12:30 AM on the next
  // day. Once 2:05 AM has been chosen, a start at 10:00 PM leaves it alone, even after a reload.
  await enter(start, "6/16/35 11:30 PM");
  await expect.poll(() => end.inputValue()).toBe("6/17/35 12:30 AM");
  await enter(end, "6/17/35 2:05 AM");
  await expect.poll(() => tablet.readDrafts()).toContain(":05:00");
  await page.reload(); // as after a power cut
  await tablet.waitUntilReady();
  await button("+ New").tap();
  await enter(start, "6/16/35 10:00 PM");
  expect(await end.inputValue()).toBe("6/17/35 2:05 AM");
  await button("Cancel").tap();
  await button("Discard Changes").tap();
});

it("is entered only once, even if the power goes right after it is stored", async () => {
  const subject = page.getByRole("textbox", { name: "Subject" });
  await button("+ New").tap();
  await subject.fill("Fetch oil");
  await expect.poll(() => tablet.readDrafts()).toContain("Fetch oil");
  await page.evaluate(() => {
    // With this function emptied, the draft survives the save as if the power had failed in
    // between. The reload brings the real function back, and the new form must still be empty
    // although the event is already stored.
    const { Cache } = com.tarvonel.client.offline.sal.model.utils;
    Object.assign(Cache, { deleteFromDBCache: () => {} }); // nothing is deleted after the power has gone
  });
  await button("Save").tap();
  await see(appointment("Fetch oil"));
  await page.reload();
  await tablet.waitUntilReady();
  await button("+ New").tap();
  expect(await subject.inputValue()).toBe("");
  await button("Cancel").tap();
  await button("Discard Changes").tap();
});

/** Uses neither finger nor mouse. */
async function planAndOpen(subject: string): Promise<void> {
  // Only checks that the button can be reached and doesn't tap it. Enter then opens and saves the
  // form, and Shift+F10, the key for a context menu, opens the dialog for the times.
  await see(button("+ New"));
  await button("+ New").press("Enter");
  await page.getByRole("textbox", { name: "Subject" }).fill(subject);
  await button("Save").press("Enter");
  await see(appointment(subject));
  await appointment(subject).press("Shift+F10");
  await button("Delete Event").waitFor();
}

it("is planned from the calendar by keyboard alone", async () => {
  await planAndOpen("Clean the van");
  await page.keyboard.press("Escape");
  await page.getByText("Select New Start/End Times").waitFor({ state: "detached" });
});

it("gets the times back that were being chosen when the power went, unless the office has moved it since", async () => {
  const start = page.getByRole("combobox", { name: "Start", exact: true });
  const reopen = async () => {
    await page.reload(); // as after a power cut
    await tablet.waitUntilReady();
    await appointment("Wash the van").press("Shift+F10");
    await button("Delete Event").waitFor();
  };
  await planAndOpen("Wash the van");
  await start.fill("6/16/35 11:30 PM");
  await start.press("Tab");
  await expect.poll(() => tablet.readDrafts()).toContain("2035-06-");
  await reopen();
  await expect.poll(() => start.inputValue()).toBe("6/16/35 11:30 PM");
  // The new event has to be on the server before the network goes, or it would still be waiting to
  // be sent while the test changes it.
  await tablet.waitUntilSynced();
  await tablet.setNetwork(false); // the next sync would move it back
  // Moves the stored end by one minute, so that the event no longer matches the times from which
  // the draft was made.
  await execute(`UPDATE Event SET EndDateTime = datetime(EndDateTime, '1 minute') WHERE Subject = 'Wash the van'`);
  await reopen();
  expect(await tablet.readDrafts()).toContain("2035-06-"); // the dialog has read them before
  expect(await start.inputValue()).not.toContain("6/16/35");
  await button("Cancel").tap();
  // Cancelling also removes the outdated draft. The network is switched on again after that
  // because later tests use the same device.
  await expect.poll(() => tablet.readDrafts()).toBe("[]");
  await tablet.setNetwork(true);
});

it("stays where the office has moved it, when its times are looked at and saved as they were", async () => {
  const times = () => execute("SELECT StartDateTime FROM Event WHERE Subject = 'Fuel the van'");
  await planAndOpen("Fuel the van");
  // Changes the start behind the open dialog. Saving untouched times must not write back the old
  // start that the dialog still shows.
  await execute("UPDATE Event SET StartDateTime = '2026-01-02 03:00:00' WHERE Subject = 'Fuel the van'");
  await button("Save").tap();
  await button("Delete Event").waitFor({ state: "detached" });
  await tablet.sync(); // after that, everything has been written
  expect(await times()).toEqual([{ StartDateTime: "2026-01-02 03:00:00" }]);
});

it("doesn't drag an event of several days, but asks for its times", async () => {
  // Nine steps forward bring the calendar to the second day of WO-00002, whose entry there says
  // "Day 2".
  for (let day = 0; day < 9; day++) await page.locator(".dpxevent-nav-next").filter({ visible: true }).tap();
  const event = appointment("WO-00002").filter({ hasText: "Day 2" });
  await holdAndDrag(page, event, 100);
  await page.getByText("Cannot drag multi-day event. Reschedule below.").waitFor();
  expect(await button("Delete Event").count()).toBe(0);
  await button("Cancel").tap();
  await event.tap(); // the first tap after the drag works
  await button("Actions").waitFor();
});

function appointment(name: string): Locator {
  // Skips calendars that are inert or hidden, so an appointment can't be found while something
  // else lies over its calendar.
  return page.locator(".calendar-view:not([inert])").filter({ visible: true }).getByRole("button", { name });
}

/**
 * Describes only the part of the view that the first test calls to refresh the calendar.
 */
interface CalendarView {
  deliveryEngine: { refreshData(): Promise<void> };
}
