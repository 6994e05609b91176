/*
 * Walks through the application on a laptop, mostly by keys, and checks along the way which
 * control has the focus. The device and its page come through shareDevice, and the helpers read
 * them when called, so they work only once its callback has run. Of these, go presses a key until
 * a control is reached, begin also presses Enter there, and enter puts the focus on the control
 * directly; expectFocusOn then waits for the effect.
 */
import type { Locator, Page } from "playwright-core";
import { expect, it } from "vitest";
import type { CalendarView } from "#modules/com.tarvonel.client.dpxeventdelivery/src/screens";
import type { FilledDevice } from "./filled-device.ts";
import { shareDevice } from "./shared-device.ts";

let filled: FilledDevice;
let page: Page;

shareDevice("laptop", (shared) => {
  filled = shared;
  page = filled.device.page;
});

/**
 * Takes the first visible match, as Playwright refuses to act on a locator that fits several
 * elements. The helper field makes no such choice, so its label must be unique among the visible
 * inputs.
 */
const button = (name: string): Locator =>
  page.getByRole("button", { name, exact: true }).filter({ visible: true }).first();
const field = (label: string): Locator =>
  page.getByLabel(label, { exact: true }).and(page.locator("input, textarea")).filter({ visible: true });
const press = async (...keys: string[]) => {
  for (const key of keys) await page.keyboard.press(key);
};
/** The name of the control that has the focus, as the technician reads it. */
const place = () =>
  page.evaluate(() => {
    const place = document.activeElement as HTMLInputElement;
    // An input counts by its value and, when empty, by its placeholder: a search field can read
    // "Search term" at first and "pump" once that is typed.
    return place === document.body ? "nothing" : place.value || place.textContent || place.placeholder;
  });
/**
 * Part of the text is enough, but in the same case: "clara" fits what was typed, not the hit
 * "Clara Dietz".
 */
const expectFocusOn = (text: string) => expect.poll(place).toContain(text);

const wayBack = (): Locator =>
  page.locator(".dpx-console-titlebar").getByRole("button").filter({ visible: true }).first();

/**
 * For steps where the way to the control is not in question: it sets the focus without any Tab.
 */
async function enter(control: Locator): Promise<void> {
  await control.click({ trial: true }); // waits until it can be used
  await control.focus();
  await press("Enter");
}

/** Presses a key until a control has the focus. It is named as screen readers name it. */
async function go(control: Locator, key = "Tab"): Promise<void> {
  // The focus is looked at before a key is pressed, so none is pressed once the control is
  // reached. Counting allows a locator that fits several controls; the focus on one of them is
  // enough.
  const approach = async () => {
    const isThere = (await control.and(page.locator(":focus")).count()) > 0;
    if (!isThere) await press(key);
    return isThere;
  };
  // A control that is not drawn yet counts as not reached, so keys go on until it appears or the
  // poll times out.
  await expect.poll(approach, { interval: 10 }).toBe(true);
}

const begin = async (control: Locator, key?: string) => {
  await go(control, key);
  await press("Enter");
};

it("begins on today's hours, and arrow keys lead through these and from day to day", async () => {
  const hour = () => page.evaluate(() => document.activeElement!.scrollTop);
  await expectFocusOn("11 PM");
  for (const key of ["ArrowRight", "ArrowLeft"]) {
    await press("Home");
    await expect.poll(hour).toBe(0);
    // Each poll presses the key again, until the hours have scrolled away from the top that Home
    // led to.
    const goDown = async () => {
      await press("ArrowDown"); // the day that an arrow key has led to may not have the focus yet
      return hour();
    };
    await expect.poll(goDown).toBeGreaterThan(0);
    await press(key);
  }
});

