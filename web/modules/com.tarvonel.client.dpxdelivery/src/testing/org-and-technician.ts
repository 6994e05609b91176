/** An org and a technician who works with it. All tests of the file that imports them share both, and what is done there stays. */
import { afterAll, beforeAll, expect } from "vitest";
import type { SaveState } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import { readData } from "#org/data-files";
import { type Org, startOrg } from "#org/org";
import { unsavedInputOf } from "../engine.ts";
import type { OpenPage } from "./open-page.ts";
import { Technician } from "./technician.ts";

export const ORDER = "ZAVAZ__Service_Order__c";
export const LINE = "ZAVAZ__Service_Order_Line__c";
export const QUANTITY = "ZAVAZ__Actual_Quantity2__c";
export const WORK_ORDER = "a0W000000000001EAA";

export let org: Org;
export let technician: Technician;

type Processes = Record<"processes", Record<string, { lines: Record<string, { only: string }> }>>;

beforeAll(async () => {
  // here, follow-up orders copy all parts, and not only what was ordered
  readData<Processes>("configuration/processes").processes["WO_FOLLOWUP"]!.lines["parts"]!.only = "EXP_PARTS";
  org = await startOrg();
  technician = await Technician.start(org);
});
afterAll(async () => {
  await technician.stop();
  await org.stop();
});

export const CONFIRMED = { confirmed: true, fieldValidatioConfirmed: true };

export async function save(page: OpenPage): Promise<SaveState> {
  const outcome = await page.save(CONFIRMED);
  expect(outcome).not.toHaveProperty("stoppedBy");
  expect(outcome).not.toHaveProperty("error");
  page.cancel();
  // this snippet needs a module that only some tests load
  technician.messages = technician.messages.filter(({ text }) => !text?.endsWith("Price anew"));
  return outcome as SaveState;
}

/** Does what a page does when typing pauses. */
export function writeDraft({ engine }: OpenPage): void {
  engine.saveToModel(false);
  engine.draft.writeAtOnce(unsavedInputOf(engine.getPageMetaData()!));
}

export const logged = () => technician.device.read<{ Id: string; new_values: string }>("SELECT * FROM ClientSyncLog");

/** Runs a configuration sync while the org has these mishaps. */
export async function configure(mishaps: Org["switches"]["mishaps"]): Promise<void> {
  org.switches.mishaps = mishaps;
  await technician.sync("CONFIG");
  org.switches.mishaps = [];
}

export function setFormula(formula: string, rule = "FU_TOTAL"): void {
  technician.device.run(`UPDATE SFExpressionComponent SET formula = '${formula}' WHERE expression_id = '${rule}'`);
  technician.device.run("DELETE FROM ClientCache WHERE key LIKE 'PURGE_ON_CONFIG_SYNC.%'");
}
