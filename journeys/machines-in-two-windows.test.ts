/*
 * Checks that the name of one machine stays consistent in three places: the application, the
 * explorer's own window beside it, and the org. openBoth gives each test its own device, with
 * functions that read or change the name in these places. A name typed in one window appears in
 * the other one's database after a moment, which the tests await by polling, while syncs carry it
 * to the org. Tests that need full control over the syncs let the explorer believe that it has the
 * focus, so that it sends nothing by itself for a while.
 */
import type { Page } from "playwright-core";
import { expect, it, onTestFinished } from "vitest";
import { Office } from "#modules/com.tarvonel.client.sync/src/testing/office";
import { signIn } from "#org/testing/visitor";
import { FilledDevice } from "./filled-device.ts";

const TYPE = "ZAVAZ__Installed_Product__c";
const MACHINE = "a0I000000000001EAA";

/** A laptop with the application and the explorer side by side. The explorer shows a machine. */
async function openBoth() {
  const filled = await FilledDevice.start("laptop");
  // Registered before the other steps can fail, so the device is thrown away in any case.
  onTestFinished(() => filled.throwAway());
  const { org, device } = filled;
  const { page } = device;
  const context = page.context();
  const openExplorer = async () => {
    const explorer = await context.newPage();
    // An init script runs again at each load, so it also holds after a reload; a test that
    // replaces hasFocus later does so only until then.
    await explorer.addInitScript(() => Object.assign(document, { hasFocus: () => false })); // the technician works in both
    await device.openOwnExplorer(explorer);
    await explorer.getByRole("treeitem", { name: "Northfield Plant" }).waitFor();
    return explorer;
  };
  const technician = await signIn(org);
  /** The machine's name at the office. */
  const there = async () => {
    // Asks the org itself, past both windows, and so shows what has really arrived there.
    const q = `SELECT Name FROM ${TYPE} WHERE Id = '${MACHINE}'`;
    const path = `/services/data/v60.0/query?${new URLSearchParams({ q })}`;
    return (await technician.get<{ records: { Name: string }[] }>(path)).body.records[0]!.Name;
  };
  const read = (query: string) =>
    page.evaluate((query) => com.tarvonel.client.offline.sal.model.utils.execQuery({ query }), query);
  /** The machine's name in the application. */
  const here = () => nameIn(page);
  const office = await Office.open(org);
  /** Saves another name in the application, as a page does. */
  const typeHere = (Name: string) =>
    page.evaluate(
      async ({ type, Id, Name }) => {
        const { Data, execQuery } = com.tarvonel.client.offline.sal.model.utils;
        const [row] = await execQuery({ query: `SELECT * FROM ${type} WHERE Id = '${Id}'` });
        // The new name comes after the row's own in the object and so replaces it; the other
        // columns are written back as they were read. The call after this one logs the change for
        // the next sync.
        const { change } = await Data.writeRecord({ data: { ...row, Id, Name, attributes: {} }, type });
        await Data.writeSyncRecords([], [change!]);
      },
      { type: TYPE, Id: MACHINE, Name },
    );
  return {
    device,
    page,
    openExplorer,
    there,
    here,
    typeHere,
    office,
    locks: () => read("SELECT Id FROM InstallBaseLock"),
    conflicts: () => read("SELECT Id FROM ClientSyncConflict"),
  };
}

/** Shows the machine in the explorer, and types another name. */
async function typeInExplorer(explorer: Page, name: string): Promise<void> {
  await explorer.evaluate((Id) => {
    const message = { action: "VIEW", recordIds: [Id], accountId: "001000000000001AAA" };
    (KLOR.getCurrentApplication() as unknown as { announce(message: object): void }).announce(message);
  }, MACHINE);
  // This entry keeps its name throughout, while the machine's own changes from call to call and
  // cannot be waited for by a fixed name.
  await explorer.getByRole("treeitem", { name: "Dosing Pump No. 2001" }).waitFor();
  await explorer.getByRole("textbox", { name: "Name *" }).fill(name);
  await explorer.getByRole("textbox", { name: "Name *" }).blur();
}

