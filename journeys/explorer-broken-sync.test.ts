/*
 * Deletes a machine in the office, breaks the following data sync at the products, and checks that
 * the explorer's tree drops the machine although the sync is cancelled.
 */
import { expect, it, onTestFinished } from "vitest";
import { Office } from "#modules/com.tarvonel.client.sync/src/testing/office";
import { FilledDevice } from "./filled-device.ts";

it("takes out of the tree what a data sync has removed before the technician gave up waiting", async () => {
  const filled = await FilledDevice.start("laptop");
  onTestFinished(() => filled.throwAway());
  const { org, device } = filled;
  const { page } = device;
  await device.openOwnExplorer();
  await page.getByRole("heading", { name: "Northfield Plant" }).waitFor();
  // Expands the plant, since the machine must be seen before its absence can prove anything.
  await page.getByRole("treeitem", { name: "Northfield Plant" }).press("ArrowRight");
  const machine = page.getByRole("treeitem", { name: "FM-20 No. 1002" });
  await machine.waitFor();

  await (await Office.open(org)).delete("ZAVAZ__Installed_Product__c", "a0I000000000004EAA");
  org.switches.mishaps = [{ kind: "cut", on: "FROM Product2" }];
  await page.getByRole("button", { name: "Menu" }).click();
  await page.getByText("Sync Data").click();
  await page.getByRole("button", { name: "Cancel" }).click();
  // Counting doesn't wait by itself, so it is repeated until the row has gone.
  await expect.poll(() => machine.count()).toBe(0);
});
