/*
 * Runs syncs in which an extra step, OfficesStep, stores its own requests in the run state beside
 * the technician's changes. Each test sets OfficesStep.store, which the step calls when triggered;
 * the upload later takes the stored requests, sends them and passes the answer to their responder.
 * The tests then compare the sync's result, the device's logs and the records to see that neither
 * side's work blocks the other's.
 */
import { afterEach, beforeEach, expect, it } from "vitest";
import { KLOR } from "#lib/utils";
import { type Org, startOrg } from "#org/org";
import { signIn } from "#org/testing/visitor";
import { UPLOAD } from "../syncs.ts";
import { CUSTOMER, ORDER, WorkingDevice } from "./testing/working-device.ts";
import { UploadStep } from "./upload-step.ts";
import "../upload.ts";

const KNOWN = "a0W000000000001EAA";

let org: Org;
let device: WorkingDevice;

beforeEach(async () => {
  org = await startOrg();
  device = await WorkingDevice.startAtNewOrg(org);
});
afterEach(async () => {
  device.stop();
  await org.stop();
});

/** In the style of plain scripts: it stores what it likes, and its handler returns before the work is done. */
class OfficesStep extends UploadStep {
  static store: (step: OfficesStep) => void;
  static handled = 0;

  override trigger(): void {
    OfficesStep.store(this);
  }

  responseHandler(): void {
    // The count rises 50 ms after this method has returned, so a test finds it at 1 right after
    // the sync only if the sync has waited for tracked work.
    this.__track(new Promise((done) => setTimeout(done, 50))).done(() => OfficesStep.handled++);
  }
}
// The groups passed to sync name their steps as strings, so the class has to be registered under
// that name.
KLOR.Package("com.tarvonel.client.sync.api").Class("OfficesStep", OfficesStep);

const requestFor = (key: string, value: string, record: object) => {
  return { data: { valueMap: [{ key, value, valueMap: [{ key: "Fields", valueMap: [record] }] }] } };
};
const insert = requestFor("Parent_Object", "Account", { key: "c1", value: '{"Name":"From the office"}' });
const change = JSON.stringify({ Id: CUSTOMER, Name: "From the office" });
const update = requestFor("object_name", "Account", { key: "UPDATE", value: change });

const broken = {
  responseHandler() {
    throw new Error("The office's code fails");
  },
};

// Handled defaults to 1 and succeeds to true. A syncEvent in the stored object replaces the step
// as responder, so the count stays 0 in those rows. In the last row, 5, null and {} have no value
// map: each is noted as a failure, yet the update behind them is still sent and handled, hence 1
// and false.
it.each<[string, object, outcome?: { handled?: number; succeeds?: boolean }]>([
  ["PUT_UPDATE", { request: update }],
  ["CLIENT_OVERRIDES", { request: update }],
  ["PUT_INSERT", { requestCollection: [insert] }],
  ["PUT_INSERT", { requestCollection: [insert], syncEvent: {} }, { handled: 0 }],
  ["PUT_INSERT", { requestCollection: [insert], syncEvent: broken }, { handled: 0, succeeds: false }],
  ["PUT_UPDATE", { request: 5, requestCollection: [null, {}, update] }, { succeeds: false }],
])("go up after the technician's own work: %s %o", async (part, stored, { handled = 1, succeeds = true } = {}) => {
  OfficesStep.store = (step) =>
    step._setState(`ONE_CALL_SYNC.${part}` as never, { syncEvent: step, ...stored } as never);
  const visitor = await signIn(org);
  const answerTo = async (query: string) => {
    const { body } = await visitor.get(`/services/data/v60.0/query?q=${encodeURIComponent(query)}`);
    return JSON.stringify(body);
  };
  // The second round puts the office's step directly before OneCallSync, which stands in for the
  // last group; the first round puts it ahead of everything.
  const before = UPLOAD.slice(0, -1);
  for (const groups of [
    [["OfficesStep"], ...UPLOAD],
    [...before, ["OfficesStep"], ["OneCallSync"]],
  ]) {
    OfficesStep.handled = 0;
    const city = `Oslo ${groups[0]}`;
    await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: city });
    await device.save("Account", { Name: city });
    // The groups share their inner arrays with UPLOAD, so the sync gets a copy and can't alter the
    // list for later rounds and tests.
    expect(await device.sync(structuredClone(groups))).toBe(succeeds);
    expect(OfficesStep.handled).toBe(handled);
    expect(device.read("SELECT Id FROM ClientSyncLog")).toEqual([]);
    expect(await answerTo(`SELECT ZAVAZ__City__c FROM ${ORDER} WHERE Id = '${KNOWN}'`)).toContain(city);
    for (const name of [city, "From the office"]) expect(await answerTo("SELECT Name FROM Account")).toContain(name);
  }
});

it("go up apart from the technician's, who isn't told of refusals that only concern the office", async () => {
  const change = JSON.stringify({ Id: KNOWN, ZAVAZ__Company__c: "no such customer" });
  const refused = requestFor("object_name", ORDER, { key: "UPDATE", value: change });
  // The refused change is to the same order that the technician edits, so a mix-up of the two
  // answers would show as a log entry or a conflict on that order.
  OfficesStep.store = (step) => step.setStateForSyncRequest("PUT_UPDATE", refused, step);
  await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Bergen" });
  expect(await device.sync([["OfficesStep"], ...UPLOAD])).toBe(true);
  expect(device.read("SELECT Id FROM ClientSyncLog")).toEqual([]);
  expect(device.read("SELECT Id FROM ClientSyncConflict")).toEqual([]);
});

it("go up whole, also if the org leaves a part for its next page", async () => {
  // The upload asks for a further page only while CALL_BACK in the answer names one of its parts.
  const pause = { key: "After_Insert_Web_Service", value: "true" };
  OfficesStep.store = (step) => {
    step.setStateForSyncRequest("PUT_INSERT", { data: { valueMap: [...insert.data.valueMap, pause] } }, step);
    step.setStateForSyncRequest("PUT_UPDATE", update, step);
  };
  expect(await device.sync([["OfficesStep"], ...UPLOAD])).toBe(true);
  // The insert creates another account of the same name, so the query goes by id. The device never
  // made this change itself: it arrives when updated records are downloaded again after the
  // upload.
  expect(device.read(`SELECT Name FROM Account WHERE Id = '${CUSTOMER}'`)).toEqual([{ Name: "From the office" }]);
});

it("go up even if a step before them has failed, and the run then counts as failed", async () => {
  OfficesStep.store = (step) => {
    const plain = step as unknown as { _getCache(key: string, callback: () => void): void };
    plain._getCache("x", () => {
      throw new Error("The office's code fails");
    });
  };
  await device.save(ORDER, { Id: KNOWN, ZAVAZ__City__c: "Bergen" });
  // False comes from the office's error alone; the empty log below shows that the technician's
  // change went up regardless.
  expect(await device.sync([["OfficesStep"], ...UPLOAD])).toBe(false);
  expect(device.read("SELECT Id FROM ClientSyncLog")).toEqual([]);
});
