// takes a minute or more
import type { Browser, Locator } from "playwright-core";
import { afterAll, afterEach, beforeAll, beforeEach, expect, it, vi } from "vitest";
import { Network } from "#container/network";
import { type Org, startOrg } from "#org/org";
import { openBrowser } from "./browser.ts";
import { Device } from "./device.ts";

let browser: Browser;
let org: Org;
/**
 * Set by open(), which a test has to call first: button() and the cleanup after the test both use
 * it.
 */
let device: Device;

beforeAll(async () => {
  browser = await openBrowser();
});
afterAll(() => browser.close());

beforeEach(async () => {
  org = await startOrg();
});
afterEach(async () => {
  // The device goes before the org, so it has no chance to ask a server that has stopped.
  await device.throwAway();
  await org.stop();
});

const button = (name: string | RegExp): Locator => device.page.getByRole("button", { name, exact: true });

/**
 * Brings a new device as far as the tools. The text with the steps shows that the first sync has
 * begun, and goToTools() then waits until the tools can be reached.
 */
async function open(form: "tablet" | "laptop"): Promise<void> {
  device = new Device(browser, form, org.address);
  await device.start();
  await device.signIn();
  await device.page.getByText(/^Step \d+ of \d+/).waitFor();
  await goToTools();
}

async function goToTools(): Promise<void> {
  await button("Tools").first().tap();
  await button("Sync Data Now").waitFor();
}

/**
 * The message alone isn't enough for going on: the button is enabled again only when another sync
 * may begin.
 */
const dataSyncHasSucceeded = async () => {
  await device.page.getByText("Data sync completed successfully").waitFor();
  await button("Sync Data Now").and(device.page.locator(":enabled")).waitFor();
};
const waitForSuccess = (id: string) => device.page.locator(`#${id}`, { hasText: "Success" }).waitFor();

/** The technician and a dispatcher change the same work order. */
async function disagree(): Promise<void> {
  await device.editOrder("WO-00003", "Priority", "High");
  org.happen("somebody else changes WO-00003");
}

it("brings a technician by touch through every sync, a conflict, a reset and out again", async () => {
  await open("tablet");
  const { page } = device;

  await disagree();
  await button("Sync Data Now").tap();
  await button("Start Sync").tap();
  await page.getByText("WO-00003").tap();
  await page.getByRole("row", { name: "Priority High Medium" }).waitFor();
  await page.getByLabel("Keep my changes and replace server version").tap();
  // The sync must not close the question or make the answer that follows useless.
  await device.sync(); // while the question is open
  await button("Apply").tap();
  await page.getByText("Your changes will be kept.").waitFor();
  await button("OK").tap();
  await page.getByText("Changes will be kept", { exact: true }).waitFor();
  await page.locator(".tools-conflict-row", { hasText: "WO-00003" }).tap(); // waits until the dialog has closed
  await page.getByLabel("Lose my changes and use server version").tap();
  // After this sync there is nothing left to choose, so the second answer must be refused politely
  // and the list of conflicts be empty.
  await device.sync(); // has kept the technician's changes before the choice is applied
  await button("Apply").tap();
  await page.getByText("Your choice came too late").waitFor();
  await button("OK").tap();
  await page.getByText("Sync Conflicts (0)").waitFor();
  await button("Tools").first().tap();

  // a purge first checks for a newer configuration, or it might delete the wrong records; here that check fails
  org.switches.mishaps.push({ kind: "broken", on: "SYNC_CONFIG_LMD" });
  await button("Purge Data Now").tap();
  await button("Retry").waitFor();
  // Emptying the list in place repairs the org for the retry, since the org holds this same array.
  org.switches.mishaps.length = 0;
  await button("Retry").tap();
  await button("Start Purge").waitFor();
  await button("Start Purge").tap();
  await waitForSuccess("purgeSyncStatus"); // the tools stay on the screen, since there is nothing left to decide

  await button("Sync Data Now").tap();
  await button("Start Sync").tap();
  await dataSyncHasSucceeded();

  await button("Sync Config Now").tap();
  await button("OK").tap();
  await waitForSuccess("configSyncStatus");

  await page.setViewportSize({ width: 820, height: 1180 });
  // Together with the draft stored below, this unsent change makes the two records that the
  // warning counts. A draft lives only in the cache, so counting the log of changes alone would
  // give one.
  await device.editOrder("WO-00003", "City", "Rome");
  await page.evaluate(() => {
    // a task that was being typed when the power went
    const query = "INSERT INTO ClientCache (key, value) VALUES ('DRAFT.TASK.new', '{}')";
    return com.tarvonel.client.offline.sal.model.utils.execQuery({ query });
  });
  await page.locator("#resetAppButton").tap();
  await page.getByText("2 records have changes that were never sent").waitFor();
  // The class makes sure that the button which destroys data also looks dangerous.
  await button("Yes").and(page.locator(".x-danger-button")).tap();
  await page.getByText("Welcome to Tarvonel Field Service").waitFor();
  await goToTools();

  await page.locator("#signOutButton").tap();
  await page.getByRole("alertdialog").getByRole("button", { name: "Sign Out" }).tap();
  await button("Sign in").waitFor();
});

