import { expect } from "vitest";
import type { Device } from "./device.ts";

/**
 * Opens the page for prices with five more buttons, as some offices have it, and checks that all are in reach however it turns.
 */
export async function reachManyButtons(device: Device): Promise<void> {
  const { page } = device;
  await page.evaluate(async () => {
    const buttons = "'$.header.buttons[#]', json_extract(page_data, '$.header.buttons[0]')";
    const query = `UPDATE SFPageLayout SET page_data = json_insert(page_data, ${buttons})
      WHERE page_layout_id = 'PL_WO_PRICE'`;
    for (let more = 0; more < 5; more++) await com.tarvonel.client.offline.sal.model.utils.execQuery({ query });
  });
  await device.takeStep(8, "Price work order");
  const buttons = page.getByRole("button", { name: /^(Get Price|Quick Save|Save)$/ }).filter({ visible: true });
  await expect.poll(() => buttons.count()).toBeGreaterThan(6);
  for (const screen of [1, 2, 0]) {
    await device.turn(screen);
    for (const button of await buttons.all()) await button.tap({ trial: true });
  }
}
