/*
 * Plays a technician who makes new orders from existing ones on a simulated device, and compares
 * what the pages show with what the device stores and what the org holds after a sync. The tests
 * share one device and one org, so each change to the configuration or to the org's own code lasts
 * until something undoes it. Most follow the same path: change the configuration, open a process,
 * type, save, sync, then query. Ids change on the way to the org, which is why they go through
 * `currentIdOf` before they are compared.
 */
import { expect, it, onTestFinished } from "vitest";
import { DatetimeUtil } from "#lib/datetimeutils";
import type { SaveState } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import { insertInto } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { currentIdOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";
import { Refusal } from "#org/refusal";
import { DeliveryEngineImpl } from "./engine.ts";
import { linesOf } from "./screens/edit/remove-line.ts";
import type { OpenPage } from "./testing/open-page.ts";
import {
  CONFIRMED,
  configure,
  LINE,
  logged,
  ORDER,
  org,
  QUANTITY,
  save,
  technician,
  WORK_ORDER,
  writeDraft,
} from "./testing/org-and-technician.ts";

it("brings the lines of an order that is made and completed in one save to an org that locks completed orders", async () => {
  // Refuses a line as soon as the org finds its order closed, so the sync below can only succeed
  // if the lines arrive while the order still has another status.
  org.ownCode.push(({ object, record, crm }) => {
    const order = object === LINE && crm.find(record[ORDER]);
    if (order && order["ZAVAZ__Order_Status__c"] === "Closed") throw new Refusal(400, "The order is completed");
    return undefined;
  });
  const page = await technician.open("WO_FOLLOWUP", WORK_ORDER);
  page.type("ZAVAZ__Order_Status__c", "Closed");
  page.type("ZAVAZ__Problem_Description__c", "Done on the way");
  // Counted before the save, as the number of lines that the org must hold in the end.
  const { length } = page.grid("Parts").lines;
  await save(page);
  expect(await technician.sync()).toBe(true);
  org.ownCode.pop();
  // The new order has the highest name, so sorting downwards finds it without knowing its id.
  const made = `SELECT Id FROM ${ORDER} WHERE ZAVAZ__Order_Status__c = 'Closed' ORDER BY Name DESC LIMIT 1`;
  const [order] = await technician.askOrg(made);
  expect(await technician.askOrg(`SELECT Id FROM ${LINE} WHERE ${ORDER} = '${order?.["Id"]}'`)).toHaveLength(length);
  // Without the first check, an order that never had a line would pass as well.
  expect([length > 0, logged()]).toEqual([true, []]);
});

it.each(["WO_CREATE", "WO_FOLLOWUP"])("lists no files of the order from which %s begins", async (KLOR_processId) => {
  const engine = new DeliveryEngineImpl();
  await engine.initAsync({ handler: () => undefined });
  // Reads the owner at the very moment when the engine reports that it is ready, since a later
  // look could miss a value that was there only at first.
  const owner = new Promise((answer) => {
    const onReady = { handler: () => answer(engine.fileOwnerId) };
    engine.run({ KLOR_processId, KLOR_recordId: WORK_ORDER, onReady });
  });
  expect(await owner).toBeUndefined();
  engine.destroy();
});

it("makes a new order also where the office has put a condition on that, which no record can meet yet", async () => {
  // Borrows the condition from the target of another process. There is no record yet that it could
  // be tested on, so the page must open in spite of it.
  technician.device.run(`UPDATE SFProcessComponent SET expression_id =
      (SELECT expression_id FROM SFProcessComponent WHERE process_id = 'a2P000000000003EAA' AND component_type = 'TARGET')
    WHERE process_id = 'a2P000000000005EAA' AND component_type = 'TARGET'`);
  const page = await technician.open("WO_CREATE");
  expect(page.valueOf("ZAVAZ__Order_Status__c")).toMatchObject({ key: "Open" });
  page.cancel();
});

const COPYING = ["WO_REORDER", "WO_FOLLOWUP"];

/** Opens a page that creates expenses from the parts of an order, and adds them up. */
function openCopying(process: string): Promise<OpenPage> {
  const { device } = technician;
  const copyAs = (type: string) =>
    device.run(`UPDATE SFObjectMappingComponent SET mapping_value = '${type}'
      WHERE object_mapping_id = 'MAP_LINE_COPY' AND target_field_name = 'ZAVAZ__Line_Type__c'`);
  copyAs("Expenses");
  // Copies the formulas of WO_EDIT to this process by rewriting the node names: `C_WO_EDIT_PARTS`
  // becomes `C_WO_FOLLOWUP_PARTS`, for instance. `SFProcess` needs no join condition, as the WHERE
  // clause picks the one process by its unique id.
  device.run(`INSERT INTO SFProcessBusinessRule (target_manager, business_rule, process_node_object, sequence)
    SELECT process_id, business_rule, replace(process_node_object, 'WO_EDIT', '${process}'), sequence
    FROM SFProcess, SFProcessBusinessRule WHERE process_unique_id = '${process}' AND business_rule LIKE 'FU_%'
      AND process_node_object LIKE 'C_WO_EDIT%'`);
  // The statements above change the configuration without a sync, so what is cached until the next
  // one has to be removed by hand.
  device.run("DELETE FROM ClientCache WHERE key LIKE 'PURGE_ON_CONFIG_SYNC.%'");
  // Registered before the page opens, so that the configuration is also reset if opening fails.
  onTestFinished(() => configure([]));
  return technician.open(process, WORK_ORDER);
}

it.each(COPYING)(
  "sends the sum of copied lines as %s has shown it, whatever kind of lines they are now",
  async (process) => {
    const page = await openCopying(process);
    // Two pieces at 1000 make 2000, the least that the total can be below. The other record type
    // makes the line a different kind from the one that the mapping has created.
    const edited = { [QUANTITY]: 2, ZAVAZ__Actual_Price2__c: 1000, RecordTypeId: "Usage/Consumption" };
    page.grid("Parts").edit(0, edited);
    const { data } = await save(page);
    expect(data["ZAVAZ__Estimated_Total__c"]).toBeGreaterThanOrEqual(2000);
    expect(await technician.sync()).toBe(true);
    const query = `SELECT ZAVAZ__Estimated_Total__c FROM ${ORDER} WHERE Id = '${currentIdOf(data.Id)}'`;
    expect(data).toMatchObject((await technician.askOrg(query))[0]!);
  },
);

it.each(COPYING)("goes on with the lines that %s has made, and not with their sources", async (process) => {
  const idsIn = (page: OpenPage) =>
    page
      .grid("Parts")
      .lines.map(({ Id }) => currentIdOf(Id))
      .sort();
  const page = await openCopying(process);
  const { syncInsertRecords } = (await page.save(CONFIRMED)) as SaveState;
  expect(await technician.sync()).toBe(true);
  // Only lines have a `parentId`, so this leaves out the header, which is among the inserted
  // records too.
  const made = syncInsertRecords.flatMap(({ Id, parentId }) => (parentId ? currentIdOf(Id) : [])).sort();
  expect(made).not.toEqual([]);
  // Reads the page again after the sync. The lines must now be found by what was saved, as copying
  // from the sources once more would give other ids.
  await page.engine.processPageData();
  expect(idsIn(page)).toEqual(made);

  page.grid("Parts").edit(0, { [QUANTITY]: 5 });
  // The second way back to the same lines: the draft has to lead a restarted device to them.
  writeDraft(page);
  await technician.restart();
  const again = await technician.open(process, WORK_ORDER);
  expect(idsIn(again)).toEqual(made);
  again.engine.draft.forget();
  again.cancel();
});

// All three rows fill the same field. The expected time is that of the second, so the text "Noon"
// in the third must not replace it.
it("sends a new order whose process fills a time of day with a moment, or with a text that is none", async () => {
  const rows = [
    { mapping_value: "Now" },
    { source_field_name: "ZAVAZ__Scheduled_Date_Time__c" },
    { mapping_value: "Noon" },
  ];
  const target_field_name = "ZAVAZ__Access_From__c";
  for (const row of rows) {
    const mapping = { object_mapping_id: "MAP_WO_FOLLOW", source_field_name: "", mapping_value: "", ...row };
    technician.device.run(insertInto("SFObjectMappingComponent", { ...mapping, target_field_name }));
  }
  const offset = DatetimeUtil.getTimezoneOffset();
  DatetimeUtil.setTimezoneOffset("+01:00");
  onTestFinished(() => {
    DatetimeUtil.setTimezoneOffset(offset);
    technician.device.run(`DELETE FROM SFObjectMappingComponent WHERE target_field_name = '${target_field_name}'`);
  });
  // With an offset of one hour, 23:30 becomes 00:30 on the next day. A plain copy of the time
  // would give 23:30 and fail.
  technician.device.run(
    `UPDATE ${ORDER} SET ZAVAZ__Scheduled_Date_Time__c = '2026-01-15 23:30:00' WHERE Id = '${WORK_ORDER}'`,
  );
  const followUp = await technician.open("WO_FOLLOWUP", WORK_ORDER);
  followUp.type("ZAVAZ__Problem_Description__c", "Come by night");
  await save(followUp);
  expect(await technician.sync()).toBe(true);
  const q = `SELECT ${target_field_name} FROM ${ORDER} ORDER BY Name DESC LIMIT 1`;
  expect(await technician.askOrg(q)).toEqual([{ [target_field_name]: "00:30:00.000Z" }]);
});

it("copies what a lookup refers to by its name into a text that the page shows, and by its id into any other", async () => {
  // Both fields get the same source, a lookup. The street is shown on the page and takes the name,
  // while the note is not shown and takes the id.
  for (const target_field_name of ["ZAVAZ__Street__c", "ZAVAZ__Visit_Note__c"]) {
    const row = { object_mapping_id: "MAP_WO_FOLLOW", target_field_name, source_field_name: "ZAVAZ__Company__c" };
    technician.device.run(insertInto("SFObjectMappingComponent", row));
  }
  onTestFinished(() => configure([]));
  const { data } = await save(await technician.open("WO_FOLLOWUP", WORK_ORDER));
  expect(data).toMatchObject({ ZAVAZ__Street__c: "Northfield Dairy", ZAVAZ__Visit_Note__c: "001000000000001AAA" });
});

/**
 * The ways to leave a page and return to it. Each gives the page to go on with, which after a
 * power cut is a new one, so the caller must not keep using the old one.
 */
const comingBack: Record<string, (page: OpenPage, process: string) => Promise<OpenPage>> = {
  "one of its lines": async (page) => {
    await page.visitLine(linesOf(page.engine, page.grid("Parts").section.layoutId)[0]!.Id);
    return page;
  },
  "a power cut": async (page, process) => {
    writeDraft(page);
    await technician.restart();
    return technician.open(process, WORK_ORDER);
  },
};

it.each([
  ["WO_FOLLOWUP", "one of its lines", LINE, QUANTITY],
  ["WO_FOLLOWUP", "a power cut", LINE, QUANTITY],
  ["WO_REORDER", "one of its lines", LINE, QUANTITY],
  ["WO_REORDER", "one of its lines", ORDER, "ZAVAZ__Visit_Count__c"],
])("gives sources what is corrected or removed in %s after %s, once: %s", async (process, away, table, field) => {
  const { device } = technician;
  const node = `C_${process}_PARTS`;
  const row = { target_process_node: node, configuration_type: "Source Update", action: "Increase" } as const;
  // Saving a line now adds its quantity to `field` of the record that the line was made from.
  device.run(insertInto("SFSourceUpdate", { ...row, source_field_name: field, target_field_name: QUANTITY }));
  if (table === ORDER) {
    // the order is the source of its new line, and the page saves it too
    device.run(`UPDATE SFProcessComponent SET object_name = '${ORDER}' WHERE component_type = 'SOURCECHILD'`);
    device.run(`INSERT INTO SFProcessComponent (Id, process_id, component_type, object_name)
      SELECT 'C_SOURCE', process_id, 'SOURCE', object_name FROM SFProcessComponent WHERE Id = 'C_${process}'`);
    device.run(`UPDATE SFProcessComponent SET expression_id = '' WHERE Id = '${node}'`);
  }
  let page = await openCopying(process);
  const sourceId = page.grid("Parts").lines[0]!["sourceRecordId"];
  const read = (column: string, from: string, id: unknown) =>
    device.read<{ value: number }>(`SELECT ${column} AS value FROM ${from} WHERE Id = '${id}'`)[0]!.value;
  const visits = () => read("ZAVAZ__Visit_Count__c", ORDER, WORK_ORDER);
  // The value before any save, from which all expected values below are reckoned.
  const before = Number(read(field, table, sourceId));
  // 200 also serves as a mark: the line is looked up by it later, when its id and its place may
  // have changed.
  page.grid("Parts").edit(0, { [QUANTITY]: 200 });
  await page.save(CONFIRMED);
  const counted = visits();
  expect(await technician.sync()).toBe(true);
  page = await comingBack[away]!(page, process);

  const place = page.grid("Parts").lines.findIndex((line) => Number(line[QUANTITY]) === 200);
  // The first save has added 200. Correcting that to 50 must leave the source at `before + 50` and
  // not at `before + 250`, so only the difference of -150 may be applied, and then -20 for 30.
  for (const quantity of [50, 30]) {
    page.grid("Parts").edit(place, { [QUANTITY]: quantity });
    await page.save(CONFIRMED);
    expect(Number(read(field, table, sourceId))).toBe(before + quantity);
  }
  await page.grid("Parts").remove(place);
  // Removing the line takes the last 30 back. The second save has nothing to do, and would end at
  // `before - 30` if it took them back again.
  for (const _ of ["removed", "nothing new"]) {
    await page.save(CONFIRMED);
    expect(Number(read(field, table, sourceId))).toBe(before);
  }
  // Where lines are the sources, the later saves must not touch the visit count of the order. In
  // the other case that count is `field` itself and has been checked already.
  if (table === LINE) expect(visits()).toBe(counted);
  page.cancel();
});
