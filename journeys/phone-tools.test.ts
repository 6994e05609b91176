// takes a minute or more
import type { Browser, Locator } from "playwright-core";
import { afterAll, afterEach, beforeAll, beforeEach, expect, it } from "vitest";
import { type Org, startOrg } from "#org/org";
import { signIn } from "#org/testing/visitor";
import { openBrowser } from "./browser.ts";
import { Device } from "./device.ts";

/** Milliseconds by which each request is delayed, so that a sync lasts long enough to be interrupted. */
const POOR_CONNECTION = 500;
/** Milliseconds, shorter than the hour by which a time in another zone would be wrong. */
const A_WHILE = 1_800_000;
/**
 * The record ID of WO-00003, the order that the tests below edit by its name.
 */
const ORDER = "a0W000000000003EAA";

let browser: Browser;
let org: Org;
let phone: Device;

// One browser serves the whole run, while org and phone are new for each test.
beforeAll(async () => {
  browser = await openBrowser();
});
afterAll(() => browser.close());

// These tests sign out, break connections and leave conflicts behind, so none may inherit the
// state of another. The org has to run first, because the phone is given its address.
beforeEach(async () => {
  org = await startOrg();
  phone = new Device(browser, "phone", org.address);
  await phone.start();
});
afterEach(async () => {
  await phone.throwAway();
  await org.stop();
});

/**
 * Takes a pattern where a label has a changing or longer ending. Playwright ignores `exact` for
 * patterns, so they carry their own `^`.
 */
const button = (name: string | RegExp): Locator =>
  phone.page.getByRole("button", { name, exact: true }).filter({ visible: true });
/**
 * Searches the message alone, because the page can have a button of the same name: "Reset App" is
 * both the button that asks and the answer that confirms.
 */
const answer = (name: string): Promise<void> =>
  phone.page.getByRole("alertdialog").getByRole("button", { name, exact: true }).tap();
/**
 * Matches a text such as "3 / 12 completed". Waiting for it makes sure that a sync is under way
 * before a test interrupts it.
 */
const progress = (): Locator => phone.page.getByText(/^\d+ \/ \d+ completed$/);

async function goToTools(): Promise<void> {
  await button("Menu").tap();
  await button(/^Tools/).tap();
}

/**
 * Works after the first sign-in as well as after a restart, since it waits until the application
 * is ready before it opens the menu.
 */
async function goToSyncs(): Promise<void> {
  await phone.waitUntilReady();
  await goToTools();
  await button("Sync Status and Actions").last().tap();
}

/**
 * Reads the field from the org over its REST interface with a sign-in of its own, so the answer
 * doesn't depend on what the phone believes. "City" becomes ZAVAZ__City__c.
 */
async function atOrg(field: string): Promise<unknown> {
  const { body } = await (await signIn(org)).get(`/services/data/v60.0/sobjects/ZAVAZ__Service_Order__c/${ORDER}`);
  return body[`ZAVAZ__${field}__c`];
}

/**
 * The counterpart of `atOrg`: reads the same field from the phone's database. Compared together,
 * they show that both sides agree. It fails if the order isn't on the phone.
 */
async function onPhone(field: string): Promise<unknown> {
  // The function runs in the page and can't see this module, so field and ID are handed over as
  // arguments.
  return phone.page.evaluate(
    async ([field, Id]) => {
      const query = `SELECT ZAVAZ__${field}__c AS value FROM ZAVAZ__Service_Order__c WHERE Id = '${Id}'`;
      return (await com.tarvonel.client.offline.sal.model.utils.execQuery({ query }))[0]!["value"];
    },
    [field, ORDER] as const,
  );
}

const dataSyncHasSucceeded = () => phone.page.locator(".tools-status-card").first().getByText("Success").waitFor();

