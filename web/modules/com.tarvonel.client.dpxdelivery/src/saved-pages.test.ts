/*
 * Works on pages as a technician does, and checks what ends up on the device, in its log of
 * changes and, after a sync, in the org. A test opens a page by process and often by record, types
 * or changes lines, saves, and then reads tables with SQL or asks the org. Several cases put
 * something between opening and saving, such as a sync, a reload, a warning or another save,
 * because the page and the tables then hold different values. The org and the technician are
 * imported and shared by the tests, and some tests call `configure([])` when they have changed the
 * configuration.
 */
import { setTimeout as wait } from "node:timers/promises";
import { expect, it, onTestFinished, vi } from "vitest";
import { setPackageField } from "#lib/utils";
import { request } from "#modules/com.tarvonel.client.mvc/src/api";
import type { LayoutField, SaveState } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import { shareDescribe } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/describes";
import { insertInto } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { Office } from "#modules/com.tarvonel.client.sync/src/testing/office";
import type { PageSave } from "./commands/save-target-record.ts";
import type { DPXPageReferenceField } from "./engine.ts";
import { removeLine } from "./screens/edit/remove-line.ts";
import {
  CONFIRMED,
  configure,
  LINE,
  logged,
  ORDER,
  org,
  save,
  technician,
  WORK_ORDER,
} from "./testing/org-and-technician.ts";

it("opens every record in every process that edits it, and saves nothing but what formulas say anew", async () => {
  const processes = technician.device.read<{ id: string; object: string }>(
    `SELECT process_unique_id AS id, object_name AS object FROM SFProcess JOIN SFProcessComponent USING (process_id)
     WHERE component_type = 'TARGET' AND process_type IN ('VIEW RECORD', 'STANDALONE EDIT')`,
  );
  // Without this, the loop below would pass on an empty list, having opened nothing.
  expect(processes.length).toBeGreaterThan(15);
  for (const { id, object } of processes) {
    for (const { Id } of technician.device.read<{ Id: string }>(`SELECT Id FROM \`${object}\` LIMIT 20`)) {
      const page = await technician.open(id, Id);
      // The messages are taken and cleared for each page, so that one page's message isn't counted
      // against the next.
      const [message] = technician.messages;
      technician.messages = [];
      // A page may refuse to open, but only over open orders or something canceled, and is then
      // not saved. The process id is compared with anything just to have it in the output of a
      // failure.
      if (message)
        expect([id, message.text]).toEqual([expect.anything(), expect.stringMatching(/open orders|canceled/)]);
      else if (!page.engine.getPageMetaData()!.isDisplayOnly) await save(page);
      page.close();
    }
  }
  const changed = logged().flatMap(({ new_values }) => Object.keys(JSON.parse(new_values)));
  expect([...new Set(changed)].sort()).toEqual(["Id", "ZAVAZ__Estimated_Line_Total__c", "ZAVAZ__Estimated_Total__c"]);
});

it("opens and saves a page without rules and lines, which some orgs call null", async () => {
  const { device } = technician;
  // A cached layout could hide the change that is made to SFPageLayout below.
  device.run(`DELETE FROM ClientCache WHERE key LIKE '%GetPageLayout_CONTACT_EDIT'`);
  device.run(`UPDATE SFPageLayout SET page_data = json_set(page_data, '$.businessRules', json('null'), '$.details', json('null'))
    WHERE page_layout_id = 'PL_CONTACT_EDIT'`);
  const page = await technician.open("CONTACT_EDIT", "003000000000001AAA");
  expect(technician.messages).toEqual([]);
  page.type("Title", "Plant manager");
  expect((await save(page)).data).toMatchObject({ Title: "Plant manager" });
});

