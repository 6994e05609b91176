/*
 * Lets a simulated device sync with a simulated org and checks what becomes of local records, and
 * of text typed into them, once records or a field are gone at the org. Edits are made on the
 * device with change and make, deletions at the org through Office, and device.sync then brings
 * the two together. Entries in org.switches.mishaps make the org refuse matching requests, and the
 * stored LastDataSyncTime sets how far back the last sync lies. Together they decide whether
 * takeDeletions can rely on the org's list of deletions or has to ask which ids still exist. The
 * results are read from the device's tables and from the org.
 */
import { expect, it, vi } from "vitest";
import { SyncData } from "#modules/com.tarvonel.client.asterwell.offline.model/src/edits/sync-data";
import { explorer } from "#modules/com.tarvonel.client.asterwell.offline.model/src/explorer";
import { GetTopLevelIBs } from "#modules/com.tarvonel.client.asterwell.offline.model/src/operations/get-top-level-ibs";
import { ask } from "#modules/com.tarvonel.client.mvc/src/testing/ask";
import { Office } from "#modules/com.tarvonel.client.sync/src/testing/office";
import { passSeconds } from "#org/crm/times";
import { SyncRun } from "../sync-run.ts";
import { atOrg, change, device, FILLER, MACHINE, make, org, PLACE, waiting } from "./testing/org-and-explorer.ts";

it("goes on without a field that the office has taken away", async () => {
  const [{ DescribeResult }] = device.read<{ DescribeResult: string }>(
    `SELECT DescribeResult FROM ObjectDescribe WHERE ObjectName = '${MACHINE}'`,
  ) as [{ DescribeResult: string }];
  const describe = JSON.parse(DescribeResult);
  // The stored describe and the table both get the field, so the device takes it for a real one
  // although the org doesn't have it.
  describe.fields.push({ name: "ZAVAZ__Gone__c", type: "string", updateable: true });
  device.run(`ALTER TABLE ${MACHINE} ADD COLUMN ZAVAZ__Gone__c`);
  device.run(
    `UPDATE ObjectDescribe SET DescribeResult = '${JSON.stringify(describe)}' WHERE ObjectName = '${MACHINE}'`,
  );
  // Gives the sync something to download. The number 1099 further down shows that the new data
  // arrived in spite of the unknown field.
  org.happen("a machine gets another number");
  expect((await device.sync({ type: "incremental" })).type).toBe("complete");
  expect(device.read(`SELECT Name FROM ${MACHINE} WHERE Id = '${FILLER}'`)).toEqual([{ Name: "FM-20 No. 1099" }]);
});

it("empties fields at the org, and removes here what is deleted there", async () => {
  const [part] = await atOrg(MACHINE, "Name = 'Seal Kit'", "Id");
  await change(MACHINE, FILLER, { ZAVAZ__Date_Installed__c: "2026-01-05", ZAVAZ__Wear__c: "12" });
  // The values have to be at the org first, or the next sync would have nothing to empty there.
  await device.sync({ type: "incremental" });
  await change(MACHINE, FILLER, { ZAVAZ__Date_Installed__c: "", ZAVAZ__Wear__c: "", ZAVAZ__Site__c: "" });
  // The part has an unsent change when the office deletes it, so both the row and the change must
  // go.
  await change(MACHINE, part!["Id"] as string, { Name: "Typed here" });
  await (await Office.open(org)).delete(MACHINE, part!["Id"] as string);
  await device.sync({ type: "incremental" });
  // Fields emptied with "" on the device are expected as null at the org.
  const emptied = { ZAVAZ__Date_Installed__c: null, ZAVAZ__Wear__c: null, ZAVAZ__Site__c: null };
  expect(await atOrg(MACHINE, `Id = '${FILLER}'`, Object.keys(emptied).join())).toMatchObject([emptied]);
  expect([...waiting(), ...device.read(`SELECT Id FROM ${MACHINE} WHERE Id = '${part!["Id"]}'`)]).toEqual([]);
});

it("says once what was typed into records that the office has deleted, also when the power goes first", async () => {
  const [place, part] = ["a0S000000000002EAA", "a0I000000000003EAA"];
  await change(MACHINE, part, { ZAVAZ__Serial_Lot_Number__c: "77", ZAVAZ__Site__c: "a0S000000000001EAA" });
  await change(PLACE, place, { Name: "" }); // now the record lacks its required name
  await change(PLACE, place, { ZAVAZ__City__c: "Typed here" });
  const decided = "INSERT INTO ClientSyncConflict (Id, ObjectName, Type, Message, Action)";
  // A decision for the org's version is already there, but about another field. It must not
  // swallow the report of the lost text.
  device.run(`${decided} VALUES ('${part}', '${MACHINE}', 'conflict', 'About another field', 'SERVER_OVERRIDE')`);
  const dispatcher = await Office.open(org);
  for (const [object, id] of [
    [MACHINE, part],
    [PLACE, place],
  ] as const)
    await dispatcher.delete(object, id);
  // This promise never settles, so the run stands still at createCopies. That is why the service
  // is merely started here: waiting for the whole sync would never end.
  const cut = vi.spyOn(SyncRun.prototype, "createCopies").mockImplementation(() => new Promise(() => {}));
  device.service.start({ type: "incremental" });
  await vi.waitFor(() => expect(cut).toHaveBeenCalled());
  await device.losePower();
  // Without this, the syncs after the restart would get stuck in the same place.
  cut.mockRestore();
  device.restart();
  const showQuickMessage = vi.spyOn(explorer(), "showQuickMessage");
  // The second sync would repeat the message if the note of the lost text outlived the first
  // report.
  for (const _ of [1, 2]) await device.sync({ type: "incremental" });
  await device.comeToRest();
  // The message speaks in labels and names: the site's id ending in 1EAA appears as Northfield
  // Plant. The place is called by its former name, since its present one is empty.
  const edits = 'Seal Kit: Site "Northfield Plant", Serial Lot Number "77"\nFilling Hall: Name "", City "Typed here"';
  expect(showQuickMessage.mock.calls).toEqual([["info", expect.stringContaining("deleted"), { edits }]]);
});

