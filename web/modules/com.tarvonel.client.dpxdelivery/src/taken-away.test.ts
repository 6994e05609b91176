/*
 * Tests that nothing a technician has typed gets lost unnoticed when the office takes away a
 * field, a section, a page, a record or a right. A typical test types, writes the draft, changes
 * the device's tables or the org's data, restarts or configures, and opens the page again. Input
 * that still has a place must be shown or saved; the rest must be quoted in a message. Messages of
 * an open page arrive in `technician.messages`, those about pages that can't be opened go through
 * `KLOR.Msg.alert`. The configuration is shared, so tests restore it and drop leftover drafts.
 */
import { expect, it, onTestFinished, vi } from "vitest";
import { Event } from "#lib/api";
import { KLOR } from "#lib/utils";
import { init as initPricing } from "#modules/com.tarvonel.client.offline.dpx.app.utils/src/pricingdefinition";
import { ANSWER_INPUT } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/fields/checklist-answers";
import { Draft } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/draft";
import { insertInto } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { currentIdOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";
import { Office } from "#modules/com.tarvonel.client.sync/src/testing/office";
import { findObject } from "#org/crm/objects";
import { readData } from "#org/data-files";
import { tellOfClosedPages, watchClosedPages } from "./screens/edit/closed-pages.ts";
import type { OpenPage } from "./testing/open-page.ts";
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
  writeDraft,
} from "./testing/org-and-technician.ts";

it("saves what was typed in lines before the power went, also where the office has taken their section off the page since", async () => {
  const page = await technician.open("WO_EDIT", WORK_ORDER);
  const [edited, removed] = page.grid("Parts").lines.map(({ Id }) => Id!);
  page.grid("Parts").edit(0, { ZAVAZ__Actual_Quantity2__c: 17 });
  await page.grid("Parts").remove(1);
  await page.grid("Parts").add({ ZAVAZ__Actual_Quantity2__c: 18 });
  writeDraft(page);
  // The cached layouts have to go as well, or the page could still be built with its sections.
  technician.device.run("DELETE FROM ClientCache WHERE key LIKE 'PURGE_ON_CONFIG_SYNC.%'");
  technician.device.run("DELETE FROM SFProcessComponent WHERE component_type = 'TARGETCHILD'");
  technician.device.run("UPDATE SFPageLayout SET page_data = json_set(page_data, '$.details', json('[]'))");
  await technician.restart();
  const again = await technician.open("WO_EDIT", WORK_ORDER);
  // There is no section left to show the lines in, yet no message either, because the draft's
  // lines can still be saved.
  expect([again.grids.size, technician.messages]).toEqual([0, []]);
  await save(again);
  const lines = `SELECT Id, ZAVAZ__Actual_Quantity2__c AS quantity FROM ${LINE} WHERE ZAVAZ__Service_Order__c = '${WORK_ORDER}'`;
  const stored = technician.device.read<{ Id: string; quantity: number }>(lines);
  // The quantity comes from the draft alone, since the page has no grid that could have supplied
  // it.
  expect(stored.find(({ Id }) => Id === edited)).toMatchObject({ quantity: 17 });
  expect(stored.filter(({ Id, quantity }) => Id === removed || quantity === 18)).toHaveLength(1);
  await configure([]);
});

it("shows lines that were edited before the power went, also where the office has given the page another layout since", async () => {
  const quantities = (page: OpenPage) =>
    page.grid("Parts").lines.map((line) => Number(line["ZAVAZ__Actual_Quantity2__c"]));
  const page = await technician.open("WO_EDIT", WORK_ORDER);
  await page.grid("Parts").remove(1);
  page.grid("Parts").edit(0, { ZAVAZ__Actual_Quantity2__c: 17 });
  await page.grid("Parts").add({ ZAVAZ__Actual_Quantity2__c: 18 });
  // Taken after the removal, the edit and the addition, so one comparison covers all three.
  const typed = quantities(page);
  writeDraft(page);
  technician.device.run("DELETE FROM ClientCache WHERE key LIKE 'PURGE_ON_CONFIG_SYNC.%'");
  // The last word of each entry is the column, which serves as target and as source: `UPDATE
  // SFPageLayout SET page_data = replace(page_data, …)`. Both tables must get the same new name,
  // or the section would lose its layout.
  for (const column of ["SFProcessComponent SET layout_id", "SFPageLayout SET page_data"])
    technician.device.run(`UPDATE ${column} = replace(${column.split(" ").at(-1)}, 'DL_WO_EDIT', 'DL_NEW')`);
  await technician.restart();
  const again = await technician.open("WO_EDIT", WORK_ORDER);
  expect([quantities(again), technician.messages]).toEqual([typed, []]);
  again.engine.draft.forget();
  again.cancel();
  await configure([]);
});