it("takes a technician's work to the org, exactly as it was done", async () => {
  const edited = await technician.open("WO_EDIT", WORK_ORDER);
  edited.type("ZAVAZ__City__c", "Plön");
  const grid = edited.grid("Parts");
  await grid.add({ ZAVAZ__Product__c: { key: "01t000000000001AAA", value: "Pump" }, ZAVAZ__Actual_Quantity2__c: 4 });
  grid.edit(0, { ZAVAZ__Actual_Quantity2__c: 7 });
  await grid.remove(1);
  // Must be saved before the follow-up order is opened, which takes over the changed city and the
  // changed lines.
  await save(edited);

  const followUp = await technician.open("WO_FOLLOWUP", WORK_ORDER);
  followUp.type("ZAVAZ__Problem_Description__c", "Look after the pump's seal");
  await save(followUp);
  await save(await technician.open("WO_REORDER", "a0W000000000003EAA"));

  expect(await technician.sync()).toBe(true);
  expect(logged()).toEqual([]);
  const one = async (fields: string, where: string) => (await technician.askOrg(`SELECT ${fields} ${where}`))[0];
  const fields = "ZAVAZ__City__c, ZAVAZ__Visit_Count__c, ZAVAZ__Estimated_Total__c";
  expect(await one(fields, `FROM ${ORDER} WHERE Id = '${WORK_ORDER}'`)).toEqual({
    ZAVAZ__City__c: "Plön",
    ZAVAZ__Visit_Count__c: 4, // increased by the follow-up order
    ZAVAZ__Estimated_Total__c: 567.5,
  });
  const latest = `FROM ${ORDER} ORDER BY Name DESC LIMIT 1`;
  expect(await one("ZAVAZ__Problem_Description__c, ZAVAZ__City__c, ZAVAZ__Order_Status__c", latest)).toEqual({
    ZAVAZ__Problem_Description__c: "Look after the pump's seal",
    ZAVAZ__City__c: "Plön",
    ZAVAZ__Order_Status__c: "Open",
  });
  const quantitiesOf = async (where: string) =>
    (await technician.askOrg(`SELECT Name, ZAVAZ__Actual_Quantity2__c FROM ${LINE} WHERE ${where} ORDER BY Name`)).map(
      (line) => line["ZAVAZ__Actual_Quantity2__c"],
    );
  const parts = "ZAVAZ__Line_Type__c = 'Parts' AND ZAVAZ__Service_Order__c";
  // The first line was changed to 7, the second was removed, the third still has 1, and the new
  // one has 4; ordering by name keeps them in this sequence.
  expect(await quantitiesOf(`${parts} = '${WORK_ORDER}'`)).toEqual([7, 1, 4]);
  expect(await quantitiesOf(`${parts} = 'a0W000000000003EAA'`)).toEqual([1, 1]);
  const { Id: followUpId } = (await one("Id", latest))!;
  // The copies may be numbered in another order than their originals, so the quantities are sorted
  // before they are compared.
  expect((await quantitiesOf(`${parts} = '${followUpId}'`)).sort()).toEqual([1, 4, 7]);
});

it("sends a line whose product has more to say than the line has room for", async () => {
  const page = await technician.open("WO_EDIT", "a0W000000000006EAA");
  const grid = page.grid("Parts");
  grid.openLine(await grid.add({ ZAVAZ__Actual_Quantity2__c: 9 }));
  const product = grid.editors.get("ZAVAZ__Product__c")!;
  product.change({ key: "01t000000000001AAA", value: "Pump" });
  const { compositionMetamodel: field } = product;
  // Runs the product's mapping directly, with a description of 40 × 8 = 320 UTF-16 units in place
  // of one from a fetched record.
  field.owner.executeFieldMappings(field as DPXPageReferenceField, { Description: "Dicht 🔧".repeat(40) });
  grid.confirmLine();
  const [line] = page.engine
    .getTargetData()!
    .getData()!
    .getRawValues()
    .details![grid.section.layoutId]!.lines.slice(-1);
  line!["ZAVAZ__Billing_Information__c"] = "word ".repeat(300); // as a mapping copies it to where no page shows it
  await save(page);
  expect(await technician.sync()).toBe(true);
  const query = `SELECT ZAVAZ__Work_Description__c, ZAVAZ__Billing_Information__c FROM ${LINE} WHERE ZAVAZ__Actual_Quantity2__c = 9`;
  // Each repeat is 8 units long, as 🔧 takes two. 31 repeats and `Dicht ` make 248 + 6 = 254; the
  // next 🔧 would end at 256, so it is left out whole instead of being cut in half. The other text
  // shrinks from 300 × 5 = 1500 to 200 × 5 = 1000.
  const text = "Dicht 🔧".repeat(31);
  expect(await technician.askOrg(query)).toEqual([
    { ZAVAZ__Work_Description__c: `${text}Dicht `, ZAVAZ__Billing_Information__c: "word ".repeat(200) },
  ]);
});