it("asks and tells once, and begins later what a sync has delayed", async () => {
  await open("tablet");
  const { page, container } = device;
  const questions = page.getByRole("alertdialog");

  org.switches.mishaps.push({ kind: "broken", on: "ONE_CALL_SYNC" });
  // Two syncs in the background fail one after the other, as in two nights without anybody
  // looking. A single OK must then be enough, so the second failure may not add another message.
  for (const _night of [1, 2]) {
    await page.evaluate(async () => {
      const manager = KLOR.getClient().getServiceInstance("com.tarvonel.client.syncmanager")!;
      // Bound before the sync begins, or a quick failure could be over before anybody listens.
      const isOver = new Promise((resolve) => manager.bind("SYNC_STOPPED", resolve));
      (KLOR.getCurrentApplication() as unknown as { runManualSyncBackground(): void }).runManualSyncBackground();
      await isOver;
    });
  }
  org.switches.mishaps.length = 0;
  await button("OK").tap();
  await expect.poll(() => questions.count()).toBe(0);

  // The second click comes before the question can cover the button. One "Cancel" must leave no
  // question behind, so only one may have opened.
  await page.locator("#signOutButton:enabled").dblclick();
  await questions.getByRole("button", { name: "Cancel" }).tap();
  await expect.poll(() => questions.count()).toBe(0);

  // Slower answers leave enough time to see the states in between.
  container.switches.networkDelay = 50;
  await button("Sync Config Now").tap();
  await button("OK").waitFor();
  // wait from now on: the message may be gone before the scheduled sync has ended
  const isUnderWay = page.getByText("Config Sync in Progress").waitFor();
  const scheduled = device.sync(); // it is faster, and runs first
  await button("OK").tap();
  // The sync asked for by hand has to wait for the scheduled one and must then really begin, which
  // the message on the screen shows.
  await Promise.all([scheduled, isUnderWay]);
  await waitForSuccess("configSyncStatus");

  await button("Purge Data Now").tap();
  await button("Start Purge").waitFor();
  void device.sync("CONFIG"); // the purge takes its place, and must cover the screen all the same
  container.switches.networkDelay = 1000; // a purge can be cancelled only until its first answer
  await button("Start Purge").tap();
  // An enabled button to cancel proves that the purge is shown and that its first answer is still
  // on the way.
  await page.locator("#purgeCancel:enabled").waitFor();
  container.switches.networkDelay = 50;
  await waitForSuccess("purgeSyncStatus");

  await page.locator("#resetAppButton:enabled").tap();
  await button("Yes").tap();
  await page.getByText(/^Step \d+ of \d+/).waitFor();
  // The connection goes in the middle of the sync that follows the reset. Cancelling must lead to
  // tools that work, not to a screen that waits for good.
  container.switches.noNetwork = true;
  await questions.getByRole("button", { name: "Cancel" }).tap();
  container.switches.noNetwork = false;
  await button("Sync Data Now").tap();
  await button("Start Sync").tap();
  await dataSyncHasSucceeded(); // the tools stay on the screen

  await button("Purge Data Now").tap();
  await button("Start Purge").waitFor();
  container.switches.noNetwork = true;
  await button("Start Purge").tap();
  // Trying again without a connection must lead back to a choice that can be left.
  await button("Retry").tap();
  await button("Cancel").tap(); // closes either the search for a connection or the next question
  // Which of the two texts appears depends on what "Cancel" has closed, so both are accepted.
  await page.locator("#purgeSyncStatus", { hasText: /Canceled|No Connectivity/ }).waitFor();
  container.switches.noNetwork = false;

  // a technician who does something else while the server is slow must not be interrupted
  const { request } = Network.prototype;
  const answered = new Promise<void>((resolve) => {
    // The replacement sits on the prototype and so also serves a network that already exists. It
    // is a plain function because it needs the caller's this for the real request.
    vi.spyOn(Network.prototype, "request").mockImplementation(async function (this: Network, wanted, read) {
      const isQuestion = wanted.body?.includes("SYNC_CONFIG_LMD");
      // The technician leaves the tools before the request is passed on, so the answer is certain
      // to come when they are no longer on the screen.
      if (isQuestion) await button("Calendar").tap();
      const answer = await request.call(this, wanted, read);
      if (isQuestion) resolve();
      return answer;
    });
  });
  await button("Purge Data Now").tap();
  await answered;
  vi.restoreAllMocks();
  await goToTools();
  // The answer has been read by now, and the question it would have led to must not show up on
  // returning either.
  expect(await questions.count()).toBe(0);
});