it("says what was typed before the power went on a page, or answered in a checklist, that the office has taken away since", async () => {
  await save(await technician.open("WO_EDIT", WORK_ORDER)); // with what the page itself fills in
  const page = await technician.open("WO_EDIT", WORK_ORDER);
  // The angle brackets show that typed text is escaped before it goes into a message.
  page.type("ZAVAZ__City__c", "Ring at <gate 2>");
  page.grid("Parts").edit(0, { ZAVAZ__Actual_Quantity2__c: 99 });
  writeDraft(page);
  // Two shapes of an answer: a choice with key and value, of which the message quotes "Yes", and a
  // plain number.
  const answers = { Q1: { fieldvalue: { key: "Yes", value: "Yes" } }, Q4: 5 };
  new Draft(() => `${ANSWER_INPUT}${WORK_ORDER}.CL_SAFETY`).writeAtOnce(answers);
  technician.device.run("DELETE FROM SFProcess WHERE process_unique_id IN ('WO_EDIT', 'CL_SAFETY')");
  await technician.restart();
  const alert = vi.fn(async (_message: { text: string }) => {});
  Object.assign(KLOR, { Msg: { alert } });
  await tellOfClosedPages();
  // Once told, the drafts are to be deleted. The deletion may finish a little later than the call,
  // hence the polling.
  await expect.poll(() => technician.device.read("SELECT key FROM ClientCache WHERE key LIKE 'DRAFT.%'")).toEqual([]);
  // One message covers the page and the checklist. Its end is fixed by the pattern, so nothing may
  // be listed that was not typed.
  expect(alert.mock.calls).toEqual([
    [{ title: expect.anything(), text: expect.stringMatching(/: "Ring at &lt;gate 2&gt;", "99", "Yes", "5"$/) }],
  ]);
  await configure([]);
});

it("says what was typed before the power went on the page of a record that somebody has deleted", async () => {
  const page = await technician.open("WO_EDIT", WORK_ORDER);
  page.type("ZAVAZ__City__c", "Ring at gate 3");
  writeDraft(page);
  // The whole row is kept, because the test deletes it from the device and has to insert it again
  // for the tests that follow.
  const [row] = technician.device.read<Record<string, string>>(`SELECT * FROM ${ORDER} WHERE Id = '${WORK_ORDER}'`);
  technician.device.run(`DELETE FROM ${ORDER} WHERE Id = '${WORK_ORDER}'`);
  technician.device.run(insertInto("ClientCache", { key: "UNSAVED_WORK", value: '["Edit work order"]' }));
  await technician.restart();
  vi.stubGlobal("removeEventListener", vi.fn());
  const alert = vi.fn(async (_message: { text: string }) => {});
  Object.assign(KLOR, { Msg: { alert } });
  await tellOfClosedPages();
  expect(alert.mock.calls).toMatchObject([[{ text: expect.stringMatching(/deleted.*: .*"Ring at gate 3"/) }]]);
  technician.device.run(insertInto<string>(ORDER, row!));
  // The draft belongs to an order that is now back, and would turn up again on its page.
  technician.device.run("DELETE FROM ClientCache WHERE key LIKE 'DRAFT.%'");
});