it("saves what was typed between a warning and its confirmation, also if the page has read its record anew", async () => {
  const critical = "a0W000000000004EAA";
  const page = await technician.open("WO_EDIT", critical);
  // Listens before the save starts, as the event may come while `save` is still being awaited.
  const stopped = page.hears("DPXDELIVERY.ADV_VALIDATION_ERROR") as Promise<{
    request: { original: { request: PageSave } };
  }>;
  await page.save();
  const { original } = (await stopped).request;
  const isShown = page.hears("DATA_LOADED");
  page.engine.notifyDataChange({ recordId: critical });
  await isShown;
  page.type("ZAVAZ__City__c", "Husum");
  // Sends the request that the warning had stopped, which was made before Husum was typed, with
  // only `confirmed` changed. The new city is stored only if the save takes the page's present
  // values instead of those of the first attempt.
  const confirmed: PageSave = { ...original.request, confirmed: true };
  const { error } = await request(page.engine, "DPXDELIVERY.SAVE_TARGETRECORD", confirmed);
  page.cancel();
  const stored = technician.device.read(`SELECT ZAVAZ__City__c FROM ${ORDER} WHERE Id = '${critical}'`);
  expect([error, stored]).toEqual([undefined, [{ ZAVAZ__City__c: "Husum" }]]);
});

it("takes a copied line out of a page that was saved since", async () => {
  const page = await technician.open("WO_REORDER", "a0W000000000012EAA");
  const parts = page.grid("Parts");
  const count = parts.lines.length;
  // After this save the copied lines are no longer new, and `removeLine` must still find one by
  // the object that the open page holds.
  await page.save(CONFIRMED);
  await removeLine(page.engine, parts.section.layoutId, parts.lines[0]!);
  expect(parts.lines).toHaveLength(count - 1);
  page.cancel();
});

it("lets the technician remove only new lines where they may delete none", async () => {
  const page = await technician.open("WO_EDIT", "a0W000000000012EAA");
  const parts = page.grid("Parts");
  const before = parts.lines.map(({ Id }) => Id);
  const added = await parts.add({ ZAVAZ__Actual_Quantity2__c: 2 });
  const remove = (index: number) => removeLine(page.engine, parts.section.layoutId, parts.lines[index]!);
  const describe = await shareDescribe(LINE);
  // Changes the shared describe in place, so that `removeLine` meets the change, too. It has to be
  // set back below, or later users of the same describe would find lines that can't be deleted.
  Object.assign(describe, { deletable: false });
  await remove(added);
  await expect(remove(0)).rejects.toContain("Only the office");
  Object.assign(describe, { deletable: true });
  expect(parts.lines.map(({ Id }) => Id)).toEqual(before);
  page.cancel();
});

it("shows what was changed in a line also in a section to which the line has come only since", async () => {
  technician.device.run("UPDATE SFProcessComponent SET expression_id = ''");
  const page = await technician.open("WO_EDIT", "a0W000000000012EAA");
  const product = { key: "01t000000000001AAA", value: "Pump" };
  const line = await page.grid("Parts").add({ ZAVAZ__Product__c: product, ZAVAZ__Actual_Quantity2__c: 2 });
  await page.save(CONFIRMED);
  // The page now holds 17 while the device has 2. The notice of a change must not bring the 2
  // back, and Labour, which did not have the line when it was added, must show 17 as well.
  page.grid("Parts").edit(line, { ZAVAZ__Actual_Quantity2__c: 17 });
  page.engine.notifyDataChange({ recordId: page.engine.recordId });
  await wait(100); // nothing is reloaded while the technician is working
  await page.save(CONFIRMED);
  const { Id } = page.grid("Parts").lines[line]!;
  expect(page.grid("Labour").lines.find((each) => each.Id === Id)).toMatchObject({ ZAVAZ__Actual_Quantity2__c: 17 });
  page.cancel();
  await configure([]);
});