/** The machine's name in a window's own database. */
async function nameIn(page: Page): Promise<string> {
  const query = `SELECT Name FROM ${TYPE} WHERE Id = '${MACHINE}'`;
  // The function runs inside the window, where it knows nothing of this module, so the query is
  // passed to it.
  const read = (query: string) => com.tarvonel.client.offline.sal.model.utils.execQuery<{ Name: string }>({ query });
  const [row] = await page.evaluate(read, query);
  return row!.Name;
}

/** Starts the sync that otherwise starts by itself, and waits for its end. */
async function syncExplorer(explorer: Page): Promise<void> {
  await explorer.evaluate(async () => {
    const sync = KLOR.getClient().getServiceInstance("com.tarvonel.client.asterwell.sync")!;
    const end = new Promise<void>((resolve) => {
      // The listener is bound before the start, so a quick end is not missed. A status of another
      // type leaves it waiting.
      sync.bind("SYNC.STATUS", ({ data }) => {
        if ((data as { type?: string }).type === "complete") resolve();
      });
    });
    sync.start({ type: "incremental", isAutomatic: true });
    await end;
  });
  await explorer.waitForTimeout(300); // the application's locks are cleared after the end
}

it("sends by itself what was corrected in the explorer's own window, and says in the tools what still waits there", async () => {
  const { device, page, openExplorer, there, here, office, locks } = await openBoth();
  const explorer = await openExplorer();
  await page.getByRole("button", { name: "Tools" }).first().click();
  await page.getByRole("button", { name: "Sync Data Now" }).waitFor();
  // Without a network the name still reaches the application, but not the org, so the tools have
  // something to report.
  device.container.switches.noNetwork = true;
  await typeInExplorer(explorer, "Filler A");
  await expect.poll(here).toBe("Filler A");
  await page.evaluate(() => window.dispatchEvent(new Event("focus"))); // the technician comes back to this window
  const line = page.getByText("1 machine changed in Gearlens hasn't been sent yet. Open Gearlens to send it");
  await line.waitFor();
  // The window is closed with its change unsent, and the next one has to send it without being
  // asked.
  await explorer.close();

  device.container.switches.noNetwork = false;
  const again = await openExplorer();
  await expect.poll(there, { timeout: 120_000 }).toBe("Filler A");
  await line.waitFor({ state: "hidden" });
  await typeInExplorer(again, "Filler B");
  await expect.poll(there, { timeout: 120_000 }).toBe("Filler B");
  // The office's change comes only after the lock is gone, so that the sync can bring it to the
  // application.
  await expect.poll(locks).toEqual([]);
  await office.change(TYPE, { Id: MACHINE, Name: "Filler C" });
  await device.sync();
  expect(await here()).toBe("Filler C");

  // a question that is still open must not come back with each change
  await typeInExplorer(again, "Filler D");
  // The office has named the machine Filler C, so another name from the explorer raises a
  // question. It is closed unanswered.
  const question = again.getByRole("dialog");
  await question.getByRole("button", { name: "Close" }).click();
  await again.getByRole("textbox", { name: "Serial Lot Number" }).fill("77");
  await again.getByRole("textbox", { name: "Serial Lot Number" }).blur();
  // Success is the timeout: for 10 seconds no dialog may appear.
  await expect(question.waitFor({ timeout: 10_000 })).rejects.toThrow();
});

