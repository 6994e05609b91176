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
  onTestFinished(() => filled.throwAway());
  const { org, device } = filled;
  const { page } = device;
  const context = page.context();
  const openExplorer = async () => {
    const explorer = await context.newPage();
    await explorer.addInitScript(() => Object.assign(document, { hasFocus: () => false })); // the technician works in both
    await device.openOwnExplorer(explorer);
    await explorer.getByRole("treeitem", { name: "Northfield Plant" }).waitFor();
    return explorer;
  };
  const technician = await signIn(org);
  /** The machine's name at the office. */
  const there = async () => {
    const q = `SELECT Name FROM ${TYPE} WHERE Id = '${MACHINE}'`;
    const path = `/services/data/v60.0/query?${new URLSearchParams({ q })}`;
    return (await technician.get<{ records: { Name: string }[] }>(path)).body.records[0]!.Name;
  };
  const read = (query: string) =>
    page.evaluate((query) => com.tarvonel.client.offline.sal.model.utils.execQuery({ query }), query);
  /** The machine's name in the application. */
  const here = async () => {
    const [row] = (await read(`SELECT Name FROM ${TYPE} WHERE Id = '${MACHINE}'`)) as { Name: string }[];
    return row!.Name;
  };
  const office = await Office.open(org);
  /** Saves another name in the application, as a page does. */
  const typeHere = (Name: string) =>
    page.evaluate(
      async ({ type, Id, Name }) => {
        const { Data, execQuery } = com.tarvonel.client.offline.sal.model.utils;
        const [row] = await execQuery({ query: `SELECT * FROM ${type} WHERE Id = '${Id}'` });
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
  await explorer.getByRole("treeitem", { name: "Dosing Pump No. 2001" }).waitFor();
  await explorer.getByRole("textbox", { name: "Name *" }).fill(name);
  await explorer.getByRole("textbox", { name: "Name *" }).blur();
}

it("sends by itself what was corrected in the explorer's own window, and says in the tools what still waits there", async () => {
  const { device, page, openExplorer, there, here, office, locks } = await openBoth();
  const explorer = await openExplorer();
  device.container.switches.noNetwork = true;
  await typeInExplorer(explorer, "Filler A");
  await expect.poll(here).toBe("Filler A");
  await page.getByRole("button", { name: "Tools" }).first().click();
  const line = page.getByText("1 machine changed in Gearlens hasn't been sent yet. Open Gearlens to send it");
  await line.waitFor();
  await explorer.close();

  device.container.switches.noNetwork = false;
  const again = await openExplorer();
  await expect.poll(there, { timeout: 30_000 }).toBe("Filler A");
  await line.waitFor({ state: "hidden" });
  await typeInExplorer(again, "Filler B");
  await expect.poll(there, { timeout: 30_000 }).toBe("Filler B");
  await expect.poll(locks).toEqual([]);
  await office.change(TYPE, { Id: MACHINE, Name: "Filler C" });
  await device.sync();
  expect(await here()).toBe("Filler C");

  // a question that is still open must not come back with each change
  await typeInExplorer(again, "Filler D");
  const question = again.getByRole("dialog");
  await question.getByRole("button", { name: "Close" }).click();
  await again.getByRole("textbox", { name: "Serial Lot Number" }).fill("77");
  await again.getByRole("textbox", { name: "Serial Lot Number" }).blur();
  await expect(question.waitFor({ timeout: 10_000 })).rejects.toThrow();
});

it("asks nobody about what they have typed into the same machine in both windows, and keeps what was typed last", async () => {
  const { device, openExplorer, there, here, typeHere, locks, conflicts } = await openBoth();
  const explorer = await openExplorer();
  for (const first of ["application", "explorer"]) {
    const names = [`${first} 1`, `${first} 2`, `${first} 3`] as const;
    const isFirstHere = first === "application";
    for (const [position, name] of names.entries()) {
      if ((position % 2 === 0) === isFirstHere) await typeHere(name);
      else await typeInExplorer(explorer, name);
      await expect.poll(here).toBe(name);
    }
    await Promise.all([expect.poll(there, { timeout: 30_000 }).toBe(names[2]), device.sync()]);
    await expect.poll(locks, { timeout: 30_000 }).toEqual([]); // the explorer has sent its changes, too
    await device.sync();
    expect([await there(), await here()]).toEqual([names[2], names[2]]);
    expect([await explorer.getByRole("dialog").count(), await conflicts()]).toEqual([0, []]);
  }
});

it("unlocks the application's machines when the explorer is reset", async () => {
  const { device, openExplorer, here, office, locks } = await openBoth();
  const explorer = await openExplorer();
  device.container.switches.noNetwork = true;
  await typeInExplorer(explorer, "Filler A");
  await expect.poll(here).toBe("Filler A");
  device.container.switches.noNetwork = false;
  await explorer.getByRole("button", { name: "Menu" }).click();
  await explorer.getByText("Reset Application").click();
  await explorer.getByRole("button", { name: "Reset", exact: true }).click();
  await expect.poll(here, { timeout: 30_000 }).toBe("FM-20 No. 1001");
  await expect.poll(locks).toEqual([]);
  await office.change(TYPE, { Id: MACHINE, Name: "Filler C" });
  await device.sync();
  expect(await here()).toBe("Filler C");
});
