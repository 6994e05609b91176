import { expect, it } from "vitest";
import { FilledDevice } from "./filled-device.ts";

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
  await page.reload(); // the field was never left
  await page.getByRole("heading", { name: "Plant 1" }).waitFor();
  await page.getByRole("button", { name: "Menu" }).click();
  await page.getByText("Sync Configuration").click();
  await page.getByRole("heading", { name: "Plant 1" }).waitFor({ state: "hidden" });
  await page.getByRole("heading", { name: "Plant 1" }).waitFor();

  // what a colleague has left here is replaced first; that must not begin again and again by itself
  await page.evaluate((query) => com.tarvonel.client.offline.sal.model.utils.execQuery({ query }), COLLEAGUE);
  org.switches.mishaps = [{ kind: "cut", on: "Product2" }];
  await page.reload();
  await page.getByRole("button", { name: "Cancel" }).click();
  await page.getByText(/record\(s\) found/).waitFor();
  await expect(goOn.waitFor({ timeout: 2000 })).rejects.toThrow();
  await filled.throwAway();
});