it("serves who has only a keyboard", async () => {
  await open("laptop");
  const { page } = device;
  // Reaches a button by Tab alone, as a person without a pointer would. It waits until the button
  // is enabled, since a disabled one takes no focus, and gives up after 100 steps, so that a
  // button out of reach fails at the check below instead of going round without end.
  const press = async (name: string) => {
    await button(name).and(page.locator(":enabled")).last().waitFor();
    const focused = () => page.evaluate(() => document.activeElement?.textContent?.trim());
    for (let tabs = 0; tabs < 100 && (await focused()) !== name; tabs++) await page.keyboard.press("Tab");
    expect(await focused()).toBe(name);
    await page.keyboard.press("Enter");
  };
  /** Presses Enter as soon as the question is shown. */
  const pressEnterOn = async (name: string) => {
    // No Tab is pressed here: the question itself must put the focus on this button when it opens.
    await page.locator("[role=alertdialog] button:focus", { hasText: name }).waitFor();
    await page.keyboard.press("Enter");
  };
  await press("Sync Data Now");
  await pressEnterOn("Start Sync");
  await dataSyncHasSucceeded();
  await button("Data Sync").focus();
  await page.keyboard.type("app"); // chooses in the list of sections; Enter then moves the focus to the section
  await page.keyboard.press("Enter");
  await press("App Reset");
  await pressEnterOn("No");
  // After "No" the focus must be back on the button that asked, or the keyboard would start again
  // from the top.
  await page.locator("#resetAppButton:focus").waitFor();
  await press("Sync Config Now");
  await press("Cancel");
  await button("Sync Config Now").and(page.locator(":enabled")).waitFor();

  await press("Purge Data Now");
  await button("Start Purge").waitFor();
  // The purge is slowed until its message has been seen, and then set free to finish.
  device.container.switches.networkDelay = 1000;
  await press("Start Purge");
  await page.getByText("You will be notified when the sync is complete.").waitFor();
  device.container.switches.networkDelay = 0;
  await page.getByText("Purge data complete").waitFor();
});

