import { expect, it } from "vitest";
import type { Application } from "#modules/com.tarvonel.client.asterwell/src/app/application";
import { FilledDevice } from "./filled-device.ts";

const ANOTHER_MACHINE = { action: "VIEW", recordIds: ["a0I000000000006EAA"], accountId: "001000000000002AAA" };
const COLLEAGUE = `UPDATE ClientCache SET Value = '{"UserName":"colleague"}' WHERE Key = 'UserInfo'`;

it("fills the explorer's own database, and goes on when the network is back", async () => {
  const filled = await FilledDevice.start("laptop");
  const { org, device } = filled;
  const { page } = device;
  org.switches.mishaps = [{ kind: "cut", on: "Product2" }];
  await device.openOwnExplorer();
  await page.getByText("Preparing Gearlens for the first time use. Please wait...").waitFor();
  const goOn = page.getByRole("button", { name: "Continue" });
  await goOn.waitFor();
  org.switches.mishaps = [];
  await goOn.click();
  await page.getByRole("heading", { name: "Northfield Plant" }).waitFor();

  await page.getByLabel("Name").fill("Plant 1");
  await page.reload(); // without leaving the field first
  await page.getByRole("heading", { name: "Plant 1" }).waitFor();
  await page.getByRole("button", { name: "Menu" }).click();
  const isProgressLeft = await page.getByText("Sync Configuration").evaluate(async (entry: HTMLElement) => {
    entry.click();
    history.back();
    await new Promise((back) => addEventListener("popstate", back, { once: true }));
    const { currentView, progress } = (KLOR.getCurrentApplication() as unknown as Application).getRootContainer();
    return currentView !== progress;
  });
  expect(isProgressLeft).toBe(false); // otherwise the technician could edit data that the sync is about to replace
  await page.getByRole("heading", { name: "Plant 1" }).waitFor({ state: "hidden" });
  await page.getByRole("heading", { name: "Plant 1" }).waitFor();

  // while the list of products is loading, the application asks for another customer's machine
  await page.getByRole("button", { name: "Actions" }).click();
  await page.getByRole("menuitem", { name: "Add New Installed Product" }).evaluate((entry: HTMLElement, message) => {
    entry.click();
    (KLOR.getCurrentApplication() as unknown as { announce(message: object): void }).announce(message);
  }, ANOTHER_MACHINE);
  await page.getByRole("row", { name: "Dosing Pump P-4" }).locator(".x-cell-check").click();
  await page.getByRole("button", { name: "Add", exact: true }).click();
  await page.getByRole("heading", { name: "FM-20 No. 1003" }).waitFor();
  await page.getByRole("button", { name: "Actions" }).click();
  await page.getByRole("menuitem", { name: "Add New Installed Product" }).click();
  await page.getByRole("row", { name: "Dosing Pump P-4" }).locator(".x-cell-check").click();
  await page.getByRole("button", { name: "Add", exact: true }).click();
  // the machine's template has a picture of the pump
  await page.getByRole("treeitem", { name: "Dosing Pump P-4" }).locator("img").waitFor();
  await page.getByRole("treeitem", { name: "FM-20 No. 1003" }).click();
  // a separate explorer never syncs technical attributes
  expect(await page.getByRole("tab", { name: "Detail" }).count()).toBe(0);
  await page.getByRole("button", { name: "Search" }).click();
  await page.getByRole("heading", { name: "FM-20 No. 1003" }).waitFor({ state: "hidden" });
  await page.goBack();
  await page.getByRole("heading", { name: "FM-20 No. 1003" }).waitFor();

  // a date that was left unfinished must not be stored in part, even if the page closes right after the last key
  const written = () =>
    page.evaluate(async () => {
      const day = `SELECT ZAVAZ__Date_Installed__c AS found FROM ZAVAZ__Installed_Product__c WHERE Name = 'FM-20 No. 1003'`;
      const query = `${day} UNION ALL SELECT Value FROM ClientCache WHERE Key LIKE 'DRAFT.%'`;
      return JSON.stringify(await com.tarvonel.client.offline.sal.model.utils.execQuery({ query }));
    });
  const before = await written();
  await page.getByLabel("Date Installed").fill("6/3/2009");
  await expect.poll(written).toContain("2009-06-03");
  await page.keyboard.type("x");
  await page.reload();
  await page.getByRole("treeitem").first().waitFor();
  await expect.poll(written).toBe(before);

  const place = "SELECT Site.Name FROM ZAVAZ__Installed_Product__c AS Machine JOIN ZAVAZ__Site__c AS Site";
  const ofOneCustomer = "Site.Id = Machine.ZAVAZ__Site__c AND Site.ZAVAZ__Account__c = Machine.ZAVAZ__Company__c";
  const query = `${place} ON ${ofOneCustomer} WHERE Machine.Name = 'Dosing Pump P-4'`;
  const places = await page.evaluate(
    async (query) => JSON.stringify(await com.tarvonel.client.offline.sal.model.utils.execQuery({ query })),
    query,
  );
  expect(places).toContain("Plant 1");

  // a colleague's data is replaced first, but if that download fails, it must not start again and again by itself
  await page.evaluate((query) => com.tarvonel.client.offline.sal.model.utils.execQuery({ query }), COLLEAGUE);
  org.switches.mishaps = [{ kind: "cut", on: "Product2" }];
  await page.reload();
  await page.getByRole("button", { name: "Cancel" }).click();
  await page.getByText(/record\(s\) found/).waitFor();
  await expect(goOn.waitFor({ timeout: 2000 })).rejects.toThrow();
  const get = page.getByRole("button", { name: "Get", exact: true });
  expect(await get.isEnabled()).toBe(true); // the machines of the technician's work orders are already ticked
  await page.getByRole("checkbox", { name: "Select all" }).click();
  expect(await get.isEnabled()).toBe(false);
  const isStillChoosing = await page.evaluate(async () => {
    const root = (KLOR.getCurrentApplication() as unknown as Application).getRootContainer();
    await root.findandget!.getIBs(); // as another module may call it
    return root.currentView === root.findandget;
  });
  expect(isStillChoosing).toBe(true); // a sync without machines would empty the device
  await filled.throwAway();
});

it("takes what was typed last along to another window", async () => {
  const filled = await FilledDevice.start("laptop");
  const { device } = filled;
  const { page } = device;
  await device.openOwnExplorer();
  await page.getByRole("heading", { name: "Northfield Plant" }).waitFor();
  await page.getByLabel("Name").evaluate((field: HTMLInputElement) => {
    const { dispatchEvent } = window;
    window.dispatchEvent = (event) => {
      if (event.type === "interrupt") {
        field.focus(); // the technician types just when the other window wants to take over
        field.value = "Plant 1";
        field.dispatchEvent(new Event("input", { bubbles: true }));
      }
      return dispatchEvent(event);
    };
  });
  const next = await page.context().newPage();
  await device.openOwnExplorer(next);
  await next.getByRole("heading", { name: "Plant 1" }).waitFor();
  await filled.throwAway();
});