it("goes on with the first sync where the connection broke", async () => {
  // Slows the first sync just enough for its progress to be seen and interrupted.
  phone.container.switches.networkDelay = 50;
  await phone.signIn();
  await progress().waitFor();
  await phone.pressBack();
  await answer("No"); // the application stays open
  await phone.setNetwork(false);
  await phone.page.getByText("Connection Error").waitFor();
  // The network has to be back before Retry is tapped, or the retry would meet the same error.
  await phone.setNetwork(true);
  phone.container.switches.networkDelay = 0;
  await answer("Retry");
  await phone.waitUntilReady();
  await goToTools();
});

it("lets a technician decide about conflicts, and brings the decision to the org", async () => {
  const { page } = phone;
  await phone.signIn();
  await goToSyncs();
  // Each round is a typed value, a choice and the value that has to win. The org's side is Medium
  // both times: keeping High gives High on both sides, and giving up Low gives Medium on both.
  for (const [typed, choice, result] of [
    ["High", "Keep My Changes", "High"],
    ["Low", /^Use Server Version/, "Medium"],
  ] as const) {
    // A conflict needs both changes before the next sync: one typed on the phone, one made at the
    // org.
    await phone.editOrder("WO-00003", "Priority", typed);
    org.happen("somebody else changes WO-00003");
    await button("Sync Data").tap();
    if (typed === "High") await answer("OK"); // this message comes only the first time
    await page.getByText("Resolution Needed").waitFor(); // the list of conflicts has opened by itself
    await page.getByText("WO-00003").filter({ visible: true }).tap();
    // The row names the field, then the value of the phone, then that of the server.
    await page.getByRole("row", { name: `Priority ${typed} Medium` }).waitFor();
    for (const side of ["mobile device", "server"]) {
      const change = page.locator(".x-field").filter({ hasText: `last modified on ${side}`, visible: true });
      // The time is the last line of the field's text.
      const time = (await change.innerText()).split("\n").at(-1);
      // Parsed in the page and not in Node, so that a time without a zone is read in the zone of
      // the phone's browser.
      const age = await page.evaluate((time) => Date.now() - Date.parse(time!), time);
      expect(Math.abs(age)).toBeLessThan(A_WHILE);
    }
    await page.getByLabel(choice).tap();
    await button("Apply").tap();
    await page.getByText("Resolution Selected").waitFor();
    await phone.pressBack();
    // Opens the list again from the tools page, to show that the choice was kept after leaving it.
    await button("1 Sync issues need your attention (view)").tap();
    await page.getByText("Resolution Selected").filter({ visible: true }).waitFor();
    await phone.pressBack();
    // Applying a choice only notes it on the phone; this second sync carries it out, after which
    // both sides have to hold the same value.
    await button("Sync Data").tap();
    await dataSyncHasSucceeded();
    expect([await atOrg("Priority"), await onPhone("Priority")]).toEqual([result, result]);
  }
});

it("asks no more about a conflict that a sync has settled meanwhile", async () => {
  const { page } = phone;
  await phone.signIn();
  await goToSyncs();
  await phone.editOrder("WO-00003", "Priority", "High");
  org.happen("somebody else changes WO-00003");
  await phone.sync();
  const conflict = page.getByText("WO-00003").filter({ visible: true });
  await conflict.tap(); // the list of conflicts has opened by itself
  await page.getByLabel("Keep My Changes").tap();
  await button("Apply").tap();
  await page.getByText("Resolution Selected").waitFor();
  // Opens the decided conflict once more, so that the next sync settles it while its page is on
  // the screen. The page then has to give way to an empty list.
  await conflict.tap();
  await button("Apply").waitFor();
  await phone.sync();
  await page.getByText("No results found").filter({ visible: true }).waitFor();
});

/**
 * For each button on the page: the answer that confirms its question, and the message that tells
 * of its end.
 */
const SYNCS = {
  "Sync Config": { start: "Start Sync", end: "Your configuration has been updated." },
  "Purge Data": { start: "Start Purge", end: "Your data has been purged." },
  "Reset App": { start: "Reset App", end: "The Tarvonel application is now ready to use." },
};