it("keeps the consent to be located where a laptop doesn't find out where it is", async () => {
  await open("laptop");
  const { page } = device;
  const consent = page.getByRole("checkbox", { name: "Allow this application to track your location." });
  const comeBack = async () => {
    await page.reload();
    await device.waitUntilReady();
    await goToTools();
  };
  // Changed before the reload, so that the client finds it when it starts. The box must then be
  // out of reach instead of taking a consent that can't be used.
  device.container.switches.locationOff = true;
  await comeBack();
  await page.locator("#locationTrackingCheckBox[inert]").waitFor();
  device.container.switches.locationOff = false;
  await page.context().grantPermissions(["geolocation"]);
  // Permission is granted but no position can be found, which is different from a refusal. The
  // consent must be possible all the same.
  await page.context().setGeolocation(null);
  await comeBack();
  await consent.check();
  // Init scripts run before the page's own scripts, but only from the next load on, so the reload
  // below is needed for it to take effect.
  await page.addInitScript(() => {
    navigator.geolocation.getCurrentPosition = () => undefined; // never answers; the tools must not wait for it
  });
  await comeBack();
  await consent.and(page.locator(":checked")).waitFor();
});

it("cleans up when it is due, and leaves the application free when that can't begin", async () => {
  await open("tablet");
  const { page, container } = device;
  // Looks only for the row that holds the time of the next sync, whatever that time is.
  const isScheduled = () =>
    page.evaluate(async () => {
      const query = "SELECT key FROM ClientCache WHERE key = 'SCHEDULED_SYNC_TIME.ONECALLSYNC'";
      return (await com.tarvonel.client.offline.sal.model.utils.execQuery({ query })).length > 0;
    });
  await expect.poll(isScheduled).toBe(true); // the first start has scheduled its purge
  // The first round cuts the connection just before the cleaning begins, the second lets it
  // through. Both must end at the tools with the result shown and no dialog left open.
  for (const outcome of ["No Connectivity", "Success"]) {
    await page.evaluate(async () => {
      // A time in the past makes the purge due as soon as the page has been loaded again.
      const query =
        "INSERT OR REPLACE INTO ClientCache (key, value) VALUES ('SCHEDULED_SYNC_TIME.PURGE', '2026-01-01T08:00:00.000Z')";
      await com.tarvonel.client.offline.sal.model.utils.execQuery({ query });
    });
    await page.reload();
    await button("Clean Up Now").waitFor({ timeout: 90_000 }); // another sync may run first, for up to a minute
    // Other syncs must be over before the network is switched, or they would fail in place of the
    // purge.
    await device.waitForSyncOfStart();
    await device.waitUntilSynced();
    await device.setNetwork(outcome !== "No Connectivity");
    await button("Clean Up Now").tap();
    await goToTools();
    await page.locator("#purgeSyncStatus", { hasText: outcome }).waitFor();
    await expect.poll(() => page.locator("dialog[open]").count()).toBe(0);
    // The next round loads the page again and needs the connection for that start.
    container.switches.noNetwork = false;
  }
});

