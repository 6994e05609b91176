// takes a minute or more
import { beforeAll, expect, it } from "vitest";
import type { SyncImpl } from "#modules/com.tarvonel.client.sync/src/synchronizer/sync-impl";
import { browser, org } from "./demonstration.ts";
import { Device } from "./device.ts";

beforeAll(() => {
  org.happen("an appointment goes to a colleague"); // from then on both technicians have its work order
});

/** The work order's city, and the changes that wait for the next sync. */
function workOn(device: Device): Promise<unknown> {
  // If the device doesn't have the work order, the result has no city, as spreading undefined adds
  // nothing.
  return device.page.evaluate(async () => {
    const { execQuery } = com.tarvonel.client.offline.sal.model.utils;
    const [order] = await execQuery({
      query: "SELECT ZAVAZ__City__c AS city FROM ZAVAZ__Service_Order__c WHERE Name = 'WO-00003'",
    });
    const waiting = await execQuery({ query: "SELECT operation FROM ClientSyncLog" });
    return { ...order, waiting: waiting.length };
  });
}

it.each([
  ["tablet", "Rome"],
  ["laptop", "Oslo"],
] as const)(
  "a colleague on the same %s finds nothing, and loses nothing, of what waits",
  {
    timeout: 240_000,
  },
  async (form, city) => {
    const device = new Device(browser, form, org.address);
    await device.start();
    await device.signIn();
    await device.waitUntilSynced();
    await device.editOrder("WO-00003", "City", city);
    // The edit is stored on the device and waits as a single change. It must not be sent before
    // the colleague signs in, or there would be nothing left to lose.
    expect(await workOn(device)).toEqual({ city, waiting: 1 });

    await device.signOut();
    await device.signIn("de@demo.example");
    await device.waitUntilSynced();
    // The colleague has the same work order, but neither the new city nor the waiting change of
    // the technician before.
    expect(await workOn(device)).toEqual({ city: expect.not.stringMatching(city), waiting: 0 });

    await device.signOut();
    await device.signIn();
    await device.waitUntilSynced();
    // The number of waiting changes is left out here, since the sync after signing in may or may
    // not have sent the edit already. Only after the explicit sync below must it be 0.
    expect(await workOn(device)).toMatchObject({ city });
    await device.sync();
    await device.waitUntilSynced();
    expect(await workOn(device)).toEqual({ city, waiting: 0 });
    await device.throwAway();
  },
);

it("a laptop on which somebody has signed in whom the org won't serve is free for a colleague", async () => {
  const laptop = new Device(browser, "laptop", org.address);
  await laptop.start();
  // The org refuses requests to this service until the list of mishaps is emptied below. That has
  // to happen before the colleague signs in, who would be refused as well, and the org is shared
  // with the later tests too.
  org.switches.mishaps.push({ kind: "forbidden", on: "MobServiceIntf" });
  await laptop.signIn();
  await laptop.page.getByText("You may not see this").first().waitFor();
  org.switches.mishaps.length = 0;
  await laptop.page.getByRole("button", { name: "Sign Out" }).click();
  await laptop.signIn("de@demo.example");
  await laptop.waitUntilReady();
  await laptop.throwAway();
});