// Makes one test of each entry, named after its button. A run is cancelled by hand, cut off from
// the network, ended with the application, and at last allowed to finish.
it.each(Object.entries(SYNCS))("%s ends well, however often it was interrupted", async (name, { start, end }) => {
  const { container } = phone;
  await phone.signIn();
  await goToSyncs();
  // Taps the button and confirms the question, which is how each later run starts.
  const begin = async () => {
    await button(name).tap();
    await answer(start);
  };
  container.switches.networkDelay = POOR_CONNECTION / 5;
  await button(name).tap();
  // Not awaited yet: the data sync has to be running while the question is still open, so that the
  // confirmed run must queue behind it. The delay of 500 / 5 = 100 milliseconds gives it time to
  // overlap.
  const scheduled = phone.sync(); // starts in between, and runs first
  await answer(start);
  await scheduled;
  container.switches.networkDelay = POOR_CONNECTION;
  await progress().waitFor();
  await phone.pressBack();
  await answer("Yes"); // stops the sync
  await button("Canceled").first().waitFor();
  await begin();
  await progress().waitFor();
  // Second interruption: the connection breaks and the technician gives up instead of retrying.
  // The network returns before the next start.
  await phone.setNetwork(false);
  await answer("Cancel");
  await phone.setNetwork(true);
  await begin();
  await progress().waitFor();
  // Third interruption: the application ends in the middle of a run, and the same run has to be
  // possible after the restart.
  await phone.stop();
  await phone.start();
  await goToSyncs();
  phone.container.switches.networkDelay = POOR_CONNECTION;
  await begin();
  await progress().waitFor();
  await phone.pressBack();
  await phone.page.getByText("Would you like to stop synchronization?").waitFor();
  // Without the delay the run finishes while the question about stopping it is still unanswered.
  phone.container.switches.networkDelay = 0;
  await phone.page.getByText(end).waitFor();
  await button("Ok").tap(); // nothing covers it: the question has closed with the run
  // After so many broken runs an ordinary change still has to reach the org.
  await phone.editOrder("WO-00003", "City", "Rome");
  await phone.sync();
  expect(await atOrg("City")).toBe("Rome");
});

it("loses nothing that was typed, however often a data sync was interrupted", async () => {
  const { container, page } = phone;
  await phone.signIn();
  await goToSyncs();
  await phone.editOrder("WO-00003", "City", "Rome");
  // A reset would wipe the unsent change, so the application has to name it first; Cancel keeps it
  // for the steps below.
  await button("Reset App").tap();
  await page.getByText("1 record has changes that were never sent").waitFor();
  await answer("Cancel");

  await phone.setNetwork(false);
  await button("Sync Data").tap();
  await answer("Cancel");
  await button("No Connectivity").waitFor();
  expect(await button(/^$/).count()).toBe(0); // no purge has run, so there is no status to show
  await phone.setNetwork(true);
  container.switches.networkDelay = POOR_CONNECTION;
  await button("Sync Data").tap();
  // Ends the application right after the sync was started, while its requests are still delayed.
  await phone.stop();
  await phone.start();
  await goToSyncs();
  await button("Sync Data").tap();
  // Seeing the new run in progress first makes sure that the success awaited next belongs to it.
  await phone.page.getByText("In Progress").waitFor();
  await dataSyncHasSucceeded();
  expect([await atOrg("City"), await onPhone("City")]).toEqual(["Rome", "Rome"]);
});

