/*
 * Changes a machine's product through a lookup and types measured values, by finger or by
 * keyboard, then reloads the page and expects everything to be there. The explorer is opened the
 * same way before and after the reload, on the tab that is needed.
 */
import type { Locator } from "playwright-core";
import { expect, it } from "vitest";
import { FilledDevice } from "./filled-device.ts";

/**
 * Runs inside the page, where the database's functions are. The rows come back as one JSON text,
 * so a caller can simply look for a word in it.
 */
async function read(query: string): Promise<string> {
  return JSON.stringify(await com.tarvonel.client.offline.sal.model.utils.execQuery({ query }));
}

it.for(["finger", "keyboard"])(
  "finds what a machine refers to and keeps what is measured at it, by %s",
  async (means) => {
    const filled = await FilledDevice.start();
    const { device } = filled;
    const { page } = device;
    const explorer = device.explorer;
    // The locator's own press focuses the element before it sends Enter.
    const press = (what: Locator) => (means === "finger" ? what.tap() : what.press("Enter"));
    const type = async (what: Locator, text: string) => {
      await press(what);
      await what.fill(text); // the last field is never left
    };
    const product = explorer.getByLabel("Product", { exact: true });
    const open = async (tab: string) => {
      await device.takeStep(1, "Open tree view");
      await press(explorer.getByRole("treeitem", { name: "FM-20 No. 1001" }));
      await press(explorer.getByRole("tab", { name: tab }));
    };

    await open("Overview");
    await expect.poll(() => product.inputValue()).toBe("Filling Machine FM-20");
    await press(product);
    await explorer.getByRole("searchbox").fill("pump");
    await explorer.getByRole("searchbox").press("Enter");
    await expect.poll(() => explorer.getByRole("dialog").getByRole("row").count()).toBe(2);
    await press(explorer.getByRole("row", { name: "Dosing Pump P-4" }));
    await expect.poll(() => product.inputValue()).toBe("Dosing Pump P-4");

    await press(explorer.getByRole("tab", { name: "Detail" }));
    await type(explorer.getByLabel("Pressure (bar)"), "4.75");
    // Holds both kinds of quotes, which have to come through storing and reading unchanged.
    await type(explorer.getByLabel("Remark ()"), `It's "tight"`);
    const stored = "SELECT * FROM ZAVAZ__SM_IB_Attributes_Template_Instance__c";
    // Waits until the remark is in the database, so that only the next edit is still fresh when
    // the page reloads.
    await expect.poll(() => page.evaluate(read, stored)).toContain("tight");
    await explorer.getByLabel("Pressure (bar)").fill("4.8"); // again without leaving the field
    await page.reload(); // as after an empty battery
    await device.waitUntilReady();

    await open("Detail");
    // The last value counts: 4.8 was typed over 4.75 right before the reload, without the field
    // being left.
    await expect.poll(() => explorer.getByLabel("Pressure (bar)").inputValue()).toBe("4.8");
    expect(await explorer.getByLabel("Remark ()").inputValue()).toBe(`It's "tight"`);
    await press(explorer.getByRole("tab", { name: "Overview" }));
    expect(await product.inputValue()).toBe("Dosing Pump P-4");
    await filled.throwAway();
  },
);
