/*
 * Runs a laptop's two applications in two pages of one browser context and checks how records that
 * refer to each other across them get to the org. Records are saved through each application's own
 * data layer rather than its forms, with local ids that the org doesn't know yet. A sync is then
 * started from either side, and the outcome is read from the org by query or from the
 * application's database. Syncs run in the background, so the tests poll for results and wait for
 * an idle sync manager where a round must not run into the previous one.
 */
import type { Page } from "playwright-core";
import { expect, it } from "vitest";
import {
  EXPLORER_CLOSED,
  LACKS_VALUE,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/notices";
import { Office } from "#modules/com.tarvonel.client.sync/src/testing/office";
import { Refusal } from "#org/refusal";
import { signIn } from "#org/testing/visitor";
import { FilledDevice } from "./filled-device.ts";

/**
 * Describes just the part of the explorer's package used here; typeof import takes the type
 * without loading the module.
 */
type Explorer = {
  SyncData: typeof import("#modules/com.tarvonel.client.asterwell.offline.model/src/edits/sync-data").SyncData;
};

const PLACE = "ZAVAZ__Site__c";
const ORDER = { type: "ZAVAZ__Service_Order__c", Id: "a0W000000000001EAA" };
const MACHINE = { type: "ZAVAZ__Installed_Product__c", Id: "a0I000000000001EAA" };

/**
 * Returns once a known site is shown, so the explorer has its data before a test writes to it. The
 * caller has to throw the filled device away at the end.
 */
async function openBoth() {
  const filled = await FilledDevice.start("laptop");
  const { org, device } = filled;
  const { page } = device;
  const explorer = await page.context().newPage();
  await device.openOwnExplorer(explorer);
  await explorer.getByText("Northfield Plant").first().waitFor();
  return { filled, org, device, page, explorer };
}

it("lets records of a laptop's two applications refer to each other before the org knows them", async () => {
  const { filled, org, device, page, explorer } = await openBoth();
  const technician = await signIn(org);
  // Asks the org itself, so a value that exists only on the laptop doesn't count. An empty
  // reference comes back as null and gives undefined, which lets the same helper prove that a
  // location is gone.
  const placeOf = async ({ type, Id }: typeof ORDER) => {
    const q = `SELECT ZAVAZ__Site__r.Name FROM ${type} WHERE Id = '${Id}'`;
    const path = `/services/data/v60.0/query?${new URLSearchParams({ q })}`;
    const { body } = await technician.get<{ records: { ZAVAZ__Site__r: { Name: string } | null }[] }>(path);
    return body.records[0]!.ZAVAZ__Site__r?.Name;
  };

  // an order gets a location that was created in the explorer
  await saveInExplorer(explorer, "insert", PLACE, { Id: "a0S_local_1_1", Name: "Hall 3" });
  await saveInApplication(page, ORDER.type, { Id: ORDER.Id, ZAVAZ__Site__c: "a0S_local_1_1" });
  await sync(page);
  await expect.poll(() => placeOf(ORDER)).toBe("Hall 3");

  // it gets another one, which is then deleted in the explorer
  await waitUntilIdle(page);
  await saveInExplorer(explorer, "insert", PLACE, { Id: "a0S_local_1_2", Name: "Hall 6" });
  await saveInApplication(page, ORDER.type, { Id: ORDER.Id, ZAVAZ__Site__c: "a0S_local_1_2" });
  await saveInExplorer(explorer, "delete", PLACE, { Id: "a0S_local_1_2" });
  await sync(page);
  // The order had Hall 3 at the org, so undefined shows that the field was emptied and not just
  // left alone.
  await expect.poll(() => placeOf(ORDER)).toBeUndefined();

  // a machine gets a location that was created in the application
  await saveInApplication(page, PLACE, { Id: "a0S_local_2_1", Name: "Hall 4" });
  await saveInExplorer(explorer, "update", MACHINE.type, { Id: MACHINE.Id, ZAVAZ__Site__c: "a0S_local_2_1" });
  const inApplication = (query: string) =>
    page.evaluate((query) => com.tarvonel.client.offline.sal.model.utils.execQuery({ query }), query);
  const lock = "SELECT Id FROM InstallBaseLock";
  // A machine changed in the explorer is locked in the application's database until that change
  // has been synced. The lock arrives from another page, hence the poll; the changed value can
  // then be read at once.
  await expect.poll(() => inApplication(lock)).toEqual([{ Id: MACHINE.Id }]);
  const place = `SELECT ZAVAZ__Site__c AS place FROM ${MACHINE.type} WHERE Id = '${MACHINE.Id}'`;
  expect(await inApplication(place)).toEqual([{ place: "a0S_local_2_1" }]);
  await explorer.getByRole("button", { name: "Menu" }).click();
  await explorer.getByText("Sync Data").click();
  await expect.poll(() => placeOf(MACHINE)).toBe("Hall 4");
  await expect.poll(() => inApplication(lock)).toEqual([]);

  // it gets another one, which is then deleted in the application
  await saveInApplication(page, PLACE, { Id: "a0S_local_2_2", Name: "Hall 7" });
  await saveInExplorer(explorer, "update", MACHINE.type, { Id: MACHINE.Id, ZAVAZ__Site__c: "a0S_local_2_2" });
  await page.evaluate(async (Id) => {
    // Deleting takes two steps: deleteRecord yields the change, and writeSyncRecords notes it for
    // the sync. Without the second, the org would not hear of the deletion.
    const { Data, SyncData } = com.tarvonel.client.offline.sal.model.utils;
    await SyncData.writeSyncRecords({ deleteRecords: [await Data.deleteRecord({ Id })] });
  }, "a0S_local_2_2");
  await explorer.getByRole("button", { name: "Menu" }).click();
  await explorer.getByText("Sync Data").click();
  await expect.poll(() => placeOf(MACHINE)).toBeUndefined();

  // changes that the technician discards in the explorer disappear from the application, too
  await expect.poll(() => inApplication(lock)).toEqual([]);
  const name = () => inApplication(`SELECT Name FROM ${MACHINE.type} WHERE Id = '${MACHINE.Id}'`);
  await saveInExplorer(explorer, "update", MACHINE.type, { Id: MACHINE.Id, Name: "Typed here" });
  await expect.poll(name).toEqual([{ Name: "Typed here" }]);
  // the org's dates are exact to the second, so a change within the same second would look known to the explorer
  await explorer.waitForTimeout(2000);
  // The office changes the name while the explorer's own change of it is still unsent, which
  // causes the conflict that the dialog asks about.
  const office = await Office.open(org);
  await office.change(MACHINE.type, { Id: MACHINE.Id, Name: "From the office" });
  await device.sync();
  await explorer.getByRole("button", { name: "Menu" }).click();
  await explorer.getByText("Sync Data").click();
  const conflicts = explorer.getByRole("dialog");
  await conflicts.getByRole("combobox").click();
  await explorer.getByText("Apply online changes").last().click();
  await conflicts.getByRole("button", { name: "Retry" }).click();
  // Choosing the online changes has to replace "Typed here" in the application's database as well,
  // and release the lock.
  await expect.poll(name).toEqual([{ Name: "From the office" }]);
  await expect.poll(() => inApplication(lock)).toEqual([]);

  // after a power cut, the application doesn't know that the record is unlocked; later it has to fetch the change it skipped
  await inApplication(`INSERT INTO InstallBaseLock (Id, Object_Name) VALUES ('${MACHINE.Id}', '${MACHINE.type}')`);
  await office.change(MACHINE.type, { Id: MACHINE.Id, Name: "From the office again" });
  await explorer.waitForTimeout(2000); // otherwise the org would report the change twice
  await device.sync();
  // The lock row inserted by hand makes this sync pass over the machine, so the older name stays.
  // The explorer's sync then removes the row, and the device.sync after it brings the newer name.
  expect(await name()).toEqual([{ Name: "From the office" }]);
  await explorer.getByRole("button", { name: "Menu" }).click();
  await explorer.getByText("Sync Data").click();
  await expect.poll(() => inApplication(lock)).toEqual([]);
  await device.sync();
  expect(await name()).toEqual([{ Name: "From the office again" }]);

  // the application's own sync replaces the one that the explorer has asked for
  await saveInApplication(page, PLACE, { Id: "a0S_local_3_1", Name: "Hall 5" });
  await saveInExplorer(explorer, "update", MACHINE.type, { Id: MACHINE.Id, ZAVAZ__Site__c: "a0S_local_3_1" });
  // Slower answers stretch the explorer's sync, so that it is still under way 200 ms later, when
  // the application starts its own.
  org.switches.delay = 100;
  await explorer.getByRole("button", { name: "Menu" }).click();
  await explorer.getByText("Sync Data").click();
  await explorer.waitForTimeout(200);
  await sync(page);
  await expect.poll(() => placeOf(MACHINE)).toBe("Hall 5");
  await filled.throwAway();
});

it("says at whatever waits for a record of a laptop's other application why that isn't sent", async () => {
  const { filled, org, device, page, explorer } = await openBoth();
  const notes = () =>
    page.evaluate(() => {
      const query = "SELECT Id, error_message AS reason FROM ClientSyncConflict";
      return com.tarvonel.client.offline.sal.model.utils.execQuery({ query });
    });

  // an order gets a location from the explorer that still lacks its name
  const hall = { Id: "a0S_local_1_1", ZAVAZ__City__c: "Kiel" };
  // The hall has a city but no name, so it can't be sent yet. The note is expected at the order
  // that waits for it, since that is the record the application's user knows.
  await saveInExplorer(explorer, "insert", PLACE, hall);
  await saveInApplication(page, ORDER.type, { Id: ORDER.Id, ZAVAZ__Site__c: hall.Id });
  await sync(page);
  await expect.poll(notes).toEqual([{ Id: ORDER.Id, reason: expect.stringContaining(LACKS_VALUE) }]);
  await explorer.close();
  // browsers block windows like this if nobody has tapped
  await page.evaluate(() => Object.assign(window, { open: () => null }));
  await waitUntilIdle(page);
  await sync(page);
  // With the explorer closed and window.open returning null, the application can't get at the
  // hall, so the reason changes although the records haven't.
  await expect.poll(notes).toEqual([{ Id: ORDER.Id, reason: expect.stringContaining(EXPLORER_CLOSED) }]);

  const again = await page.context().newPage();
  await device.openOwnExplorer(again);
  await again.getByText("Northfield Plant").first().waitFor();
  // Spreading hall keeps its id and city and adds the name, after which the order can go out and
  // its note has to disappear.
  await saveInExplorer(again, "update", PLACE, { ...hall, Name: "Hall 3" });
  await waitUntilIdle(page);
  await sync(page);
  await expect.poll(notes).toEqual([]);

  // a machine gets a location from the application that the org refuses
  org.ownCode.push(({ record }) => {
    // Refuses just this one name. The text has to find its way into the explorer's dialog,
    // although the refused record was saved in the application.
    if (record["Name"] === "Hall 4") throw new Refusal(400, "There is no Hall 4");
  });
  await saveInApplication(page, PLACE, { Id: "a0S_local_2_1", Name: "Hall 4" });
  await saveInExplorer(again, "update", MACHINE.type, { Id: MACHINE.Id, ZAVAZ__Site__c: "a0S_local_2_1" });
  await waitUntilIdle(page);
  await again.getByRole("button", { name: "Menu" }).click();
  await again.getByText("Sync Data").click();
  await again.getByRole("dialog").getByText("There is no Hall 4").waitFor();
  // The application is closed, and the explorer is kept from opening a window, before Retry is
  // tapped; otherwise the retry could still reach the other side and wouldn't have to ask for it.
  await page.close();
  await again.evaluate(() => Object.assign(window, { open: () => null }));
  await again.getByRole("button", { name: "Retry" }).click();
  await again.getByRole("dialog").getByText("open the other application").waitFor({ timeout: 20_000 });
  await filled.throwAway();
});

/**
 * The sync manager names a type while it is syncing, so an empty answer means that nothing is
 * running.
 */
function waitUntilIdle(page: Page): Promise<unknown> {
  return page.waitForFunction(
    () => !KLOR.getClient().getServiceInstance("com.tarvonel.client.syncmanager")!.getSyncType(),
  );
}

/**
 * Merely starts the sync: performSync returns nothing to wait for, so the promise resolves before
 * the sync is over and callers have to poll.
 */
function sync(page: Page): Promise<void> {
  return page.evaluate(() => {
    const console = KLOR.getCurrentApplication() as unknown as { getSyncImpl(): { performSync(type: string): void } };
    console.getSyncImpl().performSync("ONECALLSYNC");
  });
}

type Values = { Id: string } & Record<string, string>;

/**
 * Works only in the explorer's page, as the package is looked up there by name. An update carries
 * just the changed fields, and a delete just the Id.
 */
function saveInExplorer(
  page: Page,
  operation: "insert" | "update" | "delete",
  objectName: string,
  values: Values,
): Promise<void> {
  return page.evaluate(
    (edit) => {
      const utils = KLOR.Package("com.tarvonel.client.asterwell.offline.model.utils") as unknown as Explorer;
      return utils.SyncData.writeRecords([edit]);
    },
    { operation, objectName, values },
  );
}

function saveInApplication(page: Page, type: string, values: Values): Promise<void> {
  return page.evaluate(
    async ({ type, values }) => {
      const { Data, execQuery } = com.tarvonel.client.offline.sal.model.utils;
      // The stored row comes first and the new values go over it, so an update with Id and
      // ZAVAZ__Site__c keeps the other columns. For a new Id the query finds nothing, row is
      // undefined, and spreading it adds nothing.
      const [row] = await execQuery({ query: `SELECT * FROM ${type} WHERE Id = '${values.Id}'` });
      const { isInsert, change } = await Data.writeRecord({ data: { ...row, ...values, attributes: {} }, type });
      // The first list is for inserts and the second for updates. writeRecord decides which
      // applies, so the change lands in exactly one of them: a new "Hall 4" gives [change] and [],
      // an edited order [] and [change].
      await Data.writeSyncRecords(isInsert ? [change!] : [], isInsert ? [] : [change!]);
    },
    { type, values },
  );
}