it("lets nobody believe that they aren't located when the phone couldn't write it down", async () => {
  const { page } = phone;
  // Runs a query in the phone's database. The text is passed as an argument because the function
  // runs in the page.
  const run = (query: string) =>
    page.evaluate((query) => com.tarvonel.client.offline.sal.model.utils.execQuery({ query }), query);
  // Shared by the trigger, where `NEW.` is put before it, and by the query at the end, where it
  // stands alone.
  const isConsent = "key = 'LOCATION_TRACKING_ENABLED'";
  const box = page.getByLabel("Enable Location Tracking");
  await phone.signIn();
  await phone.waitUntilReady();
  // Makes SQLite refuse to insert this one key, as a full disk would, while other entries can
  // still be written. The application has to be ready first, since the trigger needs the table.
  await run(`CREATE TRIGGER Full BEFORE INSERT ON ClientCache WHEN NEW.${isConsent}
    BEGIN SELECT RAISE(ABORT, 'disk is full'); END`);
  await goToTools();
  await page.getByText("tech@demo.example").waitFor();
  await box.tap();
  await page.getByText("Your choice could not be stored.").waitFor();
  await answer("OK");
  // The choice wasn't stored, so the box has to stay ticked: a cleared box would claim that
  // tracking is off.
  expect(await box.isChecked()).toBe(true);

  await run("DROP TRIGGER Full");
  await box.tap();
  // With the trigger gone, the same tap has to clear the consent. The value is polled because it
  // may be written after the tap returns.
  await expect.poll(() => run(`SELECT value FROM ClientCache WHERE ${isConsent}`)).toEqual([{ value: "DONTALLOW" }]);
});

it("hands the phone over to a German colleague", async () => {
  const { page } = phone;
  await phone.signIn();
  await phone.waitUntilReady();
  await goToTools();
  await page.getByText("tech@demo.example").waitFor();
  // Without a network the message warns that signing in again won't work. With one, and with an
  // unsent change, it speaks of the waiting change instead.
  await phone.setNetwork(false);
  await button("Sign Out").tap();
  await page.getByText("You will not be able to sign back in.").waitFor();
  await answer("Cancel");
  await phone.setNetwork(true);
  await phone.editOrder("WO-00003", "City", "Rome");
  await button("Sign Out").tap();
  await page.getByText("wait on this device until you sign in").waitFor();
  await answer("Sign Out");

  await phone.signIn("de@demo.example");
  await phone.waitUntilReady();
  // The labels are German from here on, though the phone is the same: the language comes with the
  // user who signed in.
  await button("Menü").tap();
  await button("Werkzeuge").tap();
  await page.getByText("de@demo.example").waitFor();
  await button("Sync-Status und -Aktionen").last().tap();
  await button("Daten abgleichen").waitFor();

  await page.addStyleTag({ content: ".x-button { font-size: 21px !important }" }); // large letters, as set on the device
  // Compares the full width of the text with the room inside the button. It runs in the page and
  // so has to bring along what it needs.
  const isCut = (button: Element) => {
    const text = document.createRange();
    text.selectNodeContents(button.querySelector(".x-button-text")!);
    return text.getBoundingClientRect().width > button.clientWidth;
  };
  expect(await button("App zurücksetzen").evaluate(isCut)).toBe(false);
});

it("serves who has only a keyboard", async () => {
  const { page } = phone;
  // Reaches a control by the Tab key alone and then presses a key on it, so a control that the
  // keyboard can't reach fails the test.
  const press = async (target: Locator, key = "Enter") => {
    const focused = target.and(page.locator(":focus"));
    // `:enabled` matches form controls but not the entries of a list, which are therefore let in
    // by their role.
    await target.and(page.locator(":enabled, [role=option]")).waitFor();
    // One attempt of the poll below: it presses Tab once if the target has no focus and reports
    // whether it has it now. Repeated, this walks through the page to the target and stops there.
    const goOn = async () => {
      if ((await focused.count()) === 0) await page.keyboard.press("Tab");
      return focused.count();
    };
    await expect.poll(goOn).toBe(1); // a page that still slides in can't have the focus yet
    await focused.press(key);
  };
  await phone.signIn();
  await phone.waitUntilReady();
  await press(button("Menu"));
  await press(button(/^Tools/));
  await press(button("Sync Status and Actions").last());
  await phone.editOrder("WO-00003", "Priority", "High");
  org.happen("somebody else changes WO-00003");
  await press(button("Sync Data"));
  await press(button("OK"));
  await press(page.getByRole("option", { name: "WO-00003" }));
  // In a group of radio buttons the arrow keys move the choice, so this picks the one above
  // "Decide Later" and gives Apply something to apply.
  await press(page.getByLabel("Decide Later"), "ArrowUp");
  await press(button("Apply"));
  await page.getByText("Resolution Selected").waitFor();
});
