/*
 * Checks when the explorer may interrupt with a sync's results: not while a field is being edited
 * or the list of products is open, but as soon as either is left. A conflict is written straight
 * into the database, and syncs run while the technician is typing or choosing. Each part first
 * shows that nothing has come up, then ends the editing or the dialog and waits for the message.
 */
import { expect, it, onTestFinished } from "vitest";
import type { Event } from "#lib/api";
import { FilledDevice } from "./filled-device.ts";

const CONFLICT = `INSERT INTO ClientSyncConflict (Id, ObjectName, Type, Message, Action)
  VALUES ('a0I000000000006EAA', 'ZAVAZ__Installed_Product__c', 'conflict', 'Changed by others', '')`;

it("shows a sync's conflicts and questions when the technician has left the field, or answered the dialog", async () => {
  const filled = await FilledDevice.start("laptop");
  onTestFinished(() => filled.throwAway());
  const { org, device } = filled;
  const { page } = device;
  const button = (name: string) => page.getByRole("button", { name, exact: true });
  /** Ends only when the conflicts have been read, too. */
  const sync = () =>
    page.evaluate(async () => {
      const service = KLOR.getClient().getServiceInstance("com.tarvonel.client.asterwell.sync")!;
      await new Promise<void>((resolve) => {
        // Bound before the start, so that an early completion isn't missed. The listener stays
        // bound, but resolving a settled promise again does nothing.
        service.bind("SYNC.STATUS", ({ data }: Event<{ type: string }>) => data?.type === "complete" && resolve());
        service.start({ type: "incremental" });
      });
      // The queries run one after another, which gives the explorer's own reads time to finish.
      for (let read = 0; read < 10; read++) {
        await com.tarvonel.client.offline.sal.model.utils.execQuery({ query: "SELECT 1" });
      }
    });
  await device.openOwnExplorer();
  await page.getByRole("heading", { name: "Northfield Plant" }).waitFor();
  await page.evaluate((query) => com.tarvonel.client.offline.sal.model.utils.execQuery({ query }), CONFLICT);

  await page.getByLabel("Name").fill("Plant by");
  await sync();
  // These keys go to whatever has the focus, so the full name below proves that no dialog took it
  // away.
  await page.keyboard.type(" the river");
  expect(await page.getByLabel("Name").inputValue()).toBe("Plant by the river");
  await page.getByLabel("Name").blur();
  await button("Close").click();

  org.switches.mishaps = [{ kind: "cut", on: "FROM Product2" }];
  await button("Menu").click();
  await page.getByText("Sync Data").click();
  await page.getByLabel("Name").fill("Plant by");
  // Here the timeout is the success: the question must stay away for three seconds.
  await expect(button("Continue").waitFor({ timeout: 3000 })).rejects.toThrow();
  await page.keyboard.type(" the sea");
  expect(await page.getByLabel("Name").inputValue()).toBe("Plant by the sea");
  await page.getByLabel("Name").blur();
  await button("Continue").waitFor();
  await button("Cancel").click();
  // Without this the sync further down would be cut as well.
  org.switches.mishaps = [];

  // while the list of products is open, conflicts must not offer links to other customers, who would get the new machine
  await button("Actions").click();
  await page.getByRole("menuitem", { name: "Add New Installed Product" }).click();
  await page.getByRole("row", { name: "Dosing Pump P-4" }).locator(".x-cell-check").click();
  await sync();
  // Counting doesn't wait, so this means something only because sync ends after the conflicts have
  // been read.
  expect(await page.getByText("Changed by others").count()).toBe(0);
  await button("Add").click();
  await page.getByText("Changed by others").waitFor();
});