it("says what was typed on a page as soon as a new configuration has taken the page away", async () => {
  const alert = vi.fn(async (_message: { text: string }) => {});
  Object.assign(KLOR, { Msg: { alert } });
  watchClosedPages();
  // once at the start, and again once the office's texts are loaded
  for (let times = 0; times < 2; times++)
    KLOR.getClient().triggerEvent(new Event("CONSOLE_APPS_REGISTERED", technician));
  const page = await technician.open("WO_CREATE", WORK_ORDER);
  page.type("ZAVAZ__Problem_Description__c", "Ring at gate 4");
  writeDraft(page);
  // With the page closed, only the draft still holds the text when the configuration changes.
  page.close();
  const { processes } = readData<{ processes: Record<string, unknown> }>("configuration/processes");
  const { WO_CREATE } = processes;
  // Removed from the org's data itself, so that `configure` delivers a configuration without this
  // page. It is put back right afterwards, and the last `configure` returns it to the device.
  delete processes["WO_CREATE"];
  await configure([]);
  Object.assign(processes, { WO_CREATE });
  await expect
    .poll(() => alert.mock.calls)
    .toMatchObject([[{ text: expect.stringMatching(/taken away.*"Ring at gate 4"/) }]]);
  await configure([]);
  // A further configuration must not tell of the same text a second time.
  expect(alert).toHaveBeenCalledOnce();
});

it("says what was typed before the power went on a page that the office has closed by canceling its order", async () => {
  const page = await technician.open("WO_EDIT", WORK_ORDER);
  page.type("ZAVAZ__City__c", "Ring at <gate 3>");
  writeDraft(page);
  await technician.restart();
  // Changes the device's row directly, as if a sync had brought the new status.
  const setStatus = (status: string) =>
    technician.device.run(`UPDATE ${ORDER} SET ZAVAZ__Order_Status__c = '${status}' WHERE Id = '${WORK_ORDER}'`);
  setStatus("Canceled");
  await technician.open("WO_EDIT", WORK_ORDER);
  expect(technician.messages).toMatchObject([{ text: expect.stringMatching(/canceled.*: "Ring at &lt;gate 3&gt;"$/) }]);
  technician.confirm();
  // The message hasn't used up the draft: once the order is open again, the text is back in its
  // field, unescaped.
  setStatus("Open");
  const again = await technician.open("WO_EDIT", WORK_ORDER);
  expect(again.valueOf("ZAVAZ__City__c")).toBe("Ring at <gate 3>");
  again.engine.draft.forget();
  again.cancel();
});

it("says what was typed in a field that the office has renamed before the page was saved, and not what it fills unseen", async () => {
  // Lets the mappings fill a field that the technician doesn't see. Its value must not be quoted
  // as typed.
  technician.device.run(`INSERT INTO SFObjectMappingComponent (object_mapping_id, target_field_name, mapping_value)
    SELECT object_mapping_id, 'ZAVAZ__Hidden__c', 'Not typed' FROM SFProcessComponent WHERE object_mapping_id <> ''`);
  for (const process of ["WO_EDIT", "WO_FOLLOWUP"]) {
    const page = await technician.open(process, WORK_ORDER);
    page.type("ZAVAZ__City__c", "Bad Schwartau <3");
    writeDraft(page);
    page.close();
    const renamed = "replace(value, 'ZAVAZ__City__c', 'ZAVAZ__Town__c')"; // City was Town then
    // Renames the field in the stored draft instead of in the configuration. To the page this
    // looks as if the field had been called Town when the draft was written.
    technician.device.run(`UPDATE ClientCache SET value = ${renamed} WHERE key LIKE 'DRAFT.%'`);
    const again = await technician.open(process, WORK_ORDER);
    // The pattern allows exactly one quoted text between the colon and the end, which rules out
    // "Not typed".
    expect(technician.messages).toMatchObject([{ text: expect.stringMatching(/: "Bad Schwartau &lt;3"$/) }]);
    technician.confirm();
    again.engine.draft.forget();
    again.cancel();
  }
});

