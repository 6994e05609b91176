import type { Browser, Locator } from "playwright-core";
import { afterAll, afterEach, beforeAll, beforeEach, it } from "vitest";
import { type Org, startOrg } from "#org/org";
import { Device } from "./device.ts";
import { openBrowser } from "./stage.ts";

declare const com: {
  tarvonel: {
    client: {
      offline: { sal: { model: { utils: typeof import("#modules/com.tarvonel.client.offline.sal.model/src/utils") } } };
    };
  };
};

let browser: Browser;
let org: Org;
let device: Device;

beforeAll(async () => {
  browser = await openBrowser();
});
afterAll(() => browser.close());

beforeEach(async () => {
  org = await startOrg();
});
afterEach(async () => {
  await device.throwAway();
  await org.stop();
});

const button = (name: string | RegExp): Locator => device.page.getByRole("button", { name, exact: true });

async function open(form: "tablet" | "laptop"): Promise<void> {
  device = new Device(browser, form, org.address);
  await device.start();
  await device.signIn();
  await device.page.getByText(/^Step \d+ of \d+/).waitFor();
  await button("Sync Data Now").waitFor();
}

const hasSucceeded = (id: string) => device.page.locator(`#${id}`, { hasText: "Success" }).waitFor();

/** The technician and a dispatcher change the same work order. */
async function disagree(): Promise<void> {
  await device.page.evaluate(async () => {
    const { Data, SyncData, execQuery } = com.tarvonel.client.offline.sal.model.utils;
    const [row] = await execQuery({ query: "SELECT Id FROM ZAVAZ__Service_Order__c WHERE Name = 'WO-00003'" });
    const order = await Data.getRecord({ Id: String(row!["Id"]) });
    order.setValue("Priority", "High");
    const { change } = await order.writeRecord();
    await SyncData.writeSyncRecords({ updateRecords: [change!] });
  });
  org.happen("somebody else changes WO-00003");
}

it("brings a technician by touch through every sync, a conflict, a reset and out again", async () => {
  await open("tablet");
  const { page } = device;

  await disagree();
  await button("Sync Data Now").tap();
  await button("Start Sync").tap();
  await page.getByText("WO-00003").tap();
  await page.getByLabel("Keep my changes and replace server version").tap();
  await button("Apply").tap();
  await page.getByText("Your changes will be kept.").waitFor();
  await button("OK").tap();
  await page.getByText("Changes will be kept", { exact: true }).waitFor();
  await button("Tools").first().tap();
  await button("Sync Data Now").tap();
  await button("Start Sync").tap();
  await page.getByText("Data sync completed successfully").waitFor();
  await hasSucceeded("dataSyncStatus");

  await button("Sync Config Now").tap();
  await button("OK").tap();
  await hasSucceeded("configSyncStatus");

  await button("Purge Data Now").tap();
  await button("Start Purge").tap();
  await hasSucceeded("purgeSyncStatus");

  await page.setViewportSize({ width: 820, height: 1180 });
  await page.locator("#resetAppButton").tap();
  await button("Yes").tap();
  await page.getByText("Welcome to Tarvonel Field Service").waitFor();
  await button("Sync Data Now").waitFor();

  await page.locator("#signOutButton").tap();
  await page.getByRole("alertdialog").getByRole("button", { name: "Sign Out" }).tap();
  await button("Sign in").waitFor();
});
