/** An org and a technician's tablet, anew for each test of the file that imports them, and a look at the orders of both. */
import { afterEach, beforeEach } from "vitest";
import { type Org, startOrg } from "#org/org";
import type { Entry } from "#org/service/envelope";
import { takeDevice } from "#org/testing/device";
import { signIn, type Visitor } from "#org/testing/visitor";
import { isMergingFields } from "../../sync-step/user-info.ts";
import { atNextCall } from "../../testing/at-next-call.ts";
import "../../upload.ts";
import { ORDER, WorkingDevice } from "./working-device.ts";

/** An order that both have from the beginning. */
export const KNOWN = "a0W000000000001EAA";
export const CHECKLIST = "ZAVAZ__Checklist__c";

export let org: Org;
export let office: Visitor;
export let device: WorkingDevice;

beforeEach(async () => {
  org = await startOrg();
  office = await signIn(org);
  device = await WorkingDevice.startAtNewOrg(org, "tablet");
});
afterEach(async () => {
  device.stop();
  await org.stop();
});

/** Puts a new device in place of the tablet. `more` are objects that only some technicians work with. */
export async function changeDevice(name: string, more?: readonly string[]): Promise<void> {
  device.stop();
  device = await WorkingDevice.start(org, name, more);
}

export interface Order {
  Id: string;
  city: string;
  note: string;
}

export const ordersHere = (where: string) =>
  device.read<Order>(`SELECT Id, ZAVAZ__City__c AS city, ZAVAZ__Visit_Note__c AS note FROM ${ORDER} WHERE ${where}`);

export async function ordersAtOrg(where: string): Promise<Order[]> {
  const q = `SELECT Id, ZAVAZ__City__c, ZAVAZ__Visit_Note__c FROM ${ORDER} WHERE ${where}`;
  const { body } = await office.get<{ records: Record<string, string>[] }>(
    `/services/data/v60.0/query?${new URLSearchParams({ q })}`,
  );
  return body.records.map((record) => {
    return { Id: record["Id"]!, city: record["ZAVAZ__City__c"] ?? "", note: record["ZAVAZ__Visit_Note__c"] ?? "" };
  });
}

export const conflicts = () => device.read("SELECT Id, operation, error_type, override_flag FROM ClientSyncConflict");
export const unsent = () => device.read("SELECT Id FROM ClientSyncLog UNION ALL SELECT Id FROM ClientSuccSyncLog");

export function decide(decision: string): void {
  device.device.run(`UPDATE ClientSyncConflict SET override_flag = '${decision}'`);
}

/** Has somebody work while the upload is on its way, and its answer isn't here yet. */
export async function duringSync(work: () => Promise<unknown>): Promise<void> {
  const { technician } = device.device;
  const { post } = technician;
  let working: Promise<unknown> | undefined;
  technician.post = async (path, body, headers) => {
    const answer = await post<never>(path, body, headers);
    if (String(body).includes('"ONE_CALL_SYNC"')) working ??= work();
    await working;
    return answer;
  };
  await device.sync();
  technician.post = post;
}

/**
 * Has the technician type, and then give the change up, before the sync carries out decisions. The test has to watch
 * `user-info.ts`, as for `atNextCall`.
 */
export async function typeAndGiveUpDuringSync(): Promise<void> {
  atNextCall(isMergingFields, "SyncPutUpdate", async () => {
    await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Moss" });
    decide("SERVER_OVERRIDE");
    return false;
  });
  await device.sync();
}

/** Changes or deletes a record as somebody at the office does. */
export async function sendFromOffice(eventName: "PUT_UPDATE" | "PUT_DELETE", field: Entry): Promise<void> {
  const dispatcher = await takeDevice(org, "dispatch@demo.example", "office");
  const key = eventName === "PUT_UPDATE" ? "object_name" : "Object_Name";
  const valueMap = [{ key, value: ORDER, valueMap: [{ key: "Fields", valueMap: [field] }] }];
  await dispatcher.sync("ONE_CALL_SYNC", [{ key: eventName, lstInternal_Request: [{ eventName, valueMap }] }]);
}

/** Makes the org answer data syncs in another way. */
export function changeAnswers(change: (entries: { key: string }[]) => object[]): void {
  const { technician } = device.device;
  const { post } = technician;
  technician.post = async (path, body, headers) => {
    const answer = await post<{ valueMap: { key: string }[] }>(path, body, headers);
    if (String(body).includes('"ONE_CALL_SYNC"')) answer.body.valueMap = change(answer.body.valueMap) as never;
    return answer as never;
  };
}