// `change` works within `flatMap`: an empty array drops the field, an object replaces it. The
// typed text has 16 characters and doesn't fit into 10.
it.each([
  ["hides", () => []],
  ["shortens", (field: object) => ({ ...field, length: 10 })],
])("says what was typed in a field that the office %s while the page is open", async (_, change) => {
  await save(await technician.open("WO_EDIT", WORK_ORDER)); // with what the page itself fills in
  const page = await technician.open("WO_EDIT", WORK_ORDER);
  page.type("ZAVAZ__City__c", "Ring at <gate 2>");
  // This field stays as it is, so its text must be saved without being mentioned.
  page.type("ZAVAZ__Zip__c", "23683");
  const { technician: connection } = technician.device;
  const { get } = connection;
  // Alters only the org's description of the order object on its way to the device; other answers
  // pass unchanged. The page stays open meanwhile and learns of the change when it is saved.
  connection.get = async (path) => {
    const answer = await get<never>(path);
    if (!path.endsWith(`${ORDER}/describe`)) return answer;
    const { fields, ...others } = answer.body as { fields: { name: string }[] };
    const changed = fields.flatMap((field) => (field.name === "ZAVAZ__City__c" ? change(field) : field));
    return { ...answer, body: { ...others, fields: changed } as never };
  };
  await configure([]);
  connection.get = get;
  await save(page);
  expect(technician.messages).toMatchObject([{ text: expect.stringMatching(/: "Ring at &lt;gate 2&gt;"$/) }]);
  technician.confirm();
  await configure([]);
});

it("says which text of a line has become too long when an unsaved page is opened again", async () => {
  const page = await technician.open("WO_EDIT", WORK_ORDER);
  const line = await page.grid("Labour").add({ ZAVAZ__Work_Description__c: "Needle sticks" });
  writeDraft(page);
  page.close();
  const field = findObject(LINE)!.field("ZAVAZ__Work_Description__c")!;
  const { length } = field;
  // "Needle sticks" has 13 characters and no longer fits.
  field.length = 10;
  await configure([]);
  const again = await technician.open("WO_EDIT", WORK_ORDER);
  // The page still shows the full text, so that the technician can shorten it. The message only
  // warns.
  expect(again.grid("Labour").lines[line]).toMatchObject({ ZAVAZ__Work_Description__c: "Needle sticks" });
  expect(technician.messages).toMatchObject([{ text: expect.stringMatching(/shortened.*: "Needle sticks"$/) }]);
  technician.confirm();
  again.engine.draft.forget();
  again.cancel();
  field.length = length;
  await configure([]);
});

it("saves an order whose lines the office hides, says which of their changes are lost, and leaves sums over them alone", async () => {
  expect(await technician.sync()).toBe(true); // while a line waits for upload, the device keeps hidden ones
  const order = `SELECT ZAVAZ__City__c AS city, ZAVAZ__Estimated_Total__c AS total FROM ${ORDER} WHERE Id = '${WORK_ORDER}'`;
  const open = async (city: string) => {
    const page = await technician.open("WO_EDIT", WORK_ORDER);
    page.type("ZAVAZ__City__c", city);
    return page;
  };
  await save(await open("Bosau"));
  const [before] = technician.device.read<{ total: number }>(order);
  expect(before!.total).toBeGreaterThan(0);
  // Opened while the lines can still be read, and saved after they are hidden. The page below is
  // opened without any lines; neither may turn the sum into 0.
  const untouched = await open("Preetz");
  await configure([{ kind: "forbidden", on: LINE }]);
  await save(untouched);
  expect(technician.device.read(order)).toEqual([{ city: "Preetz", total: before!.total }]);
  await save(await open("Lensahn")); // which has no lines at all
  expect(technician.device.read(order)).toEqual([{ city: "Lensahn", total: before!.total }]);

  await configure([]);
  const page = await open("Neustadt");
  page.grid("Parts").edit(0, { ZAVAZ__Actual_Quantity2__c: 70 });
  await configure([{ kind: "forbidden", on: LINE }]);
  // The complaint names the section and the number of the line whose change is lost, here the
  // first of the parts.
  expect(await page.save(CONFIRMED)).toMatchObject({
    error: expect.stringMatching(/^Not everything.*\nParts 1 [^\n]*$/),
  });
  page.cancel();
  // The order itself is saved in spite of the error, and the quantity of 70 leaves no trace in the
  // sum.
  expect(technician.device.read(order)).toEqual([{ city: "Neustadt", total: before!.total }]);
  await configure([]);
});

