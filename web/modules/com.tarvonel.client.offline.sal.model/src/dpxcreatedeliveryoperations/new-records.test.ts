/*
 * Tests the operations for new records against a test device that starts afresh for each test. The
 * first test narrows the offered processes step by step, so each expectation builds on the rows
 * and settings added before it. The second adds recent processes, first at the same time and then
 * one again, and checks their order.
 */
import { afterEach, beforeEach, expect, it } from "vitest";
import { KLOR } from "#lib/utils";
import { ask } from "#modules/com.tarvonel.client.mvc/src/testing/ask";
import { TestDevice } from "../testing/device.ts";
import { GetCreateProcessInfo, GetProcessId } from "./processes.ts";
import { AddToRecents, GetRecentsInfo } from "./recent-processes.ts";

let device: TestDevice;

beforeEach(async () => {
  device = await TestDevice.start();
});
afterEach(() => {
  // The parameter is set on the client and not in the device's tables, so it needs its own reset.
  KLOR.getClient().addApplicationParameter("InstallBase", undefined);
  device.stop();
});

/**
 * A process is offered only with both rows: its type is in the first, and the object that it
 * creates is in its TARGET component.
 */
function configure(process_id: string, object_name: string, process_type = "STANDALONE CREATE"): void {
  const process_unique_id = `${process_id}_PAGE`;
  device.fill("SFProcess", [{ process_id, process_unique_id, process_name: `New ${object_name}`, process_type }]);
  device.fill("SFProcessComponent", [{ process_id, object_name, component_type: "TARGET" }]);
}

async function offered(): Promise<string[]> {
  const processes = await ask(GetCreateProcessInfo, {});
  return (processes || []).map(({ objectName }) => objectName).sort();
}

it("offers what can be created, with the events that the org plans with", async () => {
  expect(await ask(GetCreateProcessInfo, {})).toEqual([]);
  for (const name of ["Account", "Event", "ZAVAZ__KLOR_Event__c", "ZAVAZ__Site__c"]) configure(`P-${name}`, name);
  configure("P-edit", "Contact", "STANDALONE EDIT");
  device.run("UPDATE SFObjectDescribe SET label = 'Customer' WHERE object_name = 'Account'");
  const processes = (await ask(GetCreateProcessInfo, {})) || [];
  // Contact is missing because its process edits, and the package's event because no setting
  // chooses it yet.
  expect(processes.map(({ id, objectLabel }) => [id, objectLabel]).sort()).toEqual([
    ["P-Account", "Customer"],
    ["P-Event", "Event"],
    ["P-ZAVAZ__Site__c", "ZAVAZ__Site__c"],
  ]);

  device.fill("MobileDeviceSettings", [{ setting_id: "GLOB001_GBL025", value: "Tarvonel Event" }]);
  expect(await offered()).toEqual(["Account", "ZAVAZ__KLOR_Event__c", "ZAVAZ__Site__c"]);
  // These rows exclude nothing until the InstallBase parameter is on as well.
  device.fill("InstallBaseObject", [{ Object_Name: "ZAVAZ__Site__c" }]);
  KLOR.getClient().addApplicationParameter("InstallBase", true);
  expect(await offered()).toEqual(["Account", "ZAVAZ__KLOR_Event__c"]);
  device.run(`UPDATE SFObjectDescribe SET object_describe = '{"createable":false}' WHERE object_name = 'Account'`);
  expect(await offered()).toEqual(["ZAVAZ__KLOR_Event__c"]);

  expect(await ask(GetProcessId, { record: { data: { id: "P-Account" } } })).toBe("P-Account_PAGE");
  // The id is compared as a plain value, so this text matches no process.
  expect(await ask(GetProcessId, { record: { data: { id: "' OR 1=1 --" } } })).toBe(false);
  // Without the table the query fails, which must give false, unlike the empty list for a device
  // without processes.
  device.run("DROP TABLE SFProcess");
  expect(await ask(GetCreateProcessInfo, {})).toBe(false);
});

it("remembers each chosen process once, also when two are chosen at the same time", async () => {
  expect(await ask(GetRecentsInfo, {})).toEqual([]);
  await Promise.all(["one", "two", "three"].map((id) => ask(AddToRecents, { item: { id } })));
  await ask(AddToRecents, { item: { id: "two", title: "New" } });
  // The queue leaves three, two, one; choosing two again moves it to the front with its new
  // details.
  expect(await ask(GetRecentsInfo, {})).toEqual([{ id: "two", title: "New" }, { id: "three" }, { id: "one" }]);
});