it("leads from the calendar to a signed report and back, without a single click", async () => {
  await begin(page.getByRole("button", { name: "WO-00001" }).filter({ visible: true }));
  await expectFocusOn("Summary");
  // The button lies before the focused summary, so the way is backwards; the entries of its menu
  // are then reached by ArrowDown.
  await begin(button("Actions"), "Shift+Tab");
  await begin(button("Edit work order"), "ArrowDown");
  await expectFocusOn("Order");

  await go(field("Priority"));
  await press("c");
  await expectFocusOn("Critical");
  await begin(page.getByRole("row", { name: "Seal Kit SK-1" }));
  await go(field("Actual Quantity"));
  // Everything is selected first, so that 150 replaces the quantity instead of being added to it.
  // It breaks the limit of 100, and saving leads to the issues.
  await press("ControlOrMeta+a");
  await page.keyboard.type("150");
  await begin(button("Done"));
  await begin(button("Save"));
  await expectFocusOn("2 Issues Found");
  await press("Enter");
  await expectFocusOn("At most 100 pieces a line.");
  await press("Enter");
  await go(field("Actual Quantity"));
  await press("ControlOrMeta+a");
  await page.keyboard.type("4");
  await begin(button("Done"));
  await begin(button("Save"));
  await expectFocusOn("1 Issue Found");
  // The remaining issue does not prevent saving: Enter and the space bar deal with it, and the
  // focus goes on to Save.
  await press("Enter", " ");
  await expectFocusOn("Save");
  await press("Enter");
  await expectFocusOn("Summary");

  await begin(button("Actions"), "Shift+Tab");
  await begin(button("Checklists"), "ArrowDown");
  await begin(page.getByRole("row", { name: "Van stock" }).getByRole("button", { name: "Start New" }));
  await go(page.getByLabel("What is missing?"));
  await page.keyboard.type("Oil");
  await expectFocusOn("Oil");
  await press("Enter");
  await begin(button("Apply"));
  await begin(button("Next"));
  await begin(button("Submit"));
  await expectFocusOn("Start New");
  await begin(wayBack(), "Shift+Tab");

  await begin(button("Actions"), "Shift+Tab");
  await begin(button("Service report"), "ArrowDown");
  await begin(button("Done"));
  await expectFocusOn("(tap to sign)"); // the document needs that first
  await begin(page.getByRole("button", { name: "Customer signature (tap to sign)" }));
  await expectFocusOn("Or type your name");
  await page.keyboard.type("Anna Brandt");
  await begin(page.getByRole("dialog").getByRole("button", { name: "Done" }));
  // Signing changes the button's name, so it has to be looked up anew; the focus must be on it
  // again.
  const signed = page.getByRole("button", { name: "Customer signature (signed)" });
  await expect.poll(() => signed.and(page.locator(":focus")).count()).toBe(1);
  await begin(button("Done"));
  await expect.poll(() => filled.device.opened).toEqual([expect.stringMatching(/WO_REPORT.*\.pdf$/)]);
  await begin(wayBack(), "Shift+Tab");
});

it("leads a technician without a mouse through records, and back to where they came from", async () => {
  await enter(button("Week")); // the day is drawn beside it, and shows the same visit
  const week = page.locator(".calendar-view:not([inert])[data-mode=WEEK]");
  await enter(week.getByRole("button", { name: "WO-00001" }).first());
  await expectFocusOn("Summary");
  await enter(button("Actions"));
  await press("ArrowDown");
  await expectFocusOn("Troubleshooting");
  await enter(button("Edit work order"));
  await expectFocusOn("Order");

  await field("Priority").focus();
  await press("l");
  await expectFocusOn("Low");
  await press("Tab");
  await expectFocusOn("Repair work");
  expect(await field("Priority").inputValue()).toBe("Low");
  await field("City").focus();
  await press("End", "Enter");
  expect(await field("City").inputValue()).toBe("Kiel");

  await enter(button("Save"));
  await expectFocusOn("Summary");
  // A sync draws the page again, and the focus must still be on the same control, be it in the
  // title bar or a link in the record.
  for (const control of [button("Actions"), page.getByRole("link", { name: "Anna Brandt" }).first()]) {
    await control.focus();
    await filled.device.sync();
    await page.getByText("Refreshing view").waitFor(); // by then the page has been drawn again
    await expect(control.and(page.locator(":focus")).count()).resolves.toBe(1);
  }
  await enter(wayBack());
  await expectFocusOn("WO-00001");
  const refresh = () =>
    page.evaluate(async () => {
      const view = (KLOR.getCurrentApplication() as unknown as { getCurrentView(): CalendarView }).getCurrentView();
      await view.deliveryEngine.refreshData(); // a sync does this
    });
  await refresh();
  await expectFocusOn("WO-00001");
  await press("Shift+F10");
  await expectFocusOn("Cancel");
  // The calendar is refreshed while the visit's menu is open, and Escape must still lead back to
  // the visit.
  await refresh();
  await press("Escape");
  await expectFocusOn("WO-00001");

  await enter(button("Search"));
  await page.getByText("Customers", { exact: true }).click();
  await expectFocusOn("Search term");
  await page.keyboard.type("dairy");
  await press("Enter");
  await expectFocusOn("Northfield Dairy");
  await press("Enter");
  await expectFocusOn("Customer");
  await enter(wayBack());
  await expectFocusOn("Northfield Dairy");

  await enter(wayBack());
  await page.getByText("Work Orders", { exact: true }).filter({ visible: true }).click();
  await page.getByText("Tap on the titles to expand and collapse the tables").waitFor();
  await page.keyboard.type("pump"); // typed while the hint appears
  await expectFocusOn("pump");
});

