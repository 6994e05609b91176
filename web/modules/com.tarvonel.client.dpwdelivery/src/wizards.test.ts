import { afterAll, beforeAll, expect, it } from "vitest";
import type { Event } from "#lib/api";
import { type Manifest, Module } from "#lib/core";
import { KLOR } from "#lib/utils";
import { Technician } from "#modules/com.tarvonel.client.dpxdelivery/src/testing/technician";
import { type Org, startOrg } from "#org/org";
import manifest from "../manifest/module.json" with { type: "json" };
import { DeliveryEngineImpl, type WizardInfoModel } from "./engine.ts";
import "./module.ts";

let org: Org;
let technician: Technician;

beforeAll(async () => {
  org = await startOrg();
  technician = await Technician.start(org);
  const module = new Module(KLOR.getClient(), manifest as Manifest);
  module.resolveDefinitions();
});
afterAll(async () => {
  await technician.stop();
  await org.stop();
});

/** As a page does: it prepares its engine, and asks when that is ready. */
async function menuOf(recordId: string): Promise<WizardInfoModel> {
  const engine = new DeliveryEngineImpl();
  const loaded = new Promise<WizardInfoModel>((resolve) =>
    engine.getEventBus().bind("DATA_LOADED", ({ data }: Event<WizardInfoModel>) => resolve(data!)),
  );
  await engine.initAsync({ handler: () => engine.run({ onReady: { handler: () => {} } }) });
  await engine.update(recordId);
  return loaded;
}

/** Disabled steps stand in brackets. */
function textOf(menu: WizardInfoModel): Record<string, string> {
  return Object.fromEntries(
    menu.getWizards().map((wizard) => {
      const steps = wizard.getActions().map((step) => (step.enabled ? step.getName() : `(${step.getName()})`));
      return [wizard.getName(), steps.join(", ")];
    }),
  );
}

const ALWAYS = "Edit work order, Price work order, Checklists";
const LATER = "Follow-up order, Order parts again";
const ONLINE = "Order in the CRM, Check entitlement";

it.each([
  ["an open order", "a0W000000000001EAA", { Visit: `${ALWAYS}, Service report, ${LATER}, Customer page, ${ONLINE}` }],
  [
    "a closed order",
    "a0W000000000009EAA",
    {
      Visit: `${ALWAYS}, (Service report), ${LATER}, Customer page, ${ONLINE}`,
      "After closing": "Reopen, Send to billing",
    },
  ],
  [
    "an order without a customer",
    "a0W000000000005EAA",
    { Visit: `${ALWAYS}, (Service report), ${LATER}, (Customer page), ${ONLINE}` },
  ],
])("offers what %s qualifies for", async (_, recordId, menu) => {
  expect(textOf(await menuOf(recordId))).toEqual(menu);
});
