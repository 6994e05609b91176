/*
 * Drives a tablet in a browser to check that an edit made through the delivery engine survives a
 * restart of the device and then reaches the org. The tests share one org and one browser, which
 * are closed in the reverse order of their opening. The edit itself runs inside the page, where
 * the client's globals exist, while the outcome is read from the org's REST interface by a
 * separately signed-in visitor.
 */
import type { Browser } from "playwright-core";
import { afterAll, beforeAll, expect, it } from "vitest";
import type { SaveState } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import type { SyncManager } from "#modules/com.tarvonel.client.sync/src/api";
import { type Org, startOrg } from "#org/org";
import { signIn } from "#org/testing/visitor";
import { openBrowser } from "./browser.ts";
import { Device } from "./device.ts";

const ORDERS = "ZAVAZ__Service_Order__c";
const ORDER = "a0W000000000001EAA";
/**
 * The umlaut, quotes, dash and markup make the final comparison fail if a step on the way escapes,
 * strips or re-encodes the text.
 */
const TYPED = 'Kühlraum "7" – <b>Tor 3</b>';

let org: Org;
let browser: Browser;

beforeAll(async () => {
  org = await startOrg();
  browser = await openBrowser();
});
afterAll(async () => {
  await browser.close();
  await org.stop();
});

/** Opens the order's page, types a city and saves. */
function editCity(device: Device): Promise<SaveState> {
  return device.page.evaluate(
    async ([recordId, city]) => {
      const engine = new com.tarvonel.client.dpxdelivery.engine.DeliveryEngineImpl();
      await engine.initAsync({ handler: () => undefined });
      const bus = engine.getEventBus();
      // Bound before the engine runs, because an unblock event fired earlier than the binding
      // would be missed and idle would never resolve.
      const idle = new Promise<void>((resolve) =>
        bus.bind("DPXDELIVERY.CHANGE_APP_STATE", ({ data }) => {
          if ((data as { newState?: string }).newState === "unblock") resolve();
        }),
      );
      engine.run({ KLOR_processId: "WO_EDIT", KLOR_recordId: recordId });
      await idle;

      const page = engine.getPageMetaData()!;
      const data = page.getDataModel().getData()!;
      data.setValueToPath("ZAVAZ__City__c", city);
      const additionalInfo = { processId: "WO_EDIT", eventType: "save" };
      const metadata = page.getRawPageMetaData();
      const request = { data, metadata, deliveryEngine: engine, additionalInfo, confirmed: true };
      // The save reports through callbacks, so the promise's own resolve and reject serve as the
      // responder.
      return new Promise<SaveState>((result, fault) => {
        const event = new com.tarvonel.client.lib.api.Event("DPXDELIVERY.SAVE_TARGETRECORD", engine, {
          request,
          responder: { result, fault },
        });
        bus.triggerEvent(event);
      });
    },
    [ORDER, TYPED] as const,
  );
}

it("keeps an order that was edited through its page when the tablet goes off, and brings it to the org", async () => {
  const tablet = new Device(browser, "tablet", org.address);
  await tablet.start();
  await tablet.signIn();
  await tablet.waitUntilSynced();
  // A resolved save is not yet taken as a success: its state must also be without an error.
  expect(await editCity(tablet)).not.toHaveProperty("error");
  await tablet.stop();

  // There is no sign-in after this start, so the session has to come from what the device kept.
  await tablet.start();
  await tablet.waitUntilSynced();
  await tablet.page.evaluate(() => {
    const manager = KLOR.getClient().getServiceInstance("com.tarvonel.client.syncmanager") as SyncManager;
    manager.startSync({ type: "ONECALLSYNC" });
  });
  const technician = await signIn(org);
  const atOrg = async () => (await technician.get(`/services/data/v60.0/sobjects/${ORDERS}/${ORDER}`)).body;
  // a code snippet wrote the note when the page was opened
  await expect.poll(atOrg).toMatchObject({ ZAVAZ__City__c: TYPED, ZAVAZ__Visit_Note__c: "Priority High" });
  await tablet.throwAway();
});