it.each([
  ["WO_EDIT", "a0W000000000005EAA"],
  ["WO_PRICE", "a0W000000000012EAA"], // doesn't show it
])("knows a record type by the name that mappings have for it, in %s", async (process, order) => {
  const page = await technician.open(process, order);
  const root = page.engine.getPageMetaData()!;
  // Gives the record type's name as its key, where the stored row must have the id. WO_PRICE
  // doesn't show the field, yet the binding hash has an entry for it that can be set.
  root.getBindingHash()["RecordTypeId"]!.setValue({ key: "Installation", value: "Installation" });
  expect(root.getHeaderMetaModel().getCurrentRecordTypeInfo()?.fixedName).toBe("Installation");
  await save(page);
  const stored = technician.device.read(`SELECT RecordTypeId FROM ${ORDER} WHERE Id = '${order}'`);
  expect(stored).toEqual([{ RecordTypeId: "012000000000002AAA" }]);
});

it("puts no place into itself, nor into one of its parts", async () => {
  const [hall, room] = ["a0S000000000003EAA", "a0S000000000004EAA"];
  const put = async (place: string, parent: string) => {
    const page = await technician.open("LOC_EDIT", place);
    page.type("ZAVAZ__Parent__c", { key: parent, value: "Hall" });
    const { error } = (await page.save(CONFIRMED)) as SaveState;
    page.close();
    return error;
  };
  // Has to come first: only with the room inside the hall does putting the hall into the room
  // close a loop of two, beside the loop of one when the hall is put into itself.
  expect(await put(room, hall)).toBeUndefined();
  for (const parent of [hall, room]) expect(await put(hall, parent)).toContain("can't belong to itself");
  const places = `SELECT Id FROM ZAVAZ__Site__c WHERE ZAVAZ__Parent__c IN ('${hall}', '${room}')`;
  expect(technician.device.read(places)).toEqual([{ Id: room }]);
});

it("keeps what was typed when a page is saved twice at once while a sync runs", async () => {
  const page = await technician.open("WO_EDIT", WORK_ORDER);
  page.type("ZAVAZ__City__c", "Eutin");
  // Both saves see a running sync, and the second starts before the first has ended. The mock is
  // removed before the save and the sync that are to succeed.
  const isRunning = vi.spyOn(technician.device.manager, "getIsRunning").mockReturnValue(true);
  await Promise.all([page.save(CONFIRMED), page.save(CONFIRMED)]);
  isRunning.mockRestore();
  // Read before the next save, to show that the page itself has kept the text, whatever became of
  // the two saves.
  const shown = page.editors.get("ZAVAZ__City__c")!.value;
  await save(page);
  const city = `SELECT ZAVAZ__City__c AS city FROM ${ORDER} WHERE Id = '${WORK_ORDER}'`;
  expect(await technician.sync()).toBe(true);
  expect([shown, technician.device.read(city)]).toEqual(["Eutin", [{ city: "Eutin" }]]);
});

it("looks for what goes with the name of another field's record, whatever the page shows of that", async () => {
  technician.device.run("INSERT INTO Contact (Id, Name) VALUES ('003000000000777AAA', 'Northfield Dairy')");
  const page = await technician.open("WO_EDIT", WORK_ORDER);
  // The page shows `Kiel` for a company whose record has another name. The contact lookup, which
  // is set below to search by `Name`, finds the new contact only with the name from the company's
  // record.
  page.type("ZAVAZ__Company__c", { key: "001000000000001AAA", value: "Kiel" });
  const contact = page.editors.get("ZAVAZ__Contact__c")!.compositionMetamodel as DPXPageReferenceField;
  setPackageField((contact.getData() as LayoutField).fieldDetail, "Lookup_Query_Field__c", "Name");
  const lookup = contact.getLookupModel();
  // `invoke` reports through a handler, so the promise holds the test until the results are there.
  await new Promise<void>((handler) =>
    lookup.invoke({ callType: "DATA", bOverrideRelatedLookup: false }, { handler: () => handler() }),
  );
  expect(lookup.getResultData()).toMatchObject([{ Name: "Northfield Dairy" }]);
  page.cancel();
});