it("leaves the sum of an order alone while the office's page doesn't say which lines belong to it", async () => {
  const sum = `SELECT ZAVAZ__Estimated_Total__c FROM ${ORDER} WHERE Id = '${WORK_ORDER}'`;
  const before = technician.device.read(sum);
  // A sum of 0 would prove nothing, since adding up no lines gives 0, too.
  expect(before).not.toEqual([{ ZAVAZ__Estimated_Total__c: 0 }]);
  // The sections now name another field as the link to their order, so the page can't tell which
  // lines to add up.
  technician.device.run("UPDATE SFProcessComponent SET parent_column = 'Order__c' WHERE Id LIKE 'C_WO_EDIT_%'");
  technician.device.run("DELETE FROM ClientCache WHERE key LIKE 'PURGE_ON_CONFIG_SYNC.%'");
  await technician.restart();
  const page = await technician.open("WO_EDIT", WORK_ORDER);
  page.type("ZAVAZ__City__c", "Grube");
  await save(page);
  expect(await technician.sync()).toBe(true);
  expect([technician.device.read(sum), await technician.askOrg(sum)]).toEqual([before, before]);
  await configure([]);
});

it("takes no changes and no new lines where the technician may only read", async () => {
  const { readOnly } = readData<{ Technician: { readOnly: string[] } }>("rights").Technician;
  /** Returns whether the customer's phone number and the order's city can be changed, and parts can be added. */
  const look = async () => {
    const customer = await technician.open("ACCOUNT_EDIT", "001000000000001AAA");
    const order = await technician.open("WO_EDIT", WORK_ORDER);
    const isClosed = (page: OpenPage, field: string) => page.editors.get(field)!.compositionMetamodel.readOnly;
    const { allowNewLines } = order.grid("Parts").section;
    // Both pages are closed before the rights change, so the next look has to build them anew.
    for (const page of [customer, order]) page.close();
    return [!isClosed(customer, "Phone"), !isClosed(order, "ZAVAZ__City__c"), allowNewLines];
  };
  expect(await look()).toEqual([true, true, true]);
  readOnly.push("Account", LINE);
  await configure([]);
  expect(await look()).toEqual([false, true, false]);
  // Takes away just the two entries that were added and leaves those that the list had before.
  readOnly.splice(-2);
  await configure([]);
});

it("takes changes of what the technician may only make until the org has it, and then writes nothing back by itself", async () => {
  const { final } = readData<{ Technician: { final: string[] } }>("rights").Technician;
  onTestFinished(() => void final.splice(0));
  final.push("Account", LINE);
  expect(await technician.sync("CONFIG")).toBe(true);
  const customer = await technician.open("ACCOUNT_EDIT", "001000000000001AAA");
  expect(customer.editors.get("Phone")!.compositionMetamodel.readOnly).toBe(true);
  customer.close();

  const page = await technician.open("WO_EDIT", "a0W000000000006EAA");
  const grid = page.grid("Parts");
  /** Changes the quantity, and returns whether the page allowed it. */
  const order = (line: number, quantity: number) => {
    grid.openLine(line);
    const editor = grid.editors.get("ZAVAZ__Actual_Quantity2__c")!;
    const isOpen = !editor.compositionMetamodel.readOnly;
    editor.change(quantity);
    grid.confirmLine();
    return isOpen;
  };
  const added = await grid.add({ ZAVAZ__Product__c: { key: "01t000000000001AAA", value: "Pump" } });
  await page.save(CONFIRMED);
  // The line is saved on the device but not yet in the org, so it may still be changed. The sync
  // below ends that, and the next attempt finds the field closed.
  expect(order(added, 4)).toBe(true);
  await page.save(CONFIRMED);
  expect(await technician.sync()).toBe(true);
  expect(order(added, 5)).toBe(false);
  // The page still has the Id from before the upload, while the office needs the one that the org
  // has given.
  const Id = currentIdOf(grid.lines[added]!.Id)!;
  await (await Office.open(org)).change(LINE, { Id, ZAVAZ__Actual_Quantity2__c: 101 }); // more than a rule allows
  expect(await technician.sync()).toBe(true);
  // The page was opened before the office's 101 arrived. Saving it must neither correct that
  // number nor send the closed line.
  await save(page);
  initPricing();
  const priced = await technician.open("WO_PRICE", "a0W000000000006EAA");
  await priced.press("Get Price");
  expect(technician.messages).toMatchObject([{ text: expect.stringMatching(/^Only the office can change/) }]);
  await save(priced);
  technician.messages = [];
  expect(await technician.sync()).toBe(true);
  // Nothing that the org would have refused may have been sent, although a page with worked-out
  // prices was saved.
  expect(logged()).toEqual([]);
  final.splice(0);
  expect(await technician.sync("CONFIG")).toBe(true);
});

