/** An org and a technician's explorer, anew for each test of the file that imports them, and what both do with machines. */
import { afterEach, beforeEach, vi } from "vitest";
import { SyncData } from "#modules/com.tarvonel.client.asterwell.offline.model/src/edits/sync-data";
import { Office } from "#modules/com.tarvonel.client.sync/src/testing/office";
import { type Org, startOrg } from "#org/org";
import { signIn, type Visitor } from "#org/testing/visitor";
import { SyncRun } from "../../sync-run.ts";
import { ExplorerDevice } from "../../testing/explorer-device.ts";

export const MACHINE = "ZAVAZ__Installed_Product__c";
export const PLACE = "ZAVAZ__Site__c";
/** A machine that the explorer has from the beginning. */
export const FILLER = "a0I000000000001EAA";

export let org: Org;
export let office: Visitor;
export let device: ExplorerDevice;

beforeEach(async () => {
  org = await startOrg();
  office = await signIn(org);
  device = await ExplorerDevice.start(org);
  await device.sync({ type: "initial", IBs: [FILLER] });
});

afterEach(async () => {
  device.stop();
  await org.stop();
});

export async function atOrg(object: string, where: string, fields = "Name"): Promise<Record<string, unknown>[]> {
  const q = `SELECT ${fields} FROM ${object} WHERE ${where} ORDER BY Name`;
  const path = `/services/data/v60.0/query?${new URLSearchParams({ q })}`;
  return (await office.get<{ records: Record<string, unknown>[] }>(path)).body.records;
}

export function make(objectName: string, Id: string, values: Record<string, string>): Promise<void> {
  return SyncData.writeRecords([{ objectName, operation: "insert", values: { Id, ...values } }]);
}

export function change(objectName: string, Id: string, values: Record<string, string>): Promise<void> {
  return SyncData.writeRecords([{ objectName, operation: "update", values: { Id, ...values } }]);
}

/** The technician and the office type into the same field of a machine, unless the office is to change something else there. */
export async function disagreeAbout(Id: string, there: Record<string, unknown> = { ZAVAZ__Wear__c: 3 }): Promise<void> {
  await change(MACHINE, Id, { ZAVAZ__Wear__c: "12" });
  await (await Office.open(org)).change(MACHINE, { Id, ...there });
}

/** Calls `act` each time the org has carried out a request, before its answer arrives. */
export function beforeAnswers(act: () => unknown) {
  const { askService } = SyncRun.prototype;
  return vi.spyOn(SyncRun.prototype, "askService").mockImplementation(async function (this: SyncRun, ...question) {
    const answer = await askService.apply(this, question);
    await act();
    return answer;
  } as typeof askService);
}

export const waiting = () => device.read("SELECT Id, Pending FROM ClientSyncLog ORDER BY Id");
export const conflicts = () => device.read("SELECT Id, Type, Message, Action FROM ClientSyncConflict");