it("asks nobody about what they have typed into the same machine in both windows, and keeps what was typed last", async () => {
  const { device, openExplorer, there, here, typeHere, locks, conflicts } = await openBoth();
  const explorer = await openExplorer();
  for (const first of ["application", "explorer"]) {
    const names = [`${first} 1`, `${first} 2`, `${first} 3`] as const;
    const isFirstHere = first === "application";
    for (const [position, name] of names.entries()) {
      // The windows take turns. With the explorer first, positions 0 and 2 are typed there and
      // position 1 in the application, so the last name comes from the window that began.
      if ((position % 2 === 0) === isFirstHere) await typeHere(name);
      else await typeInExplorer(explorer, name);
      // Each name must have arrived before the next is typed, or it would be unclear which was
      // last.
      await expect.poll(here).toBe(name);
    }
    // Both windows send at the same time, in whatever order; the later sync fetches what the
    // explorer sent after the application had asked.
    await Promise.all([expect.poll(there, { timeout: 120_000 }).toBe(names[2]), device.sync()]);
    await expect.poll(locks, { timeout: 120_000 }).toEqual([]); // the explorer has sent its changes, too
    await device.sync();
    expect([await there(), await here()]).toEqual([names[2], names[2]]);
    expect([await explorer.getByRole("dialog").count(), await conflicts()]).toEqual([0, []]);
  }
});

/** The numbers are names that the technician types, one after the other. */
const SEQUENCES = [
  ["explorer types 1", "application types 2", "explorer syncs", "application types 3", "application syncs"],
  ["application types 1", "explorer types 2", "application syncs", "explorer types 3", "explorer syncs"],
  [
    "explorer types 1",
    "application types 2",
    "office changes the serial number",
    "application syncs",
    "explorer syncs",
  ],
  ["application types 1", "explorer syncs", "explorer types 2", "application syncs", "explorer syncs"],
  ["application types 1", "explorer types 2", "explorer syncs", "application syncs"],
] as const;

it("takes nothing that was typed in one window for the office's in the other, and nothing of the office's for the technician's", async () => {
  const { device, openExplorer, there, here, typeHere, office, locks, conflicts } = await openBoth();
  const explorer = await openExplorer();
  await explorer.evaluate(() => Object.assign(document, { hasFocus: () => true })); // nothing is sent by itself for a minute
  const inExplorer = () => nameIn(explorer);
  let typed = "";
  const steps: Record<string, (name: string) => Promise<unknown>> = {
    "explorer types": (name) => typeInExplorer(explorer, name),
    "application types": (name) => typeHere(name),
    "explorer syncs": () => syncExplorer(explorer),
    "application syncs": () => device.sync(),
    "office changes the serial number": () => office.change(TYPE, { Id: MACHINE, ZAVAZ__Serial_Lot_Number__c: "77" }),
  };
  for (const [position, sequence] of SEQUENCES.entries()) {
    for (const step of sequence) {
      // Takes "explorer types 1" apart into "explorer types" and "1". A step without a digit at
      // its end, such as "explorer syncs", is kept whole; number is then undefined, and the name
      // typed last stays in force.
      const [, what, number] = /^(.*?)(?: (\d))?$/.exec(step)!;
      // The third name of the first sequence is "Filler 0.3", so no name occurs twice.
      if (number) typed = `Filler ${position}.${number}`;
      await steps[what!]!(typed);
      // After every step, syncs included, both windows must hold the name typed last. The step
      // stands on both sides so that a failure names it.
      await expect.poll(async () => [step, await here(), await inExplorer()]).toEqual([step, typed, typed]);
    }
    await syncExplorer(explorer); // unlocks the machine
    expect([sequence, await there(), await conflicts(), await locks()]).toEqual([sequence, typed, [], []]);
    expect(await explorer.getByRole("dialog").count()).toBe(0);
  }

  await typeHere("Filler from the application");
  // The event stands for the technician's return to the window, upon which the open page has to
  // show the new name.
  await explorer.evaluate(() => void window.dispatchEvent(new Event("focus")));
  const name = explorer.getByRole("textbox", { name: "Name *" });
  await expect.poll(() => name.inputValue()).toBe("Filler from the application");

  await typeInExplorer(explorer, "Filler from the explorer");
  await expect.poll(here).toBe("Filler from the explorer");
  await typeHere("Filler from both");
  // Here the office changes the very field that both windows have typed into, so this is a real
  // conflict: the office and the laptop each keep their own name, and the explorer asks.
  await office.change(TYPE, { Id: MACHINE, Name: "The office's" });
  await device.sync();
  await syncExplorer(explorer);
  await device.sync();
  expect([await there(), await here(), await inExplorer()]).toEqual([
    "The office's",
    "Filler from both",
    "Filler from both",
  ]);
  await explorer.getByRole("dialog").getByText('the office has "The office\'s"').waitFor();
});

