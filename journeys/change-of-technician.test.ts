import type { Browser } from "playwright-core";
import { afterAll, beforeAll, expect, it } from "vitest";
import { type Org, startOrg } from "#org/org";
import { Device } from "./device.ts";
import { openBrowser } from "./stage.ts";

let browser: Browser;
let org: Org;

beforeAll(async () => {
  [browser, org] = await Promise.all([openBrowser(), startOrg()]);
  org.happen("an appointment goes to a colleague"); // from now on both know its work order
});
afterAll(async () => {
  await browser.close();
  await org.stop();
});

/** Where a work order is, and what waits for the next sync. */
function workOn(device: Device): Promise<unknown> {
  return device.page.evaluate(async () => {
    const { execQuery } = com.tarvonel.client.offline.sal.model.utils;
    const [order] = await execQuery({
      query: "SELECT ZAVAZ__City__c AS city FROM ZAVAZ__Service_Order__c WHERE Name = 'WO-00003'",
    });
    const waiting = await execQuery({ query: "SELECT operation FROM ClientSyncLog" });
    return { ...order, waiting: waiting.length };
  });
}

it.each(["tablet", "laptop"] as const)(
  "a colleague on the same %s finds nothing, and loses nothing, of what waits",
  {
    timeout: 240_000,
  },
  async (form) => {
    const device = new Device(browser, form, org.address);
    await device.start();
    await device.signIn();
    await device.isFilled();
    await device.editOrder("WO-00003", "City", "Rome");
    expect(await workOn(device)).toEqual({ city: "Rome", waiting: 1 });

    await device.signOut();
    await device.signIn("de@demo.example");
    await device.isFilled();
    expect(await workOn(device)).toEqual({ city: expect.not.stringMatching("Rome"), waiting: 0 });

    await device.signOut();
    await device.signIn();
    await device.isFilled();
    expect(await workOn(device)).toEqual({ city: "Rome", waiting: 1 });
    await device.throwAway();
  },
);
