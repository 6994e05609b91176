import { expect, it } from "vitest";
import { Office } from "#modules/com.tarvonel.client.sync/src/testing/office";
import { FilledDevice } from "./filled-device.ts";

it("brings the explorer what others change, also where the laptop's clock is ten minutes fast", async () => {
  const filled = await FilledDevice.start("laptop");
  const explorer = await filled.device.page.context().newPage();
  await explorer.clock.install({ time: Date.now() + 600_000 });
  await filled.device.openOwnExplorer(explorer);
  await explorer.getByText("Northfield Plant").first().waitFor();
  const Id = "a0I000000000002EAA";
  await (await Office.open(filled.org)).change("ZAVAZ__Installed_Product__c", { Id, Name: "New name" });
  await explorer.getByRole("button", { name: "Menu" }).click();
  await explorer.getByText("Sync Data").click();
  const nameHere = () =>
    explorer.evaluate(async (Id) => {
      const query = `SELECT Name FROM ZAVAZ__Installed_Product__c WHERE Id = '${Id}'`;
      const [machine] = await com.tarvonel.client.offline.sal.model.utils.execQuery({ query });
      return machine?.["Name"];
    }, Id);
  await expect.poll(nameHere).toBe("New name");
  await filled.throwAway();
});