it("keeps the beginning that a page shows when only the end is changed, where the office has moved the visit since", async () => {
  const office = await Office.open(org);
  const [EVENT, Id, start, end] = [
    "ZAVAZ__KLOR_Event__c",
    "a0E000000000002EAA",
    "ZAVAZ__StartDateTime__c",
    "ZAVAZ__EndDateTime__c",
  ];
  const readTimes = () =>
    technician.device.read<Record<"start" | "end", string>>(
      `SELECT ${start} AS 'start', ${end} AS 'end' FROM ${EVENT} WHERE Id = '${Id}'`,
    )[0]!;
  const planned = readTimes();
  // Relies on an end at the full hour: 16:00:00 would become 16:30:00.
  const longer = planned.end.replace(":00:00", ":30:00");
  const page = await technician.open("KLOREVT_004", Id);
  page.type(end, longer);
  const day = planned.end.slice(0, 10);
  await office.change(EVENT, { Id, [start]: `${day}T20:00:00Z`, [end]: `${day}T21:00:00Z` });
  expect(await technician.sync()).toBe(true);
  await save(page);
  // Saving the changed end alone would put it beside the office's start at 20:00. The start that
  // the page shows is therefore stored along with it, and the event is listed as a conflict.
  expect(readTimes()).toEqual({ start: planned.start, end: longer });
  expect(technician.device.read("SELECT Id FROM ClientSyncConflict")).toEqual([{ Id }]);
});

it("saves an event that was moved on a page with a length in place of an end, which the office's rules ask for", async () => {
  technician.device.run(
    `UPDATE SFPageLayout SET page_data = replace(page_data, '"EndDateTime"', '"DurationInMinutes"')`,
  );
  // Registered before the page is opened, so that it also runs when something below fails.
  onTestFinished(() => configure([]));
  const page = await technician.open("EVT_004", "00U000000000004EAA");
  page.type("StartDateTime", "2031-06-16 14:00:00");
  await save(page);
  const ends = "SELECT EndDateTime AS 'end' FROM Event WHERE StartDateTime = '2031-06-16 14:00:00'";
  // Only the start was typed, so the end follows from the event's length: 14:00 and 15 minutes.
  expect(technician.device.read(ends)).toEqual([{ end: "2031-06-16 14:15:00" }]);
});

it.each([
  { process: "EVT_001", start: "StartDateTime", end: "EndDateTime" },
  { process: "KLOREVT_001", start: "ZAVAZ__StartDateTime__c", end: "ZAVAZ__EndDateTime__c" },
  // a whole-day event, until it gets times
  { process: "EVT_004", id: "00U000000000006EAA", start: "StartDateTime", end: "EndDateTime" },
])("lets no event end before it begins, also where the office has no rule for it: $process", async (example) => {
  // With the office's rule gone, the message has to come from a check that doesn't depend on it.
  technician.device.run(`DELETE FROM SFBusinessRule WHERE Id = 'BR_${example.process}'`);
  const page = await technician.open(example.process, example.id);
  page.type(example.start, "2031-06-16 14:00:00");
  page.type(example.end, "2031-06-16 04:00:00");
  // `CONFIRMED` doesn't get the save past this check: 04:00 on the same day is ten hours before
  // the start.
  expect(await page.save(CONFIRMED)).toMatchObject({ messages: ["End time cannot be before start time."] });
  page.cancel();
});

it("gives a new event another end than its mapping says where it begins later, and its page shows no end", async () => {
  // The mapped end is 09:00, five hours before the beginning typed below, and the changed page has
  // no end field that would show it. The event must be stored with an end one hour after its
  // beginning instead, at 15:00.
  const end = { object_mapping_id: "PLANNED", target_field_name: "EndDateTime", mapping_value: "2031-06-17 09:00:00" };
  technician.device.run(insertInto("SFObjectMappingComponent", end));
  technician.device.run("UPDATE SFProcessComponent SET value_mapping_id = 'PLANNED' WHERE Id = 'C_EVT_001'");
  technician.device.run(
    `UPDATE SFPageLayout SET page_data = replace(page_data, '"EndDateTime"', '"DurationInMinutes"')`,
  );
  // Cached copies could hide the layout and the mapping that were just written.
  technician.device.run("DELETE FROM ClientCache WHERE key LIKE 'PURGE_ON_CONFIG_SYNC.%'");
  onTestFinished(() => configure([]));
  const page = await technician.open("EVT_001");
  page.type("Subject", "Inspection");
  page.type("StartDateTime", "2031-06-17 14:00:00");
  await save(page);
  const ends = "SELECT EndDateTime AS 'end' FROM Event WHERE StartDateTime = '2031-06-17 14:00:00'";
  expect(technician.device.read(ends)).toEqual([{ end: "2031-06-17 15:00:00" }]);
});