it("hands a tablet over to a German colleague, who stays signed in as long as the org allows it", async () => {
  const tablet = new Device(browser, "tablet", org.address, "de-DE");
  await tablet.start();
  await tablet.signIn();
  await tablet.waitUntilReady();
  const { page } = tablet;
  const button = (name: string) => page.getByRole("button", { name, exact: true }).filter({ visible: true });
  // Leaves a change that hasn't been sent, so that the question on signing out has something to
  // say about waiting changes.
  await tablet.editOrder("WO-00003", "City", "Rome");
  await button("Tools").tap();
  await button("Sign Out").tap();
  await page.getByText("wait on this device until you sign in").waitFor();
  await page.getByText("You will need an internet connection to sign back in.").waitFor();
  // The question has a button of the same name as the one just tapped, and last() takes the one
  // that comes later in the document.
  await button("Sign Out").last().tap();

  await tablet.signIn("de@demo.example");
  await tablet.waitUntilReady();
  await page.getByText("Harbour Clinic").filter({ visible: true }).first().waitFor();
  const apps = page.locator(".dpx-console-navbar-panel").getByRole("button");
  expect(await apps.allInnerTexts()).toEqual(["Kalender", "Suchen", "Neu anlegen", "Zuletzt", "Aufgaben", "Werkzeuge"]);
  const usual = page.viewportSize()!;
  await page.setViewportSize({ width: 393, height: 820 }); // the size of a window beside another application
  // Measures the words themselves through a range, as the box of an element can be wider or
  // narrower than its text. Each name adds its left and its right edge. Names at 10 to 60 and 70
  // to 120 give 0, 10, 60, 70, 120, 393, which is in order already; if the first ended at 75,
  // sorting would swap 75 and 70, and the comparison would fail.
  const edges = await apps.locator(".x-button-text").evaluateAll((names) =>
    names.flatMap((name) => {
      const words = document.createRange();
      words.selectNodeContents(name);
      const { left, right } = words.getBoundingClientRect();
      return [left, right];
    }),
  );
  expect([0, ...edges, 393]).toEqual([0, ...edges, 393].sort((a, b) => a - b)); // no name is cut off or overlaps with another
  await page.setViewportSize(usual);

  // The sync below must get along with expired tokens without asking the technician to sign in
  // again, and still report success.
  org.happen("access tokens expire");
  await button("Werkzeuge").tap();
  await tablet.sync();
  await page
    .getByText(/^Heute, \d\d:\d\d$/)
    .first()
    .waitFor();
  await page.getByText("Erfolgreich").first().waitFor();
  expect(await page.locator("[role=progressbar]").getAttribute("aria-label")).toBe("Fortschritt");

  tablet.container.switches.noNetwork = true;
  const startSync = () =>
    page.evaluate(() => {
      const console = KLOR.getCurrentApplication() as unknown as { getSyncImpl(): SyncImpl };
      return console.getSyncImpl().performSync("ONECALLSYNC", { syncType: "ONECALLSYNC" }); // the schedule does the same
    });
  // Starts a sync and tells whether the text shows up within three seconds. A miss becomes false
  // instead of an error, so that the polls below can try again with another sync.
  const isToldAfterSync = async (text: string) => {
    await startSync();
    const back = page.locator(".dpx-console-titlebar").getByRole("button", { name: "Werkzeuge" });
    if (await back.isVisible()) await back.tap(); // the previous sync has found the conflict, and opened the list of conflicts
    const isTold = page.getByText(text, { exact: true }).waitFor({ timeout: 3000 });
    return isTold.then(
      () => true,
      () => false,
    );
  };
  await expect.poll(() => isToldAfterSync("Keine Verbindung")).toBe(true);
  // Puts a conflict into the database directly, so the next failed sync has to count it in its
  // message.
  await page.evaluate(async () => {
    const query = "INSERT INTO ClientSyncConflict (Id, error_type, operation) VALUES ('001', 'error', 'update')";
    await com.tarvonel.client.offline.sal.model.utils.execQuery({ query });
  });
  await expect.poll(() => isToldAfterSync("Keine Verbindung - 1 Konflikt")).toBe(true);
  // The network has to be back first, since the device learns only from the org that its session
  // has ended.
  tablet.container.switches.noNetwork = false;

  org.happen("everybody is signed out");
  void tablet.sync().catch(() => undefined); // the page goes away while this runs
  await page.getByRole("button", { name: "Sign in" }).waitFor();
  await tablet.throwAway();
});

it.each(["tablet", "laptop"] as const)("a session that the org ends leaves time to save on a %s", async (form) => {
  const device = new Device(browser, form, org.address);
  await device.start();
  await device.signIn();
  await device.waitUntilReady();
  const { page } = device;
  await device.takeStep(6, "Edit work order");
  const city = page.getByRole("textbox", { name: "City", exact: true }).filter({ visible: true });
  await city.tap();
  await city.fill("Plön");
  org.happen("everybody is signed out");
  // This sync meets the ended session while the form still holds an unsaved city. The form must
  // stay open, so that Save works afterwards.
  await device.sync();

  const button = (name: string) => page.getByRole("button", { name, exact: true }).filter({ visible: true });
  await button("Save").tap();
  await button("Summary").waitFor();
  // The laptop shows the message in the page, the tablet as a dialog of the browser. Either way
  // the answer is prepared before the sync below and awaited after it, so that a dialog can't come
  // up unnoticed and block the page.
  const read = form === "laptop" ? button("OK").tap() : page.waitForEvent("dialog").then((message) => message.accept());
  void device.sync().catch(() => undefined); // the page goes away while this runs
  await read;
  await device.signIn();
  await device.waitUntilReady();
  // The city was saved after the session had ended, and must still be there after the same
  // technician has signed in again.
  const query = "SELECT ZAVAZ__City__c AS city FROM ZAVAZ__Service_Order__c WHERE Name = 'WO-00006'";
  expect(
    await page.evaluate((query) => com.tarvonel.client.offline.sal.model.utils.execQuery({ query }), query),
  ).toEqual([{ city: "Plön" }]);
  await device.throwAway();
});