it("loses no key of who types at once into a lookup, a long text or a time, and passes lists and headings in one step", async () => {
  await filled.device.takeStep(1, "Edit work order");
  await expectFocusOn("Order");
  await field("Contact").focus();
  // Typed without waiting for the lookup, as no key may get lost while it opens.
  await page.keyboard.type("anna");
  await press("Enter");
  await expectFocusOn("Anna Brandt");
  await page.keyboard.type("clara"); // as a scanner does that reads another code
  await expectFocusOn("clara");
  await press("Enter");
  await expectFocusOn("Clara Dietz");
  await press("Enter");
  await expect.poll(() => field("Contact").inputValue()).toBe("Clara Dietz");
  await press("Delete", "Tab");
  expect(await field("Contact").inputValue()).toBe("");
  await expectFocusOn("FM-20 No. 1001");

  await page.getByRole("button", { name: "Problem Description" }).focus();
  await page.keyboard.type("Belt");
  await expectFocusOn("Belt");
  await press("Tab", "Tab", "Enter"); // once around the dialog to "Update"
  await press("Tab", "ControlOrMeta+a");
  await page.keyboard.type("9:15");
  await press("Tab");
  // The space before 9 rules out an hour such as 19.
  await expect.poll(() => field("Scheduled Date Time").inputValue()).toContain(" 9:15 AM");

  await button("Parts (3)").focus();
  // ArrowDown moves among the headings, and one Tab then leaves them all. The column headings
  // below behave the same way with ArrowRight.
  await press("ArrowDown", "Tab");
  await expectFocusOn("Start work");
  await button("Product").focus();
  await press("ArrowRight", "Tab");
  await expectFocusOn("Seal Kit SK-1");
  await button("Cancel").click();
  await button("Discard Changes").click();
  await expectFocusOn("Summary");
});

it("leads through a checklist from question to question, and discards no answers for an Enter too many", async () => {
  await filled.device.showRecord("a0W000000000001EAA");
  await enter(button("Actions"));
  await enter(button("Checklists"));
  await expectFocusOn("Site safety");
  await press("Enter");
  await expectFocusOn("Tap to fill in");
  await page.keyboard.type("4.2");
  await press("Tab", "Tab", "Tab", "Tab", "Enter");
  await expect.poll(() => field("Short remark").and(page.locator(":focus")).count()).toBe(1);
  await page.keyboard.type("Quiet");
  await enter(wayBack());
  // Going back with answers asks first, and Save has the focus, so one more Enter keeps them.
  await expectFocusOn("Save");
  await press("Enter");
  await expectFocusOn("Site safety");
  await enter(wayBack());
});

it("has everything in reach in a browser that enlarges it to 400 %", async () => {
  const usual = page.viewportSize()!;
  // A window of 1280 by 720 enlarged to 400 % leaves 320 by 180.
  await page.setViewportSize({ width: 320, height: 180 });
  await button("Calendar").click();
  await button("Today").click();
  await page.locator(".calendar-view:not([inert])").getByRole("button", { name: "WO-00003" }).click();
  await button("Actions").click();
  await button("Edit work order").click();
  await expectFocusOn("Order");
  await field("Contact").focus();
  await page.keyboard.type("clara");
  await press("Enter");
  await expectFocusOn("Clara Dietz");
  await page.getByRole("dialog").getByText("Clara Dietz").click();
  await button("Save").click();
  await expectFocusOn("Summary");
  // The wheel scrolls what lies under the mouse, so the mouse is moved into the record first.
  await page.mouse.move(100, 100);
  const tools = page.getByRole("button", { name: "Tools", exact: true });
  await expect
    .poll(async () => {
      await page.mouse.wheel(0, 500); // first through the record, then on to the bar below it
      // The bar begins to be in view once its top is above 180, the height of the window set
      // earlier.
      return (await tools.boundingBox())!.y;
    })
    .toBeLessThan(180);
  await tools.click();
  // A trial click only proves that the button can be reached; no sync starts.
  await button("Sync Data Now").click({ trial: true });
  await page.setViewportSize(usual);
});

it("goes back to the screen before also by the browser's own button, not out of the application", async () => {
  await button("Calendar").click();
  await page.getByRole("button", { name: "WO-00001" }).filter({ visible: true }).first().click();
  await page.getByRole("link", { name: "Anna Brandt" }).filter({ visible: true }).first().click();
  await page.getByText("Birthdate", { exact: true }).filter({ visible: true }).waitFor();
  // The first step leads back from the contact to the order, the second from there to the
  // calendar, where Month is shown.
  await page.goBack();
  await button("Actions").waitFor();
  await page.getByText("WO-00001", { exact: true }).filter({ visible: true }).first().waitFor();
  await page.goBack();
  await button("Month").waitFor();

  await filled.device.takeStep(1, "Open tree view");
  const tree = filled.device.explorer.locator(".explorer-tree");
  await tree.waitFor();
  await page.evaluate(() => history.go(-10)); // as often as somebody goes back within an hour in the explorer
  // The call of go returns before the browser has moved, so the test waits for the step in the
  // history's state.
  await page.waitForFunction(() => history.state.step === 0);
  await filled.device.explorer.getByRole("button", { name: "Search" }).click();
  await tree.waitFor({ state: "hidden" });
  // A search opened after that long way back must again be undone by a single step.
  await page.goBack();
  await tree.waitFor();
});