it("shows on the application's open page what was changed in the explorer, and keeps what is typed there", async () => {
  const { device, page, openExplorer, here } = await openBoth();
  const explorer = await openExplorer();
  await explorer.evaluate(() => Object.assign(document, { hasFocus: () => true })); // nothing is sent by itself for a minute
  const renameAndReturn = async (name: string) => {
    await typeInExplorer(explorer, name);
    // The event must come after the name has arrived, as the page could otherwise look too early.
    await expect.poll(here).toBe(name);
    await page.evaluate(() => void window.dispatchEvent(new Event("focus")));
  };
  await device.showRecord(MACHINE);
  await page.getByText("FM-20 No. 1001").filter({ visible: true }).first().waitFor();
  await renameAndReturn("Filler A");
  await page.getByText("Filler A").filter({ visible: true }).first().waitFor();

  await syncExplorer(explorer); // unlocks the machine
  await page.locator(".dpx-console-titlebar").getByRole("button", { name: "Actions" }).click();
  await page.getByRole("button", { name: "Edit installed product" }).click();
  const field = (name: string) => page.getByRole("textbox", { name }).filter({ visible: true });
  // This is typed but not saved; the name from the explorer must appear beside it without clearing
  // it.
  await field("Wear").fill("12");
  await renameAndReturn("Filler B");
  await expect.poll(() => field("Name").inputValue()).toBe("Filler B");
  expect(await field("Wear").inputValue()).toBe("12");
});

it("unlocks the application's machines when the explorer is reset", async () => {
  const { device, openExplorer, here, office, locks } = await openBoth();
  const explorer = await openExplorer();
  // The change stays on the laptop while the network is away, so the reset can discard it and the
  // original name comes back.
  device.container.switches.noNetwork = true;
  await typeInExplorer(explorer, "Filler A");
  await expect.poll(here).toBe("Filler A");
  device.container.switches.noNetwork = false;
  await explorer.getByRole("button", { name: "Menu" }).click();
  await explorer.getByText("Reset Application").click();
  await explorer.getByRole("button", { name: "Reset", exact: true }).click();
  await expect.poll(here, { timeout: 120_000 }).toBe("FM-20 No. 1001");
  await expect.poll(locks).toEqual([]);
  await office.change(TYPE, { Id: MACHINE, Name: "Filler C" });
  await device.sync();
  expect(await here()).toBe("Filler C");
});

it("gives the explorer the office's text back when the technician's own was given up in the application, unless it has a newer one", async () => {
  const { device, page, openExplorer, here, typeHere, office } = await openBoth();
  const explorer = await openExplorer();
  const run = (window: Page, query: string) =>
    window.evaluate((query) => com.tarvonel.client.offline.sal.model.utils.execQuery({ query }), query);
  // In the first round newer is undefined, and the explorer must return to Filler O. In the second
  // it must keep Filler N, while the application takes Filler P.
  for (const [there, newer] of [["Filler O"], ["Filler P", "Filler N"]] as const) {
    // The office changes first and the application types without having synced, so the next sync
    // finds the conflict.
    await office.change(TYPE, { Id: MACHINE, Name: there });
    await typeHere("Filler A");
    await expect.poll(() => nameIn(explorer)).toBe("Filler A");
    await device.sync();
    // This has to happen before the conflict is decided, as the newer name must be there when the
    // office's text arrives.
    if (newer) await run(explorer, `UPDATE ${TYPE} SET Name = '${newer}' WHERE Id = '${MACHINE}'`);
    await run(page, "UPDATE ClientSyncConflict SET override_flag = 'SERVER_OVERRIDE'"); // as the technician decides
    await device.sync();
    expect(await here()).toBe(there);
    await expect.poll(() => nameIn(explorer)).toBe(newer ?? there);
  }
});