it("makes nothing out of an order that the technician may only change, and says so before anything is typed", async () => {
  const { given } = readData<{ Technician: { given: string[] } }>("rights").Technician;
  // Returns the messages and the number of parts. `splice` empties the list, so the next call
  // reports only its own; the number is undefined if the page has no such grid.
  const open = async (process: string) => {
    const page = await technician.open(process, "a0W000000000003EAA");
    const lines = page.grids.get("Parts")?.lines.length;
    page.close();
    return [technician.messages.splice(0).map(({ text }) => text), lines];
  };
  onTestFinished(() => void given.splice(0));
  given.push(LINE);
  expect(await technician.sync("CONFIG")).toBe(true);
  // Without the right to add lines, the new order can still be made, but it starts with none.
  expect(await open("WO_FOLLOWUP")).toEqual([[], 0]);
  expect(await open("WO_REORDER")).toEqual([[], 0]);
  given.push(ORDER);
  expect(await technician.sync("CONFIG")).toBe(true);
  // Now the order itself can't be added. The message comes on opening, and there is no grid to
  // type into.
  expect(await open("WO_FOLLOWUP")).toEqual([["Only the office can add this."], undefined]);
  given.splice(0);
  expect(await technician.sync("CONFIG")).toBe(true);
});

it("tells who comes back to the page of an order that the office has taken away, and nobody who saves its customer", async () => {
  const { engine } = await technician.open("WO_VIEW", WORK_ORDER);
  const [Id] = technician.device
    .read<{ id: string }>(`SELECT ZAVAZ__Company__c AS id FROM ${ORDER} WHERE Id = '${WORK_ORDER}'`)
    .map(({ id }) => id);
  const rename = (from: string, to: string) =>
    technician.device.run(`UPDATE ${ORDER} SET Id = '${to}' WHERE Id = '${from}'`);
  // Under another Id the order can no longer be found by the open page, as if it had been taken
  // off the device.
  rename(WORK_ORDER, "elsewhere");
  onTestFinished(() => void rename("elsewhere", WORK_ORDER));
  // Lets the test wait for the readings that the two calls below start, since neither of them
  // returns a promise that it could await.
  const reading = vi.spyOn(engine, "processPageData");
  const customer = await technician.open("ACCOUNT_EDIT", Id!);
  engine.appDataHasBeenUpdated({ type: "EDIT", engine: customer.engine, changedData: [{ Id: Id! }] });
  customer.cancel();
  // The first reading must be over before the messages are checked, or a late one would go
  // unnoticed.
  await reading.mock.results[0]!.value;
  expect(technician.messages).toEqual([]);
  // This time the change concerns the order itself, so the technician has to hear that it is gone.
  engine.notifyDataChange({ recordId: WORK_ORDER });
  await reading.mock.results[1]!.value;
  expect(technician.messages.splice(0)).toMatchObject([{ text: "This record is not on the device" }]);
});