it("always comes back to a screen that answers, whatever is pressed and whenever the connection goes", async () => {
  await open("tablet");
  const { page, container } = device;
  // A fixed seed gives the same numbers in each run, so a failure can be repeated as far as the
  // timing allows.
  const random = generator(20261222);
  for (let step = 0; step < 600; step++) {
    const dice = random();
    // Of 600 steps about 18 switch the connection, about 42 press Escape and the other 540 or so
    // tap something.
    if (dice < 0.03) container.switches.noNetwork = !container.switches.noNetwork;
    else if (dice < 0.1) await page.keyboard.press("Escape");
    else await pressSomething(random);
    // One step in ten is followed by a pause of up to half a second, so that some taps meet a
    // finished screen and others one that is still changing.
    if (random() < 0.1) await page.waitForTimeout(500 * random());
  }

  container.switches.noNetwork = false;
  // one of the taps may have saved a new order that the office refuses
  const outcome = page
    .getByText(/^(Data sync completed successfully|Unresolved|Incomplete\b.*)$/)
    .filter({ visible: true });
  // Becomes true only when the sync below has been asked for, so a result left over from the
  // random taps doesn't count.
  let isAsked = false;
  await expect
    .poll(
      // something that the last taps have started may still appear: answer open questions, and go back to the tools
      async () => {
        if (isAsked && (await outcome.count()) > 0) return "synced";
        // Looking and clicking happen in one call, so the screen can't change between the choice
        // of a button and the click on it. The result is a word for the state, or a text that
        // tells in a failed test where it got stuck.
        const found = await page.evaluate(() => {
          const [dialog] = [...document.querySelectorAll("dialog[open]")].slice(-1);
          const buttons = (dialog ?? document).querySelectorAll<HTMLElement>("button:enabled");
          const choices = [...buttons].filter((button) => button.checkVisibility());
          const named = (name: string) =>
            // there may be a count before the name
            choices.find((button) => button.textContent.replace(/^\d+/, "").startsWith(name));
          // A dialog without a usable button can't be left by a click; it gets Escape instead.
          if (dialog && choices.length === 0) return "hint";
          const isQuestion = dialog?.role === "alertdialog";
          // In a dialog the last button is taken as the way out, elsewhere "Tools" or else the
          // first button. "Cancel" goes before both, except in a question, where the last choice
          // decides.
          const leave = dialog ? choices.at(-1) : (named("Tools") ?? choices[0]);
          const wayOut = isQuestion ? choices.at(-1) : (named("Cancel") ?? leave);
          const home = document.querySelector<HTMLButtonElement>("#dataSyncButton");
          // Reaching the tools is checked before anything is clicked, or the test would press its
          // way out of them again. While a sync runs the button is disabled, and waiting is all
          // there is to do.
          if (!dialog && home?.checkVisibility()) return home.disabled ? "busy" : "home";
          wayOut?.click();
          return `${wayOut?.textContent} of ${choices.map((button) => button.textContent)}, ${dialog?.textContent}`;
        });
        if (found === "hint") await page.keyboard.press("Escape");
        if (found !== "home") return found;
        // Something may still cover the button at this moment. A tap that fails keeps the earlier
        // value of isAsked, and the next round tries again.
        const tap = button("Sync Data Now").tap({ timeout: 5000 });
        isAsked = await tap.then(
          () => true,
          () => isAsked,
        );
        return found;
      },
      { timeout: 90_000, interval: 500 },
    )
    .toBe("synced");
}, 300_000);

/** Taps something that a finger can reach, except what leads out of the application. */
async function pressSomething(random: () => number): Promise<void> {
  // Collects the middle of what can be tapped now. A button at 100 that is 40 wide gives 120.
  // Outside the window elementFromPoint finds nothing, and under a dialog it finds something else,
  // so both are left out; a child of the element, such as an icon, counts as the element.
  const places = await device.page.evaluate(() =>
    [...document.querySelectorAll<HTMLElement>("button, input, [role=option], [role=listitem]")].flatMap((element) => {
      const { x, y, width, height } = element.getBoundingClientRect();
      const place = { x: x + width / 2, y: y + height / 2 };
      const isOnTop = width > 0 && element.contains(document.elementFromPoint(place.x, place.y));
      return isOnTop && element.textContent !== "Sign Out" ? [place] : [];
    }),
  );
  // With 8 places and 0.5 this takes index 4. random() stays below 1, so the index stays inside
  // the list; an empty list gives undefined and no tap.
  const place = places[Math.floor(random() * places.length)];
  if (place) await device.page.touchscreen.tap(place.x, place.y);
}

/** Random numbers, always the same for the same seed. */
function generator(seed: number): () => number {
  // The seed must lie between 1 and 2147483646, since 0 would stay 0 for good.
  let state = seed;
  return () => {
    // The largest product is about 1.04e14, far below the limit for exact whole numbers, so
    // nothing is rounded. The modulus is a prime, so the state never becomes 0 and the result lies
    // strictly between 0 and 1. A seed of 1 gives 48271 and thus about 0.0000225.
    state = (state * 48271) % 2147483647;
    return state / 2147483647;
  };
}
