/*
 * Swaps members of the upload's step classes for plain functions, registered under the same class
 * names before a sync starts, then runs syncs against a freshly started org. One test hands values
 * through and returns nothing, so answers must travel by callback; the other returns its answer
 * and ignores callbacks.
 */
import { beforeEach, expect, it, onTestFinished } from "vitest";
import { type AnyClass, KLOR } from "#lib/utils";
import { type Org, startOrg } from "#org/org";
import { CUSTOMER, LINE, ORDER, WorkingDevice } from "./testing/working-device.ts";
import "../upload.ts";

const KNOWN = "a0W000000000001EAA";
const MEMBERS = {
  SyncPutInsert: ["responseHandler"],
  SyncPutUpdate: ["responseHandler"],
  SyncPutDelete: ["responseHandler"],
  OneCallSync: ["getRequest", "isSyncBreakRequired", "_triggerWebserviceActions"],
};

let org: Org;
let device: WorkingDevice;

beforeEach(async () => {
  org = await startOrg();
  device = await WorkingDevice.startAtNewOrg(org);
  onTestFinished(async () => {
    device.stop();
    await org.stop();
  });
});

/** A member of an office's step, which is a plain script: it hands on the values that it knows, and returns nothing. */
function handOn(count: number) {
  // What the original returns is dropped here, so a caller that relied on it would get undefined.
  // With a count of 1, a second argument doesn't reach the original either.
  return function (this: { __base(...values: unknown[]): void }, ...values: unknown[]): void {
    this.__base(...values.slice(0, count));
  };
}

it("takes what the office has replaced, and loses nothing that goes through it", async () => {
  const api = KLOR.Package("com.tarvonel.client.sync.api");
  for (const [name, members] of Object.entries(MEMBERS)) {
    const countOf = (member: string) => (/getRequest|_trigger/.test(member) ? 2 : 1);
    const replaced = Object.fromEntries(members.map((member) => [member, handOn(countOf(member))]));
    api.Class(name, api[name] as AnyClass, replaced);
  }
  const [line] = device.read<{ Id: string }>(`SELECT Id FROM ${LINE} WHERE ${ORDER} = '${KNOWN}'`);
  await device.save("Contact", { LastName: "Olsen", AccountId: CUSTOMER });
  await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Bergen" });
  await device.delete(line!.Id, KNOWN);
  for (let pass = 0; pass < 2; pass++) expect(await device.sync()).toBe(true);
  expect(device.read("SELECT Id FROM ClientSyncLog UNION SELECT Id FROM ClientSyncConflict")).toEqual([]);
  // Ids of contacts begin with 003 on the Salesforce platform, so this single row shows that the
  // local id has given way to the server's and that the contact isn't there twice.
  expect(device.read("SELECT Id FROM Contact WHERE LastName = 'Olsen'")).toEqual([
    { Id: expect.stringMatching(/^003/) },
  ]);
});

it("takes what a replaced member returns for its answer, if it doesn't call back", async () => {
  const api = KLOR.Package("com.tarvonel.client.sync.api");
  // The function never calls a callback, so a sync that waited for one would not finish.
  api.Class("OneCallSync", api["OneCallSync"] as AnyClass, { isSyncBreakRequired: () => false });
  await device.save("Contact", { LastName: "Olsen", AccountId: CUSTOMER });
  expect(await device.sync()).toBe(true);
});