it("finds out after a holiday what was deleted longer ago than the org can tell", async () => {
  const [part] = await atOrg(MACHINE, "Name = 'Seal Kit'", "Id");
  await (await Office.open(org)).delete(MACHINE, part!["Id"] as string);
  device.run("UPDATE ClientCache SET Value = '2020-01-01T00:00:00.000Z' WHERE Key = 'LastDataSyncTime'");
  org.switches.mishaps.push({ kind: "forbidden", on: "queryAll" }); // the org doesn't list any deletions
  const machines = () => device.read(`SELECT Name FROM ${MACHINE} ORDER BY Name`).map(({ Name }) => Name);
  // Pushed last, so that the pop below lifts this refusal alone and the one for queryAll stays.
  org.switches.mishaps.push({ kind: "forbidden", on: `SELECT Id FROM ${MACHINE}` });
  await device.sync({ type: "incremental" });
  expect(machines()).toHaveLength(3); // records that the org refuses to list may still exist
  org.switches.mishaps.pop();
  // Goes back to the same long gap, so that the second sync differs from the first just in being
  // allowed to list ids.
  device.run("UPDATE ClientCache SET Value = '2020-01-01T00:00:00.000Z' WHERE Key = 'LastDataSyncTime'");
  await device.sync({ type: "incremental" });
  expect(machines()).toEqual(["Dosing Pump No. 2001", "FM-20 No. 1001"]);
});

it("finds out what was deleted when the org refuses to list that", async () => {
  await (await Office.open(org)).delete(MACHINE, "a0I000000000003EAA");
  // The last sync is recent here, so it is the refusal alone that makes takeDeletions ask for the
  // ids that still exist.
  org.switches.mishaps.push({ kind: "forbidden", on: "queryAll" });
  await device.sync({ type: "incremental" });
  expect(device.read(`SELECT Id FROM ${MACHINE} WHERE Name = 'Seal Kit'`)).toEqual([]);
});

it("finds out which places were deleted while the office kept them from the technician", async () => {
  const places = () => device.read(`SELECT Name FROM ${PLACE} ORDER BY Name`).map(({ Name }) => Name);
  expect(places()).toEqual(["Filling Hall", "Northfield Plant"]);
  // With both the describe and the records refused, the config sync leaves places hidden, and
  // takeUntoldDeletions skips hidden objects.
  org.switches.mishaps = [`${PLACE}/describe`, `FROM ${PLACE}`].map((on) => ({ kind: "forbidden", on }));
  await device.sync({ type: "config" });
  await (await Office.open(org)).delete(PLACE, "a0S000000000002EAA");
  // The deletion should lie before the next sync, which can't see it. A later query for deletions
  // since that sync would then not list it.
  passSeconds(2);
  await device.sync({ type: "incremental" });
  org.switches.mishaps = [];
  // The config sync comes first, so that places are no longer hidden when the incremental one asks
  // for them.
  for (const type of ["config", "incremental"] as const) await device.sync({ type });
  expect(places()).toEqual(["Northfield Plant"]);
});

it("leaves within reach what the technician has typed into parts of a machine that the office has deleted", async () => {
  const [part] = await atOrg(MACHINE, "Name = 'Seal Kit'", "Id");
  // The new part names the filler as its topmost machine. Once the filler is gone, no machine in
  // the list leads to the part, so it has to be offered by itself.
  const below = { ZAVAZ__Parent__c: part!["Id"] as string, ZAVAZ__Top_Level__c: FILLER };
  await make(MACHINE, "a0I_local_9_1", below); // has no name yet, and so isn't sent
  await (await Office.open(org)).delete(MACHINE, FILLER);
  await device.sync({ type: "incremental" });
  const { ibs, transients } = await ask(GetTopLevelIBs, {});
  expect(transients).toEqual(["a0I_local_9_1"]);
  expect(ibs.map(({ Name }) => Name)).toEqual(["Dosing Pump No. 2001"]); // the seal kit is part of the pump
});

it("deletes no new record that has got to the org in this very moment", async () => {
  await make(MACHINE, "a0I_local_1_1", { Name: "Pump" });
  await device.sync({ type: "incremental" });
  const Id = "a0I_local_1_1"; // the page still has the id from before the sync
  // The deletion is rejected rather than carried out on the device alone, which would leave the
  // record behind at the org.
  const deletion = SyncData.writeRecords([{ objectName: MACHINE, operation: "delete", values: { Id } }]);
  await expect(deletion).rejects.toThrow("The org may know");
  expect(device.read(`SELECT Name FROM ${MACHINE} WHERE Name = 'Pump'`)).toHaveLength(1);
});
