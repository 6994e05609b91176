// takes a minute or more
import { setTimeout as wait } from "node:timers/promises";
import { afterAll, beforeAll, expect, it, onTestFinished, vi } from "vitest";
import { Event } from "#lib/api";
import { DatetimeUtil } from "#lib/datetimeutils";
import { KLOR, setPackageField } from "#lib/utils";
import { sqlLiteral } from "#lib/utils/sql-literal";
import { Operation, type RequestData, request } from "#modules/com.tarvonel.client.mvc/src/api";
import { init as initPricing } from "#modules/com.tarvonel.client.offline.dpx.app.utils/src/pricingdefinition";
import type { LayoutField, SaveState } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import { Data, SyncData } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { ANSWER_INPUT } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/fields/checklist-answers";
import { Draft } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/draft";
import { shareDescribe } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/describes";
import { insertInto } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { currentIdOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";
import { Office } from "#modules/com.tarvonel.client.sync/src/testing/office";
import { findObject } from "#org/crm/objects";
import { passSeconds } from "#org/crm/times";
import { readData } from "#org/data-files";
import { type Org, startOrg } from "#org/org";
import { Refusal } from "#org/refusal";
import type { PageSave } from "./commands/save-target-record.ts";
import { DeliveryEngineImpl, type DPXPageReferenceField, unsavedInputOf } from "./engine.ts";
import { tellOfClosedPages, watchClosedPages } from "./screens/edit/closed-pages.ts";
import { linesOf, removeLine } from "./screens/edit/remove-line.ts";
import type { OpenPage } from "./testing/open-page.ts";
import { Technician } from "./testing/technician.ts";

/**
 * This name has two uses. It is the table of the orders, and it is also the lookup field on a line
 * that holds the id of its order, so `record[ORDER]` on a line and `WHERE ${ORDER} = '...'` in a
 * query on LINE both mean the parent order.
 */
const ORDER = "ZAVAZ__Service_Order__c";
const LINE = "ZAVAZ__Service_Order_Line__c";
const SNIPPET = "ZAVAZ__Code_Snippet__c";
/**
 * Many tests work on this one order and leave their changes in it. The tests therefore run as a
 * sequence: a new or moved test that saves it changes the quantities, city and totals from which
 * the later ones begin.
 */
const WORK_ORDER = "a0W000000000001EAA";

let org: Org;
/**
 * One technician, and so one device database, serves the whole sequence. `restart()` works on this
 * same object, which is why rows that a test writes to the device are still there after the power
 * cut and in the tests that follow.
 */
let technician: Technician;

// The org has to be up first, because `Technician.start` signs in to it and waits for the first
// sync. When this is done, configuration and records are on the device, and the tests can read
// them with plain SQL.
beforeAll(async () => {
  org = await startOrg();
  technician = await Technician.start(org);
});
// The technician stops before the org does. `stop()` first cuts the power, which destroys the
// engines that are still open, and then stops the device, so nothing on the device is left working
// against an org that has gone.
afterAll(async () => {
  await technician.stop();
  await org.stop();
});

/**
 * With these flags a save goes on past warnings that a technician could confirm. They don't get it
 * past errors: an event that ends before it begins is still answered with `messages`, as the test
 * near the end shows.
 */
const CONFIRMED = { confirmed: true, fieldValidatioConfirmed: true };

/**
 * Saves a page that is expected to go through, and cancels it afterwards. Tests that want to go on
 * with the same page, or that expect the save to fail, call `page.save(CONFIRMED)` themselves,
 * because after this function the page is finished.
 */
async function save(page: OpenPage): Promise<SaveState> {
  // A save reports trouble in its result and not by throwing: `stoppedBy` if something held it up,
  // `error` if something could not be stored. Both have to be checked here, or a test would go on
  // as if its input had been stored.
  const outcome = await page.save(CONFIRMED);
  expect(outcome).not.toHaveProperty("stoppedBy");
  expect(outcome).not.toHaveProperty("error");
  page.cancel();
  // this snippet needs a module that only some tests load
  technician.messages = technician.messages.filter(({ text }) => !text?.endsWith("Price anew"));
  return outcome as SaveState;
}

/**
 * Reads the total from the device's own copy of the order. The alias gives rows of the form `{
 * total: 78 }`, so that tests can compare them directly or take the number out for a calculation.
 */
const total = `SELECT ZAVAZ__Estimated_Total__c AS total FROM ${ORDER} WHERE Id = '${WORK_ORDER}'`;
/**
 * Gives what still waits for upload, read anew at each call. An empty list after a sync is how the
 * tests see that the device has nothing left to send, which a sync that returned true does not
 * show by itself.
 */
const logged = () => technician.device.read<{ Id: string; new_values: string }>("SELECT * FROM ClientSyncLog");

// This has to stay the first test that saves something. It ends by looking at the whole log, so
// changes that another test had left waiting would turn up among the fields that untouched pages
// are allowed to write.
it("opens every record in every process that edits it, and saves nothing but what formulas say anew", async () => {
  const processes = technician.device.read<{ id: string; object: string }>(
    `SELECT process_unique_id AS id, object_name AS object FROM SFProcess JOIN SFProcessComponent USING (process_id)
     WHERE component_type = 'TARGET' AND process_type IN ('VIEW RECORD', 'STANDALONE EDIT')`,
  );
  // Without this lower limit the test would also pass if the query found no processes at all,
  // because the loops below would then have nothing to open.
  expect(processes.length).toBeGreaterThan(15);
  for (const { id, object } of processes) {
    for (const { Id } of technician.device.read<{ Id: string }>(`SELECT Id FROM \`${object}\` LIMIT 20`)) {
      const page = await technician.open(id, Id);
      const [message] = technician.messages;
      // `messages` collects until a test empties it. Emptying it for each record ties the message
      // read above to the page just opened, and keeps it out of the next round.
      technician.messages = [];
      // Two kinds of message are accepted here, and a page that shows one of them is not saved.
      // The process id is compared along with the text so that a failure names the process that
      // has shown an unexpected message.
      if (message)
        expect([id, message.text]).toEqual([expect.anything(), expect.stringMatching(/open orders|canceled/)]);
      else if (!page.engine.getPageMetaData()!.isDisplayOnly) await save(page);
      page.close();
    }
  }
  // `new_values` holds the changed fields of one log entry as JSON. The keys of all entries are
  // put together without duplicates. As nothing was typed, what remains beside the id has to come
  // from formulas: the total of a line and the total of an order.
  const changed = logged().flatMap(({ new_values }) => Object.keys(JSON.parse(new_values)));
  expect([...new Set(changed)].sort()).toEqual(["Id", "ZAVAZ__Estimated_Line_Total__c", "ZAVAZ__Estimated_Total__c"]);
});

it("opens and saves a page without rules and lines, which some orgs call null", async () => {
  const { device } = technician;
  // The layout is also kept in the cache. That copy has to go first, or the page could be built
  // from the layout as it was before the change below.
  device.run(`DELETE FROM ClientCache WHERE key LIKE '%GetPageLayout_CONTACT_EDIT'`);
  // `json('null')` puts a real JSON null into the layout. The bare text 'null' would be stored as
  // a string of four letters, which is another case than the one meant here.
  device.run(`UPDATE SFPageLayout SET page_data = json_set(page_data, '$.businessRules', json('null'), '$.details', json('null'))
    WHERE page_layout_id = 'PL_CONTACT_EDIT'`);
  const page = await technician.open("CONTACT_EDIT", "003000000000001AAA");
  expect(technician.messages).toEqual([]);
  page.type("Title", "Plant manager");
  expect((await save(page)).data).toMatchObject({ Title: "Plant manager" });
});

// Follows one day's work through to the org: an order is edited, a follow-up order is made from
// it, and another order gets copies of its own lines. Saving in this order matters, because the
// follow-up copies the city and the lines that the first save has stored.
it("takes a technician's work to the org, exactly as it was done", async () => {
  const edited = await technician.open("WO_EDIT", WORK_ORDER);
  edited.type("ZAVAZ__City__c", "Plön");
  const grid = edited.grid("Parts");
  await grid.add({ ZAVAZ__Product__c: { key: "01t000000000001AAA", value: "Pump" }, ZAVAZ__Actual_Quantity2__c: 4 });
  grid.edit(0, { ZAVAZ__Actual_Quantity2__c: 7 });
  await grid.remove(1);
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
  // The follow-up is found as the order with the highest name. That works because it is the one
  // new order of this test: the reorder page adds lines to an order that already exists.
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
  expect(await quantitiesOf(`${parts} = '${WORK_ORDER}'`)).toEqual([7, 1, 4]);
  expect(await quantitiesOf(`${parts} = 'a0W000000000003EAA'`)).toEqual([1, 1]);
  const { Id: followUpId } = (await one("Id", latest))!;
  // The copies are sorted here because the order in which they are made is not what matters.
  // `sort()` without a comparison sorts as text, which is right for these three numbers of one
  // digit.
  expect((await quantitiesOf(`${parts} = '${followUpId}'`)).sort()).toEqual([1, 4, 7]);
});

it("sends a line whose product has more to say than the line has room for", async () => {
  const page = await technician.open("WO_EDIT", "a0W000000000006EAA");
  const grid = page.grid("Parts");
  grid.openLine(await grid.add({ ZAVAZ__Actual_Quantity2__c: 9 }));
  const product = grid.editors.get("ZAVAZ__Product__c")!;
  // The product is set in the open line editor, so its field model is at hand for the next step.
  // The mapping is then run by hand with a description of our own, in place of the one that the
  // product has.
  product.change({ key: "01t000000000001AAA", value: "Pump" });
  const { compositionMetamodel: field } = product;
  field.owner.executeFieldMappings(field as DPXPageReferenceField, { Description: "Dicht 🔧".repeat(40) });
  grid.confirmLine();
  const [line] = page.engine
    .getTargetData()!
    .getData()!
    .getRawValues()
    .details![grid.section.layoutId]!.lines.slice(-1);
  // Written straight into the raw line, past the editors and whatever limits they have. The text
  // is 300 times five characters, so 1500, and 1000 of them are expected at the org.
  line!["ZAVAZ__Billing_Information__c"] = "word ".repeat(300); // as a mapping copies it to where no page shows it
  await save(page);
  expect(await technician.sync()).toBe(true);
  const query = `SELECT ZAVAZ__Work_Description__c, ZAVAZ__Billing_Information__c FROM ${LINE} WHERE ZAVAZ__Actual_Quantity2__c = 9`;
  // "Dicht 🔧" has eight UTF-16 units, as the wrench takes two. 31 repetitions make 248, and "Dicht
  // " brings that to 254. One more wrench would reach 256, so a cut at 255 would fall between its
  // halves. The expected text therefore ends before it, and no half character is sent.
  const text = "Dicht 🔧".repeat(31);
  expect(await technician.askOrg(query)).toEqual([
    { ZAVAZ__Work_Description__c: `${text}Dicht `, ZAVAZ__Billing_Information__c: "word ".repeat(200) },
  ]);
});

it("saves what was typed between a warning and its confirmation, also if the page has read its record anew", async () => {
  const critical = "a0W000000000004EAA";
  const page = await technician.open("WO_EDIT", critical);
  // The listener is set up before the save, because the event comes while the save is running and
  // would otherwise be over before anybody waited for it. The same holds for `DATA_LOADED` a few
  // lines down.
  const stopped = page.hears("DPXDELIVERY.ADV_VALIDATION_ERROR") as Promise<{
    request: { original: { request: PageSave } };
  }>;
  // Saved without CONFIRMED on purpose: this order triggers a warning. The event that reports it
  // carries the request that was stopped, and that request is what a confirmation sends again.
  await page.save();
  const { original } = (await stopped).request;
  const isShown = page.hears("DATA_LOADED");
  page.engine.notifyDataChange({ recordId: critical });
  await isShown;
  page.type("ZAVAZ__City__c", "Husum");
  // The confirmation repeats the request from before the reload and before "Husum" was typed, with
  // nothing but the flag added. The save therefore has to take its values from the page as it is
  // now, and not from what the request knew.
  const confirmed: PageSave = { ...original.request, confirmed: true };
  const { error } = await request(page.engine, "DPXDELIVERY.SAVE_TARGETRECORD", confirmed);
  page.cancel();
  const stored = technician.device.read(`SELECT ZAVAZ__City__c FROM ${ORDER} WHERE Id = '${critical}'`);
  expect([error, stored]).toEqual([undefined, [{ ZAVAZ__City__c: "Husum" }]]);
});

it("makes sums of what a sync has brought while the page was open, and keeps what was changed there", async () => {
  const office = await Office.open(org);
  // like lines created by the office: the totals are empty, and the page fills them in without anybody typing them
  technician.device.run(`UPDATE ${LINE} SET ZAVAZ__Estimated_Line_Total__c = ''`);
  const page = await technician.open("WO_EDIT", WORK_ORDER);
  const grid = page.grid("Parts");
  // The first of the three lines is left for the technician. The office deletes the second and
  // changes the third, so the page holds one line of each kind when the sync comes in.
  const [, deleted, changed] = grid.lines.map(({ Id }) => Id!);
  page.type("ZAVAZ__City__c", "Husum");
  grid.edit(0, { ZAVAZ__Actual_Quantity2__c: 2 });
  await office.change(LINE, { Id: changed!, ZAVAZ__Actual_Quantity2__c: 4, ZAVAZ__Actual_Price2__c: 10 });
  await office.delete(LINE, deleted!);
  await office.change(ORDER, { Id: WORK_ORDER, ZAVAZ__City__c: "Kappeln", ZAVAZ__Zip__c: "24376" });
  expect(await technician.sync()).toBe(true);
  await save(page);
  const fields = "ZAVAZ__City__c, ZAVAZ__Zip__c, ZAVAZ__Estimated_Total__c";
  const stored = technician.device.read(`SELECT ${fields} FROM ${ORDER} WHERE Id = '${WORK_ORDER}'`);
  // The office's line gives 4 × 10 = 40, and the technician's first line with quantity 2 gives the
  // other 25. The deleted line no longer counts. The city is the one typed on the page, while the
  // postal code, which the technician did not touch, is the office's.
  expect(stored).toEqual([{ ZAVAZ__City__c: "Husum", ZAVAZ__Zip__c: "24376", ZAVAZ__Estimated_Total__c: 65 }]);
  const conflicts = technician.device.read("SELECT Id FROM ClientSyncConflict");
  expect(conflicts).toEqual([{ Id: WORK_ORDER }]); // both have typed a city
  // CLIENT_OVERRIDE is the technician's decision for their own value. The next sync carries it
  // out, which also clears the conflict. Tests that cause a conflict end this way or with
  // SERVER_OVERRIDE, because later ones expect an empty conflict table.
  technician.device.run("UPDATE ClientSyncConflict SET override_flag = 'CLIENT_OVERRIDE'");
  expect(await technician.sync()).toBe(true);
});

it.each([
  { chosen: "Oldenburg", city: "Oldenburg", isAsked: true },
  { chosen: undefined, city: "Kappeln", isAsked: false },
])("takes no city back that the office changes while its list is open: %o", async ({ chosen, city, isAsked }) => {
  const office = await Office.open(org);
  const page = await technician.open("WO_EDIT", WORK_ORDER);
  const editor = page.editors.get("ZAVAZ__City__c")!;
  // Stands for a list that is open over the field. While it is, the page reads the record again,
  // so the office's city arrives between the opening of the list and the choice.
  editor.isChoosing = true;
  const { value } = editor;
  await office.change(ORDER, { Id: WORK_ORDER, ZAVAZ__City__c: "Kappeln" });
  expect(await technician.sync()).toBe(true);
  await page.engine.processPageData();
  // Without a choice, the editor gets back the value that it had before the list was opened. That
  // must not count as an input: in the second case the office's "Kappeln" stays and nobody is
  // asked, while "Oldenburg" in the first case is a real change to the same field.
  editor.change(chosen ?? value);
  editor.isChoosing = false;
  page.type("ZAVAZ__Zip__c", "24376");
  await save(page);
  const stored = technician.device.read(`SELECT ZAVAZ__City__c AS city FROM ${ORDER} WHERE Id = '${WORK_ORDER}'`);
  expect([stored, technician.device.read("SELECT Id FROM ClientSyncConflict")]).toEqual([
    [{ city }],
    isAsked ? [{ Id: WORK_ORDER }] : [],
  ]);
  technician.device.run("UPDATE ClientSyncConflict SET override_flag = 'CLIENT_OVERRIDE'");
  expect(await technician.sync()).toBe(true);
});

it("asks nobody where the office changes other fields, however often the open page hears of it", async () => {
  const office = await Office.open(org);
  const page = await technician.open("WO_EDIT", WORK_ORDER);
  page.type("ZAVAZ__City__c", "Eutin");
  // Brings the typed city into the page's model without a save. From here on the page has input of
  // its own that the two rounds below must neither lose nor take for a change by the office.
  page.engine.saveToModel(false);
  for (const street of ["Gate 3", "Gate 4"]) {
    await office.change(ORDER, { Id: WORK_ORDER, ZAVAZ__Street__c: street });
    expect(await technician.sync()).toBe(true);
    // The page takes in the office's street twice, once for each sync. If the second round
    // compared with what the page had at the start, it could take the first street for an input of
    // the technician and ask about it.
    await page.engine.catchUp(); // as before each snippet, and in each save that a rule stops
  }
  await save(page);
  expect(technician.device.read("SELECT Id FROM ClientSyncConflict")).toEqual([]);
  expect(await technician.sync()).toBe(true);
});

it("asks where the technician has gone on with a field on their phone, and not where the org has answered a save", async () => {
  const phone = await Office.open(org, "tech@demo.example");
  const { technician: connection } = technician.device;
  const { post } = connection;
  const notes = "ZAVAZ__Problem_Description__c";
  // Stands between the device and the org. The org gets "Husum" without the blank that was typed,
  // as if it had trimmed the text, so its value differs from the one that the device has sent.
  // Right after that upload, the phone changes the notes of the same order.
  connection.post = async <Reply>(path: string, body?: unknown, headers?: Record<string, string>) => {
    const reply = await post<Reply>(path, String(body).replaceAll("Husum ", "Husum"), headers);
    if (String(body).includes("Husum ")) await phone.change(ORDER, { Id: WORK_ORDER, [notes]: "Ring at the gate" });
    return reply;
  };
  const page = await technician.open("WO_EDIT", WORK_ORDER);
  // Saves but doesn't cancel, because the same page has to live through three saves with syncs
  // between them. It returns the conflicts at that moment, so each step can be checked on its own.
  const type = async (city: string) => {
    page.type("ZAVAZ__City__c", city);
    await page.save(CONFIRMED);
    return technician.device.read("SELECT Id FROM ClientSyncConflict");
  };
  // The difference between "Husum " and "Husum" comes from the org's answer to this device's own
  // save. It is no other person's change, and so the save of "Kiel" that follows must not ask
  // about it.
  expect(await type("Husum ")).toEqual([]);
  expect(await technician.sync()).toBe(true);
  page.type(notes, "The pump leaks");
  expect(await type("Kiel")).toEqual([]);
  expect(await technician.sync()).toBe(true);
  await phone.change(ORDER, { Id: WORK_ORDER, ZAVAZ__City__c: "Plön" });
  expect(await technician.sync()).toBe(true);
  // Now the phone has really changed the city to "Plön" since this page last saved it. The same
  // user has made both changes, but on two devices, and so the technician has to decide.
  expect(await type("Kappeln")).toEqual([{ Id: WORK_ORDER }]);
  page.cancel();
  // The connection is shared by all tests, so its own `post` has to be back in place before the
  // next sync.
  connection.post = post;
  technician.device.run("UPDATE ClientSyncConflict SET override_flag = 'CLIENT_OVERRIDE'");
  expect(await technician.sync()).toBe(true);
});

it("asks where a colleague has put back an earlier value of the technician's, which the page has not shown", async () => {
  const office = await Office.open(org);
  // Changes the city as the office and brings it to the device at once, so that on return both
  // have the same value. The position of its two calls around the opening of the page is what this
  // test is about.
  const bring = async (city: string) => {
    await office.change(ORDER, { Id: WORK_ORDER, ZAVAZ__City__c: city });
    expect(await technician.sync()).toBe(true);
  };
  const first = await technician.open("WO_EDIT", WORK_ORDER);
  first.type("ZAVAZ__City__c", "Husum");
  await save(first);
  expect(await technician.sync()).toBe(true);
  await bring("Plön");
  // This page shows "Plön". Then "Husum" arrives, a value that the technician once saved here. If
  // the save looked for the org's value among the technician's own earlier ones, it would
  // overwrite the colleague's change unasked. What counts is what this page has shown.
  const page = await technician.open("WO_EDIT", WORK_ORDER);
  await bring("Husum");
  page.type("ZAVAZ__City__c", "Kappeln");
  await save(page);
  expect(technician.device.read("SELECT Id FROM ClientSyncConflict")).toEqual([{ Id: WORK_ORDER }]);
  technician.device.run("UPDATE ClientSyncConflict SET override_flag = 'CLIENT_OVERRIDE'");
  expect(await technician.sync()).toBe(true);
});

it("adds up what two have put on one order without seeing each other's work, and asks nobody about the sum", async () => {
  const office = await Office.open(org);
  const forgetLayouts = () => technician.device.run("DELETE FROM ClientCache WHERE key LIKE 'PURGE_ON_CONFIG_SYNC.%'");
  // Adds a formula that can't be worked out to the same rule that adds up the order, for another
  // field. The failure has to stay with that field: the sum in the same rule is still expected to
  // be right.
  technician.device.run(`INSERT INTO SFExpressionComponent (expression_id, sequence, expression_type, source_field_name, formula)
    VALUES ('FU_TOTAL', 'broken', 'Field_Update_Rule', 'ZAVAZ__SLA_Terms__c', '$BROKEN()')`);
  // Layouts and their rules are cached under this prefix. After a direct change to the
  // configuration tables the cache has to go, or the next page would still work with the former
  // rules. The same call follows at the end, when the broken formula is gone.
  forgetLayouts();
  const page = await technician.open("WO_EDIT", WORK_ORDER);
  const others = page.grid("Parts").lines[1]!.Id!;
  page.type("ZAVAZ__City__c", "Flensburg");
  page.grid("Parts").edit(0, { ZAVAZ__Actual_Quantity2__c: 3, ZAVAZ__Actual_Price2__c: 100 });
  await office.change(LINE, { Id: others, ZAVAZ__Actual_Quantity2__c: 2, ZAVAZ__Actual_Price2__c: 7 });
  // The office also writes a total, 77, which fits neither its own line nor the technician's. The
  // sum has to be made anew from the lines, with 3 × 100 and 2 × 7 among them, and no question may
  // come from the two different totals.
  await office.change(ORDER, { Id: WORK_ORDER, ZAVAZ__Estimated_Total__c: 77 });
  await save(page);
  // A second save of the same order, from a page that doesn't have the formulas. The order must
  // still be added up after the sync, although the page that saved it last knows nothing about
  // sums.
  const withoutFormulas = await technician.open("WO_PRICE", WORK_ORDER);
  withoutFormulas.type("ZAVAZ__Is_Entitlement_Performed__c", "true");
  await save(withoutFormulas);
  expect(await technician.sync()).toBe(true);
  expect(technician.device.read("SELECT * FROM ClientSyncConflict")).toEqual([]);
  const prices = `SELECT ZAVAZ__Actual_Quantity2__c * ZAVAZ__Actual_Price2__c AS price FROM ${LINE}
    WHERE ZAVAZ__Line_Type__c = 'Parts' AND ZAVAZ__Service_Order__c = '${WORK_ORDER}'`;
  // The expected sum is worked out from quantities and prices, and not from the stored line
  // totals. It would therefore also show a line whose own total was left behind.
  const sum = technician.device.read<{ price: number }>(prices).reduce((total, { price }) => total + price, 0);
  const q = `SELECT ZAVAZ__City__c, ZAVAZ__Estimated_Total__c FROM ${ORDER} WHERE Id = '${WORK_ORDER}'`;
  const merged = [{ ZAVAZ__City__c: "Flensburg", ZAVAZ__Estimated_Total__c: sum }];
  expect([technician.device.read(q), await technician.askOrg(q)]).toEqual([merged, merged]);
  technician.device.run("DELETE FROM SFExpressionComponent WHERE sequence = 'broken'");
  forgetLayouts();
});

it("adds up nothing anew in an order that another page has completed since, unless others have changed the sum", async () => {
  const Id = "a0W000000000004EAA";
  const page = await technician.open("WO_EDIT", Id);
  page.type("ZAVAZ__City__c", "Malente");
  await save(page);
  const completing = await technician.open("WO_PRICE", Id);
  completing.type("ZAVAZ__Is_Entitlement_Performed__c", "true");
  await save(completing);
  // Changes the prices behind the application's back. If the sync added the order up again, 999
  // would get into the total and it would differ from `before`. As nobody else has changed the
  // sum, it has to stay as it was completed.
  technician.device.run(`UPDATE ${LINE} SET ZAVAZ__Actual_Price2__c = 999 WHERE ZAVAZ__Service_Order__c = '${Id}'`);
  const sum = () => technician.device.read(`SELECT ZAVAZ__Estimated_Total__c FROM ${ORDER} WHERE Id = '${Id}'`);
  const before = sum();
  expect(await technician.sync()).toBe(true);
  expect([sum(), logged()]).toEqual([before, []]);
});

it.each([false, true])(
  "counts a visit on top of those that others have counted, also up to the same number, and asks nobody about it (field merge: %s)",
  async (isMerging) => {
    const office = await Office.open(org);
    technician.device.run(`UPDATE MobileDeviceSettings SET value = '${isMerging}' WHERE setting_id = 'IPAD018_SET016'`);
    const count = "ZAVAZ__Visit_Count__c";
    const q = `SELECT ${count} FROM ${ORDER} WHERE Id = '${WORK_ORDER}'`;
    const here = () => technician.device.read<{ [count]: number }>(q)[0]![count];
    const before = here();
    await save(await technician.open("WO_FOLLOWUP", WORK_ORDER));
    await save(await technician.open("WO_FOLLOWUP", WORK_ORDER));
    // The office counts up to the number that the device already shows. With 4 at the start, two
    // follow-ups make 6 here and the office also writes 6. The values are equal, but each side has
    // counted two visits, so 8 is right: the org's 6 and the two from this device.
    await office.change(ORDER, { Id: WORK_ORDER, [count]: here() });
    passSeconds();
    expect(await technician.sync()).toBe(true);
    // The field was changed on both sides, which for a typed field would be a conflict. Counted
    // steps can be added to one another, so there is nothing to decide.
    expect(technician.device.read("SELECT * FROM ClientSyncConflict")).toEqual([]);
    const counted = [{ [count]: before + 4 }];
    expect([technician.device.read(q), await technician.askOrg(q), logged()]).toEqual([counted, counted, []]);
  },
);

it.each([
  { field: "ZAVAZ__Street__c", isAsked: true },
  { field: "ZAVAZ__Zip__c", isAsked: false },
])(
  "asks before a follow-up order sets what the office has changed in the first since its page was opened: %o",
  async (example) => {
    const { device } = technician;
    // This text ends in the middle of a comparison on purpose. The statement below adds `=
    // process.process_id`, which finds the target component that belongs to the process of the
    // outer query.
    const component = "SELECT Id FROM SFProcessComponent WHERE component_type = 'TARGET' AND process_id";
    device.run(`INSERT INTO SFSourceUpdate (target_process_node, configuration_type, source_field_name, action, display_value)
    SELECT (${component} = process.process_id), 'Source Update', 'ZAVAZ__Street__c', 'Set', 'Followed up'
    FROM SFProcess AS process WHERE process_unique_id = 'WO_FOLLOWUP'`);
    // Removes the row after each of the two cases. Otherwise the second would run with two source
    // updates, and they would also stay for the tests that make follow-up orders later on.
    onTestFinished(() => device.run("DELETE FROM SFSourceUpdate WHERE display_value = 'Followed up'"));
    const page = await technician.open("WO_FOLLOWUP", WORK_ORDER);
    passSeconds();
    await (await Office.open(org)).change(ORDER, { Id: WORK_ORDER, [example.field]: "Canceled" });
    expect(await technician.sync()).toBe(true);
    // Saves the same page twice: the first save makes the follow-up order, and the second changes
    // it. The number of conflicts has to be the same after both, one if the office has changed the
    // street and none if it has changed a field that the follow-up doesn't set.
    for (const city of ["Kiel", "Plön"]) {
      page.type("ZAVAZ__City__c", city);
      await page.save(CONFIRMED);
    }
    page.cancel();
    expect(device.read("SELECT Id FROM ClientSyncConflict")).toEqual(example.isAsked ? [{ Id: WORK_ORDER }] : []);
    device.run("UPDATE ClientSyncConflict SET override_flag = 'CLIENT_OVERRIDE'");
    expect(await technician.sync()).toBe(true);
  },
);

it.each([false, true])(
  "adds up an order with the lines of the colleague who has got it meanwhile (changes given up: %s)",
  async (isGivenUp) => {
    // Each case has an order of its own, because the order belongs to a colleague afterwards and
    // could not serve for the second run.
    const Id = isGivenUp ? "a0W000000000027EAA" : "a0W000000000029EAA";
    const office = await Office.open(org);
    const page = await technician.open("WO_EDIT", Id);
    await page.grid("Parts").add({ ZAVAZ__Actual_Quantity2__c: 2, ZAVAZ__Actual_Price2__c: 100 });
    if (isGivenUp) page.type("ZAVAZ__City__c", "Preetz");
    await save(page);
    const line = {
      ZAVAZ__Line_Type__c: "Parts",
      ZAVAZ__Actual_Quantity2__c: 1,
      ZAVAZ__Estimated_Line_Total__c: 7,
      ZAVAZ__Is_Billable__c: true,
    };
    await office.add(LINE, { ...line, ZAVAZ__Service_Order__c: Id, ZAVAZ__Actual_Price2__c: 7 });
    const OwnerId = "005000000000003AAA";
    // The office's 72 is the earlier 65 and its own line of 7. The technician's new line of 2 ×
    // 100 is not in it. So the final total has to be 65 + 200 + 7 = 272, whether or not the
    // technician gives up the city.
    await office.change(ORDER, { Id, OwnerId, ZAVAZ__Estimated_Total__c: 72, ZAVAZ__City__c: "Laboe" });
    expect(await technician.sync()).toBe(true);
    // In the case without a typed city there is no conflict, and this changes no row. In the other
    // it gives up "Preetz". The new line was not part of the question, and its 200 must stay in
    // the sum.
    technician.device.run("UPDATE ClientSyncConflict SET override_flag = 'SERVER_OVERRIDE'");
    expect(await technician.sync()).toBe(true);
    const q = `SELECT ZAVAZ__City__c, ZAVAZ__Estimated_Total__c FROM ${ORDER} WHERE Id = '${Id}'`;
    expect(await technician.askOrg(q)).toEqual([{ ZAVAZ__City__c: "Laboe", ZAVAZ__Estimated_Total__c: 65 + 200 + 7 }]);
  },
);

it("adds up the technician's own orders also while the org doesn't tell the lines of a colleague's", async () => {
  const ids = ["a0W000000000030EAA", "a0W000000000031EAA"] as const;
  const office = await Office.open(org);
  const OwnerId = "005000000000003AAA";
  for (const Id of ids) {
    const page = await technician.open("WO_EDIT", Id);
    await page.grid("Parts").add({ ZAVAZ__Actual_Quantity2__c: 2, ZAVAZ__Actual_Price2__c: 100 });
    await save(page);
    const line = {
      ZAVAZ__Line_Type__c: "Parts",
      ZAVAZ__Actual_Quantity2__c: 1,
      ZAVAZ__Estimated_Line_Total__c: 7,
      ZAVAZ__Is_Billable__c: true,
    };
    await office.add(LINE, { ...line, OwnerId, ZAVAZ__Service_Order__c: Id, ZAVAZ__Actual_Price2__c: 7 });
  }
  await office.change(ORDER, { Id: ids[1], OwnerId });
  const q = `SELECT ZAVAZ__Estimated_Total__c AS total FROM ${ORDER} WHERE Id IN (${sqlLiteral(ids)}) ORDER BY Id`;
  // Read after the technician's own lines are in the totals, so `gained` shows what the sync adds.
  // Sorting by id keeps the two results in the order of `ids`, which lets them be subtracted by
  // position.
  const before = technician.device.read<{ total: number }>(q).map(({ total }) => total);
  const gained = () => technician.device.read<{ total: number }>(q).map(({ total }, at) => total - before[at]!);
  // The org turns down one query for lines and then works again. The first sync can therefore add
  // the colleague's 7 to the technician's own order and not to the one given away. The second
  // sync, which gets its answer, brings the other up to 7 as well.
  org.switches.mishaps = [{ kind: "busy", on: `SELECT Id FROM ${LINE}`, times: 1 }];
  expect([await technician.sync(), gained()]).toEqual([true, [7, 0]]);
  expect([await technician.sync(), gained()]).toEqual([true, [7, 7]]);
});

it("adds up a line again that comes back when the technician gives up its deletion", async () => {
  const office = await Office.open(org);
  const page = await technician.open("WO_EDIT", WORK_ORDER);
  const grid = page.grid("Parts");
  const line = await grid.add({ ZAVAZ__Actual_Quantity2__c: 1, ZAVAZ__Actual_Price2__c: 5 });
  await page.save(CONFIRMED);
  expect(await technician.sync()).toBe(true);
  const [before] = technician.device.read<{ total: number }>(total);
  // The line is read from the raw page data because its id there may still be the one that the
  // device gave it. `currentIdOf` turns that into the org's id below, without which the office
  // could not find the line.
  const { Id } = page.engine.getTargetData()!.getData()!.getRawValues().details!["DL_WO_EDIT_PARTS"]!.lines[line]!;
  await grid.remove(line);
  await save(page);
  await office.change(LINE, { Id: currentIdOf(Id)!, ZAVAZ__Actual_Quantity2__c: 3 });
  expect(await technician.sync()).toBe(true);
  technician.device.run("UPDATE ClientSyncConflict SET override_flag = 'SERVER_OVERRIDE'");
  expect(await technician.sync()).toBe(true);
  // The total read before the removal has the line as 1 × 5 = 5. The line comes back as the office
  // has left it, 3 × 5 = 15. That is 10 more, and neither the deletion nor the former quantity may
  // be left in the sum.
  expect(technician.device.read(total)).toEqual([{ total: before!.total + 10 }]);
});

it("leaves a locked order as the office has it once the technician gives up what it refuses, also another sum", async () => {
  const Id = "a0W000000000006EAA";
  await (await Office.open(org)).change(ORDER, { Id, ZAVAZ__Estimated_Total__c: 79 });
  // The org's own code refuses this order for a technician but lets the office change it. It has
  // to be taken out again when the test ends, as `org` is shared and later tests save this order
  // too.
  org.ownCode.push(({ record, crm }) => {
    if (record.Id === Id && crm.user["Title"] === "Technician") throw new Refusal(400, "The order is locked");
  });
  onTestFinished(() => void org.ownCode.pop());
  const page = await technician.open("WO_EDIT", Id);
  page.type("ZAVAZ__City__c", "Preetz");
  await save(page);
  // Giving up one change can lead to another upload, such as a new sum, which the org refuses as
  // well. Three rounds have to be enough. The update in the last one removes no conflicts, so the
  // empty table checked below must already be empty after the third sync.
  for (let giveUp = 0; giveUp < 3; giveUp++) {
    expect(await technician.sync()).toBe(true);
    technician.device.run("UPDATE ClientSyncConflict SET override_flag = 'SERVER_OVERRIDE'");
  }
  const q = `SELECT ZAVAZ__City__c, ZAVAZ__Estimated_Total__c FROM ${ORDER} WHERE Id = '${Id}'`;
  expect(technician.device.read("SELECT * FROM ClientSyncConflict")).toEqual([]);
  expect([logged(), await technician.askOrg(q)]).toEqual([[], technician.device.read(q)]);
});

it("sends an order in one sync, also where others have changed its sum meanwhile and nothing else", async () => {
  const office = await Office.open(org);
  const page = await technician.open("WO_EDIT", WORK_ORDER);
  page.type("ZAVAZ__City__c", "Preetz");
  page.grid("Parts").edit(0, { ZAVAZ__Actual_Quantity2__c: 11 });
  await save(page);
  await office.change(ORDER, { Id: WORK_ORDER, ZAVAZ__Estimated_Total__c: 79 });
  // A single sync has to be enough. The office's 79 arrives while the device has a sum of its own
  // waiting, so the device has to settle the two and send the result within this run, or the log
  // would not be empty.
  expect(await technician.sync()).toBe(true);
  const q = `SELECT ZAVAZ__City__c, ZAVAZ__Estimated_Total__c FROM ${ORDER} WHERE Id = '${WORK_ORDER}'`;
  expect([logged(), await technician.askOrg(q)]).toEqual([[], technician.device.read(q)]);
});

it("sends a sum in one sync, also where others change it while that runs", async () => {
  const office = await Office.open(org);
  const page = await technician.open("WO_EDIT", WORK_ORDER);
  const [own, others] = page.grid("Parts").lines.map(({ Id }) => Id!);
  page.grid("Parts").edit(0, { ZAVAZ__Actual_Quantity2__c: 12 });
  await save(page);
  await office.change(LINE, { Id: others!, ZAVAZ__Actual_Quantity2__c: 6 });
  const connection = technician.device.technician;
  const { post } = connection;
  connection.post = async <Reply>(path: string, body?: unknown, headers?: Record<string, string>) => {
    // Picks out an update that doesn't carry the technician's own line, so it comes after the one
    // in which that line went up. The hook puts the real `post` back before it does anything else,
    // and therefore acts once.
    const isSecond = String(body).includes("PUT_UPDATE") && !String(body).includes(own!);
    if (isSecond) connection.post = post;
    if (isSecond) await office.change(ORDER, { Id: WORK_ORDER, ZAVAZ__Estimated_Total__c: 80 });
    return post<Reply>(path, body, headers);
  };
  expect(await technician.sync()).toBe(true);
  // Shows that the hook has run. If no request had matched, the changed `post` would still be in
  // place, and the rest of the test would pass without the change in the middle of the sync.
  expect(connection.post).toBe(post);
  const q = `SELECT ZAVAZ__Estimated_Total__c FROM ${ORDER} WHERE Id = '${WORK_ORDER}'`;
  expect([logged(), await technician.askOrg(q)]).toEqual([[], technician.device.read(q)]);
});

it("asks nobody about a sum that a sync has brought just before the save", async () => {
  const office = await Office.open(org);
  const page = await technician.open("WO_EDIT", WORK_ORDER);
  page.grid("Parts").edit(0, { ZAVAZ__Actual_Quantity2__c: 9 });
  await office.change(ORDER, { Id: WORK_ORDER, ZAVAZ__Estimated_Total__c: 78 });
  // Not awaited, because the save has to fall into the running sync. The poll looks at the device
  // each millisecond until the office's 78 has arrived, and the save follows at once. The sync's
  // own result is checked at the end.
  const isSynced = technician.sync();
  await expect.poll(() => technician.device.read(total), { interval: 1, timeout: 30_000 }).toEqual([{ total: 78 }]);
  await save(page);
  expect(technician.device.read("SELECT * FROM ClientSyncConflict")).toEqual([]);
  expect(await isSynced).toBe(true);
});

function setFormula(formula: string, rule = "FU_TOTAL"): void {
  // The formula is put between single quotes as it is, so it must not contain one itself; names
  // inside it are in double quotes. The change stays until somebody sets the formula again, which
  // is why tests put the usual one back before they end.
  technician.device.run(`UPDATE SFExpressionComponent SET formula = '${formula}' WHERE expression_id = '${rule}'`);
  technician.device.run("DELETE FROM ClientCache WHERE key LIKE 'PURGE_ON_CONFIG_SYNC.%'");
}

it("comes to an end with a sync, and to the same number, where a formula counts the saves of an order", async () => {
  // This formula has no fixed result: each calculation gives one more than the last. A sync that
  // added up until nothing changed would not come to an end with it, and one that added up once
  // more would leave the device with a higher number than the save.
  setFormula("$ADD($D.WO.ZAVAZ__Estimated_Total__c,1)");
  await save(await technician.open("WO_EDIT", WORK_ORDER));
  const counted = technician.device.read(total);
  expect(await technician.sync()).toBe(true);
  expect(technician.device.read(total)).toEqual(counted);
  setFormula('$SUMOF($D.WO_PARTS,"ZAVAZ__Estimated_Line_Total__c")');
});

/** Does what a page does when typing pauses. */
function writeDraft({ engine }: OpenPage): void {
  // The order of these two calls matters. The first takes the contents of the editors into the
  // page's model, and the second reads the unsaved input from there. The other way round, what was
  // typed last would not be in the draft.
  engine.saveToModel(false);
  engine.draft.writeAtOnce(unsavedInputOf(engine.getPageMetaData()!));
}

it("gives back what was typed into fields that formulas only round when the power goes, and nothing that one has counted", async () => {
  const [sum, price] = ["ZAVAZ__Estimated_Total__c", "ZAVAZ__Estimated_Line_Total__c"];
  const order = "a0W000000000012EAA";
  const open = async () => {
    const page = await technician.open("WO_EDIT", order);
    return { page, values: () => [page.valueOf(sum), page.grid("Parts").lines[0]![price]].map(Number) };
  };
  // Adding 0 leaves a typed line price as it is, apart from rounding, so that price is the
  // technician's input and has to come back. Adding 1 to the total makes a number that comes from
  // the formula alone, and the draft must not bring that back.
  setFormula(`$ADD($D.WO_PARTS.${price},0)`, "FU_LINE");
  setFormula(`$ADD($D.WO.${sum},1)`);
  const { page, values } = await open();
  const [counted, before] = values();
  // The quantity of 1000 is there to have the save stopped by a warning. By then the formulas have
  // already run on the page, so the draft is written from a page whose total is no longer the one
  // it opened with.
  page.grid("Parts").edit(0, { [price]: 77, ZAVAZ__Actual_Quantity2__c: 1000 });
  const stopped = page.hears("DPXDELIVERY.ADV_VALIDATION_ERROR");
  void page.save();
  await stopped;
  writeDraft(page);
  await technician.restart();
  const again = await open();
  // The price is back, and the total is the same as when the page was first opened. Had the draft
  // kept the counted total, it would be higher here, and higher again after the second power cut.
  expect(again.values()).toEqual([counted, 77]);
  writeDraft(again.page); // and the power goes a second time
  await technician.restart();
  const third = await open();
  expect(third.values()).toEqual([counted, 77]);

  third.page.grid("Parts").edit(0, { ZAVAZ__Actual_Quantity2__c: 1 });
  expect(await third.page.save(CONFIRMED)).not.toHaveProperty("stoppedBy");
  // Sets the price back to the value from the very beginning. In the meantime 77 has been saved,
  // so this is a real change. The draft has to compare with what was saved last, and not with what
  // the page began with.
  third.page.grid("Parts").edit(0, { [price]: before });
  writeDraft(third.page);
  await technician.restart();
  const last = await open();
  expect(last.values()[1]).toBe(before);
  // Tests that don't save a restored page end like this. `forget()` removes the draft, so that the
  // next test that opens the same page doesn't get this input back.
  last.page.engine.draft.forget();
  last.page.cancel();
  setFormula('$SUMOF($D.WO_PARTS,"ZAVAZ__Estimated_Line_Total__c")');
  setFormula("$MULTIPLY($D.WO_PARTS.ZAVAZ__Actual_Quantity2__c,$D.WO_PARTS.ZAVAZ__Actual_Price2__c)", "FU_LINE");
});

it("gives back what was changed when the power goes, in an order and in one that was being made, and saves it once", async () => {
  const office = await Office.open(org);
  const city = `SELECT ZAVAZ__City__c, ZAVAZ__Zip__c FROM ${ORDER} WHERE Id = '${WORK_ORDER}'`;
  const quantities = (page: OpenPage) =>
    page.grid("Parts").lines.map((line) => Number(line["ZAVAZ__Actual_Quantity2__c"]));
  for (const process of ["WO_EDIT", "WO_FOLLOWUP"]) {
    const page = await technician.open(process, WORK_ORDER);
    const [first, ...others] = quantities(page);
    page.type("ZAVAZ__City__c", "Eutin");
    page.grid("Parts").edit(0, { ZAVAZ__Actual_Quantity2__c: first! + 1 });
    await page.grid("Parts").add({ ZAVAZ__Actual_Quantity2__c: 8 });
    await page.grid("Parts").remove(1);
    page.grid("Parts").openLine(0);
    page
      .grid("Parts")
      .editors.get("ZAVAZ__Actual_Quantity2__c")!
      .change(first! + 2); // not confirmed yet
    writeDraft(page);
    await technician.restart();
    if (process === "WO_EDIT") {
      await office.change(ORDER, { Id: WORK_ORDER, ZAVAZ__Zip__c: "23701" });
      // For the edited order, a sync comes between the restart and the opening of the page. It
      // brings the office's postal code, which has to end up in the order together with the
      // restored city.
      await technician.sync();
    }
    const again = await technician.open(process, WORK_ORDER);
    expect([again.valueOf("ZAVAZ__City__c"), quantities(again)]).toEqual([
      "Eutin",
      [first! + 2, ...others.slice(1), 8],
    ]);
    // The page can no longer remove its draft after the save. The draft still has to be gone
    // afterwards, so the save itself must remove it along with storing the record. Otherwise a
    // power cut at this point would give back, and save, the same work twice.
    vi.spyOn(again.engine.draft, "forget").mockReturnValue(); // the power goes right after the save
    await save(again);
    expect(technician.device.read("SELECT key FROM ClientCache WHERE key LIKE 'DRAFT.%'")).toEqual([]);
  }
  expect(technician.device.read(city)).toEqual([{ ZAVAZ__City__c: "Eutin", ZAVAZ__Zip__c: "23701" }]);
  expect(await technician.sync()).toBe(true);
  // Two orders are right: the edited one and one follow-up. A third would mean that the restored
  // follow-up had been made again in place of being continued.
  expect(await technician.askOrg(`SELECT Id FROM ${ORDER} WHERE ZAVAZ__City__c = 'Eutin'`)).toHaveLength(2);
});

// drafts of earlier versions mark such a line by `true`
it.each(['"begun"', "true"])(
  "gives back a line that was being added when the power went as far as somebody had begun to fill it in: %s",
  async (mark) => {
    const order = "a0W000000000012EAA";
    const quantity = "ZAVAZ__Actual_Quantity2__c";
    const addLine = async (page: OpenPage) => {
      const { section } = page.grid("Parts");
      // `addNew` reports through a callback when the line is there, and the promise waits for
      // that. The line is then the last in the grid, and its editors are opened as they would be
      // for somebody about to fill it in.
      await new Promise<unknown>((onAddRecordsComplete) => void section.addNew({ onAddRecordsComplete }));
      page.grid("Parts").openLine(page.grid("Parts").lines.length - 1);
    };
    const resume = async (page: OpenPage) => {
      writeDraft(page);
      // Rewrites the mark in the stored draft, so that both forms go through the same steps. With
      // `"begun"` the text is replaced by itself and nothing changes.
      const marked = `replace(value, '"__new":"begun"', '"__new":${mark}')`;
      technician.device.run(`UPDATE ClientCache SET value = ${marked} WHERE key LIKE 'DRAFT.PAGE_INPUT.%'`);
      await technician.restart();
      return technician.open("WO_EDIT", order);
    };
    const page = await technician.open("WO_EDIT", order);
    const { length: count } = page.grid("Parts").lines;
    await addLine(page);
    page.grid("Parts").editors.get(quantity)!.change(37);
    const begun = await resume(page);
    await addLine(begun);
    const again = await resume(begun); // the restored line is still there
    // Two lines were begun, and one of them got a quantity. The list has to match in its length
    // too, so the line with 37 comes back after two power cuts, and the one into which nobody
    // typed anything does not.
    expect(again.grid("Parts").lines.slice(count)).toMatchObject([{ [quantity]: 37 }]);
    again.engine.draft.forget();
    again.cancel();
  },
);

it("takes a copied line out of a page that was saved since", async () => {
  const page = await technician.open("WO_REORDER", "a0W000000000012EAA");
  const parts = page.grid("Parts");
  const count = parts.lines.length;
  await page.save(CONFIRMED);
  // The line is looked up after the save, when the page has stored the copies. It is removed by
  // the page's own function rather than through the grid helper, and the count shows that exactly
  // one line has gone.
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
  // The description of the object is shared, so changing it here changes what the page finds when
  // it asks whether lines may be deleted. It has to be set back by hand, or later tests could not
  // delete lines either.
  const describe = await shareDescribe(LINE);
  Object.assign(describe, { deletable: false });
  await remove(added);
  // The refusal comes as a text, not as an Error object. The new line was removed before this
  // without complaint, because the org doesn't know it yet. Afterwards the grid has to show the
  // same ids as at the start.
  await expect(remove(0)).rejects.toContain("Only the office");
  Object.assign(describe, { deletable: true });
  expect(parts.lines.map(({ Id }) => Id)).toEqual(before);
  page.cancel();
});

it("shows what was changed in a line also in a section to which the line has come only since", async () => {
  // Takes away the conditions that sort lines into sections. A line then belongs to "Parts" and to
  // "Labour", but the new one gets into the second section only when the page has read its data
  // again.
  technician.device.run("UPDATE SFProcessComponent SET expression_id = ''");
  const page = await technician.open("WO_EDIT", "a0W000000000012EAA");
  const product = { key: "01t000000000001AAA", value: "Pump" };
  const line = await page.grid("Parts").add({ ZAVAZ__Product__c: product, ZAVAZ__Actual_Quantity2__c: 2 });
  await page.save(CONFIRMED);
  page.grid("Parts").edit(line, { ZAVAZ__Actual_Quantity2__c: 17 });
  page.engine.notifyDataChange({ recordId: page.engine.recordId });
  await wait(100); // nothing is reloaded while the technician is working
  await page.save(CONFIRMED);
  const { Id } = page.grid("Parts").lines[line]!;
  // The 17 was typed in the first section before the line had come to the second. Both show the
  // same line, so the second has to get the typed quantity and not the 2 from the first save.
  expect(page.grid("Labour").lines.find((each) => each.Id === Id)).toMatchObject({ ZAVAZ__Actual_Quantity2__c: 17 });
  page.cancel();
  await configure([]);
});

it("fills an order by its process once, and not again when the technician comes back from a line or the power does", async () => {
  const city = { object_mapping_id: "OPENED", target_field_name: "ZAVAZ__City__c", mapping_value: "On site" };
  const map = (id: string) => `UPDATE SFProcessComponent SET value_mapping_id = '${id}' WHERE Id = 'C_WO_EDIT'`;
  // The mapping has to exist before the process refers to it. From then on, opening the page sets
  // the city to "On site", which is what the rest of the test types over.
  for (const statement of [insertInto("SFObjectMappingComponent", city), map("OPENED")])
    technician.device.run(statement);
  const page = await technician.open("WO_EDIT", "a0W000000000012EAA");
  expect(page.valueOf("ZAVAZ__City__c")).toBe("On site");
  page.type("ZAVAZ__City__c", "Done");
  await page.save(CONFIRMED);
  await page.visitLine(page.grid("Parts").lines[0]!.Id);
  expect(page.valueOf("ZAVAZ__City__c")).toBe("Done");
  page.cancel();

  const corrected = await technician.open("WO_EDIT", "a0W000000000012EAA");
  // "Done" is also what is stored since the first save, so compared with the record nothing has
  // changed. Compared with what the process has filled in, it is a correction. The draft has to
  // keep it, or "On site" would be back after the restart.
  corrected.type("ZAVAZ__City__c", "Done");
  corrected.type("ZAVAZ__Zip__c", "24103");
  writeDraft(corrected);
  await technician.restart();
  const again = await technician.open("WO_EDIT", "a0W000000000012EAA");
  expect(again.valueOf("ZAVAZ__City__c")).toBe("Done");
  technician.device.run(map(""));
  again.engine.draft.forget();
  again.cancel();
});

it("gives back nothing in place of what the technician has changed elsewhere since the power went", async () => {
  const page = await technician.open("WO_EDIT", WORK_ORDER);
  page.type("ZAVAZ__City__c", "Ratzeburg");
  page.type("ZAVAZ__Zip__c", "23909");
  writeDraft(page);
  await technician.restart();
  // Changes the order on the device without a page, as another part of the application would: it
  // writes the record and then its entry for the upload. The draft knows nothing of this change.
  const setCity = async (city: string) => {
    const order = await Data.getRecord({ Id: WORK_ORDER });
    order.setValue("ZAVAZ__City__c", city);
    const { change } = await order.writeRecord();
    await SyncData.writeSyncRecords({ updateRecords: [change!] });
  };
  await setCity("Mölln");
  const again = await technician.open("WO_EDIT", WORK_ORDER);
  // Draft and record are compared field by field. The city was changed after the draft was
  // written, so the newer "Mölln" stays. Nobody has touched the postal code since, and so the
  // typed one comes back.
  expect(["ZAVAZ__City__c", "ZAVAZ__Zip__c"].map((field) => again.valueOf(field))).toEqual(["Mölln", "23909"]);
  again.engine.draft.forget();
  again.cancel();
  // Leaves the order with a city on which a later test relies: it expects a follow-up order that
  // begins anew to start with "Eutin".
  await setCity("Eutin");
});

it.each([
  { by: "the office", shown: "Ratzeburg", isAsked: true },
  { by: "the office's own code", shown: "Ratzeburg", isAsked: false },
  { by: "the technician", own: "Mölln", shown: "Mölln", isAsked: false },
  { by: "the technician and then the office", own: "Lübeck", shown: "Büchen", isAsked: false },
])(
  "knows that $by has changed a city since the power went, also if the technician has changed the order last",
  async (example) => {
    const Id = "a0W000000000005EAA";
    const page = await technician.open("WO_EDIT", Id);
    page.type("ZAVAZ__City__c", "Ratzeburg");
    writeDraft(page);
    await technician.restart();
    passSeconds();
    const order = await Data.getRecord({ Id });
    // In all four cases the technician changes another field of the order after the restart. The
    // order's last change is therefore the technician's own, and who has changed the city can't be
    // told from that alone.
    order.setValue("ZAVAZ__Zip__c", example.by);
    if (example.isAsked) await (await Office.open(org)).change(ORDER, { Id, ZAVAZ__City__c: "Büchen" });
    else if (example.own) order.setValue("ZAVAZ__City__c", example.own);
    else org.ownCode.push(({ record }) => void (record.Id === Id && Object.assign(record, { ZAVAZ__City__c: "Plön" })));
    const { change } = await order.writeRecord();
    await SyncData.writeSyncRecords({ updateRecords: [change!] });
    expect(await technician.sync()).toBe(true);
    if (example.by === "the office's own code") org.ownCode.pop();
    // True in the last case alone, where "Lübeck" goes up first and the office then replaces it
    // with "Büchen". The draft is older than both, so it gives way and nobody is asked.
    if (example.own && example.own !== example.shown) {
      await (await Office.open(org)).change(ORDER, { Id, ZAVAZ__City__c: "Büchen" });
      expect(await technician.sync()).toBe(true);
    }
    const again = await technician.open("WO_EDIT", Id);
    // Against a change by the office or its code, the draft's city is shown. Against a later one
    // by the technician, it is not. Of the first two, only the change made by a person in the
    // office leads to a question when the page is saved.
    expect(again.valueOf("ZAVAZ__City__c")).toBe(example.shown);
    await save(again);
    const conflicts = technician.device.read("SELECT Id FROM ClientSyncConflict");
    expect(conflicts).toEqual(example.isAsked ? [{ Id }] : []);
    technician.device.run("UPDATE ClientSyncConflict SET override_flag = 'SERVER_OVERRIDE'");
    expect(await technician.sync()).toBe(true);
  },
);

it("gives back what was changed in a line that has become something else since the power went", async () => {
  const page = await technician.open("WO_EDIT", WORK_ORDER);
  const line = page.grid("Parts").lines[0]!.Id!;
  page.grid("Parts").edit(0, { ZAVAZ__Actual_Quantity2__c: 17 });
  writeDraft(page);
  await technician.restart();
  const setType = (type: string) =>
    technician.device.run(`UPDATE ${LINE} SET ZAVAZ__Line_Type__c = '${type}' WHERE Id = '${line}'`);
  // Moves the line to another section behind the page's back. The draft still has it under
  // "Parts", and the typed quantity is expected in both places, without a message that something
  // was lost.
  setType("Labor");
  const again = await technician.open("WO_EDIT", WORK_ORDER);
  const lines = ["Parts", "Labour"].map((title) => again.grid(title).lines.find(({ Id }) => Id === line));
  const changed = { ZAVAZ__Actual_Quantity2__c: 17 };
  expect([technician.messages, ...lines]).toMatchObject([[], changed, changed]);
  setType("Parts");
  again.engine.draft.forget();
  again.cancel();
});

it.each([
  ["decimals", 12.5],
  ["words", "a dozen"], // the field was one for texts then
])("puts no %s that were typed before the power went into a whole number, and says which", async (_, typed) => {
  const customer = "001000000000001AAA";
  const page = await technician.open("ACCOUNT_EDIT", customer);
  page.type("NumberOfEmployees", typed);
  page.type("AnnualRevenue", 1200.5);
  writeDraft(page);
  await technician.restart();
  const again = await technician.open("ACCOUNT_EDIT", customer);
  // The value that doesn't fit is named in the message together with its field, so that the
  // technician can enter it again. The revenue, a field that takes decimals, comes back without
  // being mentioned.
  expect(technician.messages).toMatchObject([{ text: expect.stringContaining(`:<br>Number Of Employees: ${typed}`) }]);
  technician.confirm();
  await save(again);
  // Adding 0 makes SQLite return a number even if the column holds text. The 240 is the number
  // from before, so neither 12.5 nor a rounded 12 has been stored.
  const query = `SELECT NumberOfEmployees + 0 AS people, AnnualRevenue AS revenue FROM Account WHERE Id = '${customer}'`;
  expect(technician.device.read(query)).toEqual([{ people: 240, revenue: 1200.5 }]);
  expect(await technician.sync()).toBe(true);
});

it("says so when a line that was being changed when the power went has been deleted since", async () => {
  const page = await technician.open("WO_EDIT", WORK_ORDER);
  const line = page.grid("Parts").lines[0]!.Id!;
  page.grid("Parts").edit(0, { ZAVAZ__Actual_Quantity2__c: 17 });
  writeDraft(page);
  await technician.restart();
  await (await Office.open(org)).delete(LINE, line);
  expect(await technician.sync()).toBe(true);
  const again = await technician.open("WO_EDIT", WORK_ORDER);
  // The quantity can't be given back, as its line no longer exists. The message names the section
  // in place of the line, and the page still opens with the rest.
  expect(technician.messages).toMatchObject([{ text: expect.stringContaining('a line in "Parts"') }]);
  technician.confirm();
  again.engine.draft.forget();
  again.cancel();
});

it("asks before a line is deleted that was removed before the power went, if a colleague has changed it since", async () => {
  const page = await technician.open("WO_EDIT", WORK_ORDER);
  const { Id } = page.grid("Parts").lines[0]!;
  await page.grid("Parts").remove(0);
  writeDraft(page);
  await technician.restart();
  passSeconds(1);
  await (await Office.open(org)).change(LINE, { Id: Id!, ZAVAZ__Actual_Quantity2__c: 3 });
  expect(await technician.sync()).toBe(true);
  // Nobody removes the line again here. The removal comes from the draft when the page opens, and
  // the save carries it out. The colleague's change is newer than that removal, and so the upload
  // has to end in a question and not in a deletion.
  await save(await technician.open("WO_EDIT", WORK_ORDER));
  expect(await technician.sync()).toBe(true);
  expect(technician.device.read("SELECT Id, operation FROM ClientSyncConflict")).toEqual([{ Id, operation: "delete" }]);
  technician.device.run("UPDATE ClientSyncConflict SET override_flag = 'SERVER_OVERRIDE'");
  expect(await technician.sync()).toBe(true);
});

it("saves what was typed in lines before the power went, also where the office has taken their section off the page since", async () => {
  const page = await technician.open("WO_EDIT", WORK_ORDER);
  const [edited, removed] = page.grid("Parts").lines.map(({ Id }) => Id!);
  page.grid("Parts").edit(0, { ZAVAZ__Actual_Quantity2__c: 17 });
  await page.grid("Parts").remove(1);
  await page.grid("Parts").add({ ZAVAZ__Actual_Quantity2__c: 18 });
  writeDraft(page);
  technician.device.run("DELETE FROM ClientCache WHERE key LIKE 'PURGE_ON_CONFIG_SYNC.%'");
  technician.device.run("DELETE FROM SFProcessComponent WHERE component_type = 'TARGETCHILD'");
  // Together with the two deletions above, this leaves a page without sections for lines. The
  // restored edits have no grid in which they could be seen, but they still belong to the page and
  // have to be saved with it.
  technician.device.run("UPDATE SFPageLayout SET page_data = json_set(page_data, '$.details', json('[]'))");
  await technician.restart();
  const again = await technician.open("WO_EDIT", WORK_ORDER);
  expect([again.grids.size, technician.messages]).toEqual([0, []]);
  await save(again);
  const lines = `SELECT Id, ZAVAZ__Actual_Quantity2__c AS quantity FROM ${LINE} WHERE ZAVAZ__Service_Order__c = '${WORK_ORDER}'`;
  const stored = technician.device.read<{ Id: string; quantity: number }>(lines);
  expect(stored.find(({ Id }) => Id === edited)).toMatchObject({ quantity: 17 });
  // The one match is the new line with 18. The removed line would be a second one if it were still
  // stored.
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
  const typed = quantities(page);
  writeDraft(page);
  technician.device.run("DELETE FROM ClientCache WHERE key LIKE 'PURGE_ON_CONFIG_SYNC.%'");
  // Each text names a table and a column, and its last word is used again inside `replace`. The
  // first gives `UPDATE SFProcessComponent SET layout_id = replace(layout_id, 'DL_WO_EDIT',
  // 'DL_NEW')`, so DL_WO_EDIT_PARTS becomes DL_NEW_PARTS. Both tables have to change alike, as the
  // one refers to the ids in the other.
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
  page.type("ZAVAZ__City__c", "Ring at <gate 2>");
  page.grid("Parts").edit(0, { ZAVAZ__Actual_Quantity2__c: 99 });
  writeDraft(page);
  const answers = { Q1: { fieldvalue: { key: "Yes", value: "Yes" } }, Q4: 5 };
  // Writes unsaved answers in the way a checklist does, under a key made of the order and the
  // process. Q1 has the form of a chosen entry and Q4 is a plain number, so the message has to
  // cope with both.
  new Draft(() => `${ANSWER_INPUT}${WORK_ORDER}.CL_SAFETY`).writeAtOnce(answers);
  technician.device.run("DELETE FROM SFProcess WHERE process_unique_id IN ('WO_EDIT', 'CL_SAFETY')");
  await technician.restart();
  const alert = vi.fn(async (_message: { text: string }) => {});
  Object.assign(KLOR, { Msg: { alert } });
  await tellOfClosedPages();
  await expect.poll(() => technician.device.read("SELECT key FROM ClientCache WHERE key LIKE 'DRAFT.%'")).toEqual([]);
  // One message covers the page and the checklist. Values are listed as a person would read them,
  // "Yes" and not its object, and the angle brackets are escaped, because the message is shown as
  // HTML.
  expect(alert.mock.calls).toEqual([
    [{ title: expect.anything(), text: expect.stringMatching(/: "Ring at &lt;gate 2&gt;", "99", "Yes", "5"$/) }],
  ]);
  await configure([]);
});

it("says what was typed before the power went on the page of a record that somebody has deleted", async () => {
  const page = await technician.open("WO_EDIT", WORK_ORDER);
  page.type("ZAVAZ__City__c", "Ring at gate 3");
  writeDraft(page);
  // Keeps the whole row, since the record is deleted on the device alone and has to be put back at
  // the end for the tests that follow.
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
  page.close();
  // The org serves its configuration from this same object. Deleting the process here is therefore
  // what the next configuration sync brings to the device. It is put back right after that sync,
  // for the second `configure`.
  const { processes } = readData<{ processes: Record<string, unknown> }>("configuration/processes");
  const { WO_CREATE } = processes;
  delete processes["WO_CREATE"];
  await configure([]);
  Object.assign(processes, { WO_CREATE });
  await expect
    .poll(() => alert.mock.calls)
    .toMatchObject([[{ text: expect.stringMatching(/taken away.*"Ring at gate 4"/) }]]);
  await configure([]);
  // The events at the start came twice, and two configuration syncs have run. One message is still
  // the right number, for the second sync brings the page back and the input has been reported by
  // then.
  expect(alert).toHaveBeenCalledOnce();
});

it("says what was typed before the power went on a page that the office has closed by canceling its order", async () => {
  const page = await technician.open("WO_EDIT", WORK_ORDER);
  page.type("ZAVAZ__City__c", "Ring at <gate 3>");
  writeDraft(page);
  await technician.restart();
  const setStatus = (status: string) =>
    technician.device.run(`UPDATE ${ORDER} SET ZAVAZ__Order_Status__c = '${status}' WHERE Id = '${WORK_ORDER}'`);
  setStatus("Canceled");
  // The page refuses to open for a canceled order, and its message includes what was typed. The
  // draft is kept all the same: once the order is open again, the text comes back as typed, with
  // real angle brackets and not the escaped ones of the message.
  await technician.open("WO_EDIT", WORK_ORDER);
  expect(technician.messages).toMatchObject([{ text: expect.stringMatching(/canceled.*: "Ring at &lt;gate 3&gt;"$/) }]);
  technician.confirm();
  setStatus("Open");
  const again = await technician.open("WO_EDIT", WORK_ORDER);
  expect(again.valueOf("ZAVAZ__City__c")).toBe("Ring at <gate 3>");
  again.engine.draft.forget();
  again.cancel();
});

it("says what was typed in a field that the office has renamed before the page was saved, and not what it fills unseen", async () => {
  // Has the processes fill a field that the pages don't show. Its "Not typed" is part of the new
  // order's data, but the message further down must end right after the one text that somebody has
  // typed.
  technician.device.run(`INSERT INTO SFObjectMappingComponent (object_mapping_id, target_field_name, mapping_value)
    SELECT object_mapping_id, 'ZAVAZ__Hidden__c', 'Not typed' FROM SFProcessComponent WHERE object_mapping_id <> ''`);
  for (const process of ["WO_EDIT", "WO_FOLLOWUP"]) {
    const page = await technician.open(process, WORK_ORDER);
    page.type("ZAVAZ__City__c", "Bad Schwartau <3");
    writeDraft(page);
    page.close();
    // The draft is rewritten as if the field had another name at that time. On opening, the page
    // doesn't know this name, so it can't give the text back and has to show it.
    const renamed = "replace(value, 'ZAVAZ__City__c', 'ZAVAZ__Town__c')"; // City was Town then
    technician.device.run(`UPDATE ClientCache SET value = ${renamed} WHERE key LIKE 'DRAFT.%'`);
    const again = await technician.open(process, WORK_ORDER);
    expect(technician.messages).toMatchObject([{ text: expect.stringMatching(/: "Bad Schwartau &lt;3"$/) }]);
    technician.confirm();
    again.engine.draft.forget();
    again.cancel();
  }
});

it("gives back what was typed for a new order before the power went, from whichever record its page is opened again", async () => {
  const page = await technician.open("WO_CREATE", WORK_ORDER);
  page.type("ZAVAZ__Problem_Description__c", "Boiler leaks");
  writeDraft(page);
  await technician.restart();
  // Opened from another order than before. This page makes a new record that is not tied to the
  // one from which it was opened, so its draft must be found again from there too.
  const again = await technician.open("WO_CREATE", "a0W000000000002EAA");
  expect(again.valueOf("ZAVAZ__Problem_Description__c")).toBe("Boiler leaks");
  again.engine.draft.forget();
  again.cancel();
});

it("goes on with a new order of which a line could not be saved, also when the power goes", async () => {
  const quantity = "ZAVAZ__Actual_Quantity2__c";
  const page = await technician.open("WO_FOLLOWUP", WORK_ORDER);
  const added = await page.grid("Parts").add({ [quantity]: "a few" });
  // The order itself is stored, and the line whose quantity is no number is not. The page has to
  // remember both facts. After the restart it must go on with the same order and not make a second
  // one.
  expect(await page.save(CONFIRMED)).toHaveProperty("error", expect.stringMatching(/^Not everything.*\nParts/));
  page.grid("Parts").edit(added, { [quantity]: 3 });
  writeDraft(page);
  await technician.restart();
  const again = await technician.open("WO_FOLLOWUP", WORK_ORDER);
  const shown = (each: OpenPage) => [
    each.engine.recordId,
    each.grid("Parts").lines.map((line) => Number(line[quantity])),
  ];
  expect([technician.messages, shown(again)]).toEqual([[], shown(page)]);
  await save(again);
});

it("gives back what was typed before the power went into a new order that was stored only at the second try", async () => {
  const page = await technician.open("WO_FOLLOWUP", WORK_ORDER);
  // Has the device refuse statements with this text, so the first attempt to store the order
  // fails. The draft written later must refer to the order from the second attempt, which the
  // comparison of the record ids checks.
  technician.device.refused = "INSERT INTO";
  expect(await page.save(CONFIRMED)).toHaveProperty("error");
  technician.device.refused = undefined;
  await page.save(CONFIRMED);
  page.type("ZAVAZ__City__c", "Malente");
  writeDraft(page);
  await technician.restart();
  const again = await technician.open("WO_FOLLOWUP", WORK_ORDER);
  expect([again.engine.recordId, again.valueOf("ZAVAZ__City__c")]).toEqual([page.engine.recordId, "Malente"]);
  again.engine.draft.forget();
  again.cancel();
});

it("keeps apart what is typed for two new orders at the same time, also when the power goes", async () => {
  const PROBLEM = "ZAVAZ__Problem_Description__c";
  const problems = ["Boiler leaks", "Pump is loud"];
  const open = () => technician.open("WO_FOLLOWUP", WORK_ORDER);
  // The pages are left open on purpose. While the first is at work, its draft must not be given to
  // the second, which has to begin without the first one's text.
  for (const problem of problems) {
    const page = await open();
    expect(problems).not.toContain(page.valueOf(PROBLEM));
    page.type(PROBLEM, problem);
    writeDraft(page);
  }
  await technician.restart();
  // The second page opens after the first has finished opening. The drafts are handed out in the
  // order in which they were written, one to each page.
  const [first, second] = [await open(), await open()];
  expect([first, second].map((page) => page.valueOf(PROBLEM))).toEqual(problems);
  // `close()` leaves the draft in place, unlike a save. So the next page that is opened at the
  // end, when the first order is stored and done with, gets the second text.
  second.close();
  await first.save(CONFIRMED);
  await first.visitLine(linesOf(first.engine, first.grid("Parts").section.layoutId)[0]!.Id);
  expect(first.valueOf(PROBLEM)).toBe(problems[0]);
  first.cancel();
  const last = await open();
  expect(last.valueOf(PROBLEM)).toBe(problems[1]);
  last.engine.draft.forget();
  last.cancel();
});

it("brings the lines of an order that is made and completed in one save to an org that locks completed orders", async () => {
  // Refuses a line as soon as its order is closed at the org. The lines of this follow-up can
  // arrive only if the org gets them before it sees the order as closed, although the device has
  // stored everything in one save.
  org.ownCode.push(({ object, record, crm }) => {
    const order = object === LINE && crm.find(record[ORDER]);
    if (order && order["ZAVAZ__Order_Status__c"] === "Closed") throw new Refusal(400, "The order is completed");
    return undefined;
  });
  const page = await technician.open("WO_FOLLOWUP", WORK_ORDER);
  page.type("ZAVAZ__Order_Status__c", "Closed");
  page.type("ZAVAZ__Problem_Description__c", "Done on the way");
  const { length } = page.grid("Parts").lines;
  await save(page);
  expect(await technician.sync()).toBe(true);
  org.ownCode.pop();
  const made = `SELECT Id FROM ${ORDER} WHERE ZAVAZ__Order_Status__c = 'Closed' ORDER BY Name DESC LIMIT 1`;
  const [order] = await technician.askOrg(made);
  expect(await technician.askOrg(`SELECT Id FROM ${LINE} WHERE ${ORDER} = '${order?.["Id"]}'`)).toHaveLength(length);
  // The first value makes sure that there were lines to send. Without any, the comparison of the
  // numbers would hold for an order that had arrived empty.
  expect([length > 0, logged()]).toEqual([true, []]);
});

it("says so when a new order is filled with what was typed days ago", async () => {
  const page = await technician.open("WO_FOLLOWUP", WORK_ORDER);
  page.type("ZAVAZ__City__c", "Ratzeburg");
  writeDraft(page);
  await technician.restart();
  const days = "json_set(value, '$.writtenAt', '2020-01-05 09:30:00')";
  technician.device.run(`UPDATE ClientCache SET value = ${days} WHERE key LIKE 'DRAFT.%'`);
  const again = await technician.open("WO_FOLLOWUP", WORK_ORDER);
  expect(again.valueOf("ZAVAZ__City__c")).toBe("Ratzeburg");
  expect(technician.messages).toMatchObject([{ text: expect.stringMatching(/typed something here on .*2020/) }]);
  technician.confirm();
  again.engine.draft.forget();
  again.cancel();
});

it("begins a page anew whose input has gone with its order, or is still at work on another page", async () => {
  const first = await technician.open("WO_FOLLOWUP", WORK_ORDER);
  writeDraft(first);
  const second = await technician.open("WO_FOLLOWUP", WORK_ORDER);
  // The first page is still open, so its draft is in use. The second gets a record id of its own,
  // which keeps the two from writing into the same new order.
  expect(second.engine.recordId).not.toBe(first.engine.recordId);
  second.cancel();

  await first.save(CONFIRMED);
  first.type("ZAVAZ__City__c", "Malente");
  expect(await technician.sync()).toBe(true);
  // Written after the sync, when the order already has its id from the org. Opened again, the page
  // has to find that stored order and continue it with the typed city.
  writeDraft(first);
  await technician.restart();
  const again = await technician.open("WO_FOLLOWUP", WORK_ORDER);
  expect(again.valueOf("ZAVAZ__City__c")).toBe("Malente");
  again.cancel();
  // The draft is still there, as this time nothing has called `forget()`, but its order has gone
  // from the device. The page then starts over with the city of the source order, and shows no
  // message.
  technician.device.run(`DELETE FROM ${ORDER} WHERE Id = '${again.engine.recordId}'`);
  const anew = await technician.open("WO_FOLLOWUP", WORK_ORDER);
  expect([technician.messages, anew.valueOf("ZAVAZ__City__c")]).toEqual([[], "Eutin"]);
  anew.cancel();
});

it.each(["WO_CREATE", "WO_FOLLOWUP"])("lists no files of the order from which %s begins", async (KLOR_processId) => {
  const engine = new DeliveryEngineImpl();
  await engine.initAsync({ handler: () => undefined });
  // The engine is run without a page around it. The promise is answered when the engine reports
  // that it is ready, since only then is the owner of the files settled. The id passed in is the
  // source order, whose files don't belong to the new one.
  const owner = new Promise((answer) => {
    const onReady = { handler: () => answer(engine.fileOwnerId) };
    engine.run({ KLOR_processId, KLOR_recordId: WORK_ORDER, onReady });
  });
  expect(await owner).toBeUndefined();
  engine.destroy();
});

it("keeps a checklist half answered through a failed save and a sync, and completes it once", async () => {
  const answers = {
    Q1: { key: "Yes", value: "Yes" },
    Q2: "Gloves",
    Q3: "Hose set;Oil",
    Q4: 0,
    Q5: "2026-12-24",
    Q6: "2026-12-24 08:15:00",
    Q7: `It's "hot" <b>\\ 😀`,
  };
  const visited = "a0W000000000002EAA";
  const open = (targetId?: string) =>
    technician.open("CL_SAFETY", visited, { dpwActionType: "CHECKLIST", targetId, sfProcessId: "a2P000000000008EAA" });
  // Syncs first, so the answers have made the whole way to the org. The id and the JSON are taken
  // out, and what is left becomes a list of status and person, in the order of the query.
  const stored = async () => {
    expect(await technician.sync()).toBe(true);
    const fields = "Id, ZAVAZ__Status__c, ZAVAZ__Completed_By__c, ZAVAZ__ChecklistJSON__c";
    const [checklist] = await technician.askOrg(
      `SELECT ${fields} FROM ZAVAZ__Checklist__c WHERE ZAVAZ__What_Id__c = '${visited}'`,
    );
    const { Id, ZAVAZ__ChecklistJSON__c, ...state } = checklist!;
    return { id: Id as string, state: Object.values(state), answers: JSON.parse(ZAVAZ__ChecklistJSON__c as string) };
  };

  const begun = await open();
  // The answers include a 0, which must not be taken for an empty answer, several choices in one
  // text, and a text with quotes, a backslash, a tag and an emoji, which have to pass through SQL
  // and JSON unchanged.
  for (const [question, answer] of Object.entries(answers)) begun.type(question, answer);
  // Refuses statements on the checklist's table, so the first submission fails. The page must not
  // treat the checklist as completed because of that attempt: the next save has to leave it "In
  // Process" with nobody named.
  technician.device.refused = "ZAVAZ__Checklist__c";
  expect(await begun.save({ additionalInfo: { eventType: "submit" } })).toMatchObject({ error: /busy/ });
  technician.device.refused = undefined;
  const { error } = (await begun.save({
    additionalInfo: { eventType: "saveNoValidation", toModelOnly: true },
  })) as SaveState;
  expect(error).toBeUndefined();
  const isShown = begun.hears("DATA_LOADED");
  void begun.engine.processPageData();
  await isShown;
  expect(begun.valueOf("Q3")).toMatchObject({ key: answers.Q3 });
  begun.cancel();
  const draft = await stored();
  expect(draft.state).toEqual(["In Process", null]);

  const resumed = await open(draft.id);
  expect(resumed.valueOf("Q3")).toMatchObject({ key: answers.Q3 });
  resumed.type("Q8", "Done");
  await resumed.save({ additionalInfo: { eventType: "submit" } });
  resumed.cancel();
  const { state, answers: final } = await stored();
  expect(state).toEqual(["Completed", "005000000000001AAA"]);
  // Completing it must add the one new answer and keep the rest as the org already had it. As the
  // resumed page was opened with `targetId`, it continues the same record.
  expect(final).toEqual({ ...draft.answers, Q8: "Done" });
});

it("takes a checklist along with a new order that is deleted before it has gone up", async () => {
  const page = await technician.open("WO_CREATE");
  page.type("ZAVAZ__Company__c", "001000000000001AAA");
  const Id = (await save(page)).data!.Id!;
  page.cancel();
  const more = { dpwActionType: "CHECKLIST", sfProcessId: "a2P000000000009EAA" };
  const checklist = await technician.open("CL_VAN", Id, more);
  await checklist.save({ additionalInfo: { eventType: "saveNoValidation" } });
  checklist.cancel();
  // Deletes the order while it is still unknown to the org. The checklist that refers to it must
  // go along. Otherwise it would arrive with no order to belong to, which is what the query below
  // looks for.
  await SyncData.writeSyncRecords({ deleteRecords: [await Data.deleteRecord({ Id })] });
  expect(await technician.sync()).toBe(true);
  expect(await technician.askOrg("SELECT Id FROM ZAVAZ__Checklist__c WHERE ZAVAZ__What_Id__c = null")).toEqual([]);
});

it("takes in what a colleague answers in the same checklist, and asks only about the same question", async () => {
  const Id = "a5C000000000001EAA";
  const field = "ZAVAZ__ChecklistJSON__c";
  const query = `SELECT ${field} FROM ZAVAZ__Checklist__c WHERE Id = '${Id}'`;
  const atOrg = async () => JSON.parse((await technician.askOrg(query))[0]![field] as string);
  const here = () => JSON.parse(technician.device.read<Record<string, string>>(query)[0]![field]!);
  const colleague = await Office.open(org);
  // A checklist keeps its answers in one field. The colleague's change therefore reads the org's
  // present answers first and adds to them, since writing the new answer by itself would wipe out
  // the others.
  const answerElsewhere = async (answers: object) =>
    colleague.change("ZAVAZ__Checklist__c", { Id, [field]: JSON.stringify({ ...(await atOrg()), ...answers }) });
  const additionalInfo = { dpwActionType: "CHECKLIST", targetId: Id, sfProcessId: "a2P000000000008EAA" };
  const page = await technician.open("CL_SAFETY", WORK_ORDER, additionalInfo);
  const answer = (question: string, value: unknown) => {
    page.type(question, value);
    return page.save({ additionalInfo: { eventType: "saveNoValidation", toModelOnly: true } });
  };

  await answerElsewhere({ Q7: "Colleague's remark" });
  expect(await technician.sync()).toBe(true); // while the page is open
  await answer("Q4", 4.2);
  await answerElsewhere({ Q2: "Helmet" }); // before the save has gone up
  expect(await technician.sync()).toBe(true);
  const together = { Q2: "Helmet", Q3: "Hose set;Filter", Q4: 4.2, Q7: "Colleague's remark" };
  expect([await atOrg(), here()]).toMatchObject([together, together]);

  await answer("Q4", 4.3);
  const line = technician.device.technician;
  const { post } = line;
  // Lets the colleague answer at the moment when the device's own update is on its way. The real
  // `post` is put back first, so this happens once and the colleague's request is not caught in
  // turn.
  line.post = async <Body>(...request: Parameters<typeof post>) => {
    if (JSON.stringify(request).includes("PUT_UPDATE")) {
      line.post = post;
      await answerElsewhere({ Q7: "Longer remark" }); // while the save is on its way
    }
    return post<Body>(...request);
  };
  // The result of this first run is left open, because the org's checklist changes under it. The
  // second has to succeed, with Q4 from the technician and Q7 from the colleague on both sides.
  await technician.sync();
  expect(await technician.sync()).toBe(true);
  Object.assign(together, { Q4: 4.3, Q7: "Longer remark" });
  expect([await atOrg(), here()]).toMatchObject([together, together]);

  await answer("Q8", "Mine");
  page.cancel();
  await answerElsewhere({ Q5: "2026-12-24", Q8: "Theirs" });
  await technician.sync();
  // Both have answered Q8, so one question is left for the technician. Q5 was answered by the
  // colleague alone and needs no decision.
  expect(technician.device.read("SELECT Id FROM ClientSyncConflict")).toEqual([{ Id }]);
  await answerElsewhere({ Q5: "2026-12-25" }); // until the technician has decided
  await technician.sync();
  await answerElsewhere({ Q5: "2026-12-26" });
  technician.device.run("UPDATE ClientSyncConflict SET override_flag = 'CLIENT_OVERRIDE'");
  expect(await technician.sync()).toBe(true);
  // While the question was open, the colleague changed Q5 twice more. The technician's decision is
  // about Q8. It must not carry along the answers as they were when the conflict arose, and so Q5
  // has the last date.
  expect(await atOrg()).toMatchObject({ ...together, Q5: "2026-12-26", Q8: "Mine" });

  const last = await technician.open("CL_SAFETY", WORK_ORDER, additionalInfo);
  await last.save({ ...CONFIRMED, additionalInfo: { eventType: "submit" } });
  last.cancel();
  const completed = { ZAVAZ__Status__c: "Completed", ZAVAZ__Completed_By__c: "005000000000003AAA" };
  await colleague.change("ZAVAZ__Checklist__c", { Id, ...completed, ZAVAZ__Completed_On__c: "2026-12-26T08:00:00Z" });
  expect(await technician.sync()).toBe(true);
  // Both have completed the checklist, the technician on the device and the colleague at the org.
  // They agree on the status, so nothing is left to send or to ask.
  expect([logged(), technician.device.read("SELECT Id FROM ClientSyncConflict")]).toEqual([[], []]);
});

it.each([
  ["WO_EDIT", "a0W000000000005EAA"],
  ["WO_PRICE", "a0W000000000012EAA"], // doesn't show it
])("knows a record type by the name that mappings have for it, in %s", async (process, order) => {
  const page = await technician.open(process, order);
  const root = page.engine.getPageMetaData()!;
  // Sets the record type as a mapping does, with its name where the page would have an id. The
  // page has to recognize it, and the stored order must contain the id, as the last line checks.
  root.getBindingHash()["RecordTypeId"]!.setValue({ key: "Installation", value: "Installation" });
  expect(root.getHeaderMetaModel().getCurrentRecordTypeInfo()?.fixedName).toBe("Installation");
  await save(page);
  const stored = technician.device.read(`SELECT RecordTypeId FROM ${ORDER} WHERE Id = '${order}'`);
  expect(stored).toEqual([{ RecordTypeId: "012000000000002AAA" }]);
});

it("prices a line whose record type a mapping has set by its name", async () => {
  initPricing();
  const page = await technician.open("WO_PRICE", "a0W000000000006EAA");
  await page.press("Get Price");
  const total = page.valueOf("ZAVAZ__Proforma_Invoice_Amount__c");
  const grid = page.grid("All lines");
  // The record type is written by its name into a line that has been priced before. If pricing
  // looked for an id here, it would not know the line's kind, and the second total would differ
  // from the first.
  grid.section.fill(grid.rows[0]!, "RecordTypeId", { key: "Usage/Consumption", value: "Usage/Consumption" });
  await page.press("Get Price");
  expect(page.valueOf("ZAVAZ__Proforma_Invoice_Amount__c")).toBe(total);
  page.cancel();
});

it("keeps the price of a new line that nobody has opened, as when several parts are added at once", async () => {
  initPricing();
  const order = "a0W000000000006EAA";
  const page = await technician.open("WO_PRICE", order);
  await page.press("Get Price");
  const before = page.valueOf("ZAVAZ__Proforma_Invoice_Amount__c") as number;
  const grid = page.grid("All lines");
  await grid.section.addNew({ onAddRecordsComplete() {} });
  const chosen = { ZAVAZ__Line_Type__c: "Parts", ZAVAZ__Product__c: "01t000000000003AAA" };
  // The values go straight into the new row, without opening its editors. That is how a line looks
  // that was added together with others. The price has to reach the row's data nevertheless, or
  // the save would store the line without it.
  for (const [name, key] of Object.entries(chosen)) grid.section.fill(grid.rows.at(-1)!, name, { key, value: key });
  await page.press("Get Price");
  expect(page.valueOf("ZAVAZ__Proforma_Invoice_Amount__c")).toBe(before + 9);
  await save(page);
  expect(await technician.sync()).toBe(true);
  // `QUANTITY` is declared further down in the file. That works because this code runs after the
  // whole module has been evaluated. The price of 9 is the same amount by which the invoice total
  // has risen above.
  const stored = technician.device.read(
    `SELECT ZAVAZ__Actual_Price2__c AS each, ZAVAZ__Discount__c AS discount, ZAVAZ__Billable_Line_Price__c AS price
     FROM ${LINE} WHERE ZAVAZ__Service_Order__c = '${order}' AND ${QUANTITY} = 1 AND ZAVAZ__Product__c = '${chosen.ZAVAZ__Product__c}'`,
  );
  expect(stored).toEqual([{ each: 12.5, discount: 10, price: 9 }]);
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
  expect(await put(room, hall)).toBeUndefined();
  // The first parent is the hall itself, and the second is the room that already lies in it, which
  // would close a circle from hall to room to hall. The error has to come in both cases, and the
  // query then finds the room as the one place with such a parent.
  for (const parent of [hall, room]) expect(await put(hall, parent)).toContain("can't belong to itself");
  const places = `SELECT Id FROM ZAVAZ__Site__c WHERE ZAVAZ__Parent__c IN ('${hall}', '${room}')`;
  expect(technician.device.read(places)).toEqual([{ Id: room }]);
});

/** Runs a configuration sync while the org has these mishaps. */
async function configure(mishaps: Org["switches"]["mishaps"]): Promise<void> {
  // The mishaps last for this one sync. The result is not checked, as some are meant to disturb
  // it. With an empty list this also serves to clean up: it loads the office's configuration again
  // after a test has changed the tables on the device.
  org.switches.mishaps = mishaps;
  await technician.sync("CONFIG");
  org.switches.mishaps = [];
}

it.each([
  ["hides", () => []],
  ["shortens", (field: object) => ({ ...field, length: 10 })],
])("says what was typed in a field that the office %s while the page is open", async (_, change) => {
  await save(await technician.open("WO_EDIT", WORK_ORDER)); // with what the page itself fills in
  const page = await technician.open("WO_EDIT", WORK_ORDER);
  page.type("ZAVAZ__City__c", "Ring at <gate 2>");
  page.type("ZAVAZ__Zip__c", "23683");
  const { technician: connection } = technician.device;
  const { get } = connection;
  connection.get = async (path) => {
    const answer = await get<never>(path);
    // Other answers pass unchanged. In the description of the order, the city is either dropped,
    // as `flatMap` leaves out an empty list, or gets a length of 10, which the typed text exceeds.
    // The postal code stays as it was and must not be named in the message.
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
  // "Needle sticks" has 13 characters, so a limit of 10 cuts it. This changes the org's own
  // definition of the field, which is why the former length is kept and set again at the end. The
  // page still shows the whole text, and the message quotes it before anything is lost.
  field.length = 10;
  await configure([]);
  const again = await technician.open("WO_EDIT", WORK_ORDER);
  expect(again.grid("Labour").lines[line]).toMatchObject({ ZAVAZ__Work_Description__c: "Needle sticks" });
  expect(technician.messages).toMatchObject([{ text: expect.stringMatching(/shortened.*: "Needle sticks"$/) }]);
  technician.confirm();
  again.engine.draft.forget();
  again.cancel();
  field.length = length;
  await configure([]);
});

it("saves an order whose lines the office hides, says which of their changes are lost, and leaves sums over them alone", async () => {
  const order = `SELECT ZAVAZ__City__c AS city, ZAVAZ__Estimated_Total__c AS total FROM ${ORDER} WHERE Id = '${WORK_ORDER}'`;
  const open = async (city: string) => {
    const page = await technician.open("WO_EDIT", WORK_ORDER);
    page.type("ZAVAZ__City__c", city);
    return page;
  };
  await save(await open("Bosau"));
  const [before] = technician.device.read<{ total: number }>(order);
  expect(before!.total).toBeGreaterThan(0);
  // Opened while the lines can still be read, and saved when they can't. The next page is opened
  // without them from the start. In both cases a sum over no lines would be 0, and the stored
  // total has to survive that.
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
  // The city is stored although the line can't be. The pattern allows exactly one line of text
  // after the first, for the one changed part, so unchanged lines are not reported as lost.
  expect(await page.save(CONFIRMED)).toMatchObject({
    error: expect.stringMatching(/^Not everything.*\nParts 1 [^\n]*$/),
  });
  page.cancel();
  expect(technician.device.read(order)).toEqual([{ city: "Neustadt", total: before!.total }]);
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
    for (const page of [customer, order]) page.close();
    return [!isClosed(customer, "Phone"), !isClosed(order, "ZAVAZ__City__c"), allowNewLines];
  };
  expect(await look()).toEqual([true, true, true]);
  // Rights are read from this shared list when the configuration is synced. Account closes the
  // phone number. The entry for lines takes away the adding of parts but leaves the city open,
  // because that belongs to the order. `splice(-2)` removes these two entries again.
  readOnly.push("Account", LINE);
  await configure([]);
  expect(await look()).toEqual([false, true, false]);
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
    // The quantity is set even if the editor is closed, as a stray input would do. In the second
    // call 5 must therefore be kept out by the page, and not by this function.
    grid.openLine(line);
    const editor = grid.editors.get("ZAVAZ__Actual_Quantity2__c")!;
    const isOpen = !editor.compositionMetamodel.readOnly;
    editor.change(quantity);
    grid.confirmLine();
    return isOpen;
  };
  const added = await grid.add({ ZAVAZ__Product__c: { key: "01t000000000001AAA", value: "Pump" } });
  await page.save(CONFIRMED);
  // The line is stored but still unknown to the org, so it can be changed after its first save.
  // After the sync the org has it, and the same line is closed.
  expect(order(added, 4)).toBe(true);
  await page.save(CONFIRMED);
  expect(await technician.sync()).toBe(true);
  expect(order(added, 5)).toBe(false);
  const Id = currentIdOf(grid.lines[added]!.Id)!;
  // A quantity that a rule on the page would object to, in a line that the technician can no
  // longer correct. The save has to go through all the same, and neither formulas nor pricing may
  // leave a change of the line waiting for upload.
  await (await Office.open(org)).change(LINE, { Id, ZAVAZ__Actual_Quantity2__c: 101 }); // more than a rule allows
  expect(await technician.sync()).toBe(true);
  await save(page);
  initPricing();
  const priced = await technician.open("WO_PRICE", "a0W000000000006EAA");
  await priced.press("Get Price");
  await save(priced);
  expect(await technician.sync()).toBe(true);
  expect(logged()).toEqual([]);
  final.splice(0);
  expect(await technician.sync("CONFIG")).toBe(true);
});

it("makes nothing out of an order that the technician may only change, and says so before anything is typed", async () => {
  const { given } = readData<{ Technician: { given: string[] } }>("rights").Technician;
  const open = async (process: string) => {
    const page = await technician.open(process, "a0W000000000003EAA");
    const lines = page.grids.get("Parts")?.lines.length;
    page.close();
    // `splice(0)` returns the messages and empties the list in one step, so each call reports its
    // own. The second value tells a grid without lines, 0, from a page that has no grid at all,
    // undefined.
    return [technician.messages.splice(0).map(({ text }) => text), lines];
  };
  onTestFinished(() => void given.splice(0));
  given.push(LINE);
  expect(await technician.sync("CONFIG")).toBe(true);
  expect(await open("WO_FOLLOWUP")).toEqual([[], 0]);
  expect(await open("WO_REORDER")).toEqual([[], 0]);
  given.push(ORDER);
  expect(await technician.sync("CONFIG")).toBe(true);
  expect(await open("WO_FOLLOWUP")).toEqual([["Only the office can add this."], undefined]);
  given.splice(0);
  expect(await technician.sync("CONFIG")).toBe(true);
});

it("keeps what was typed when a page is saved twice at once while a sync runs", async () => {
  const page = await technician.open("WO_EDIT", WORK_ORDER);
  page.type("ZAVAZ__City__c", "Eutin");
  // Pretends that a sync is running, so both saves take the path meant for that case. They start
  // together, and neither may put the old city back into the editor while the other is at work.
  const isRunning = vi.spyOn(technician.device.manager, "getIsRunning").mockReturnValue(true);
  await Promise.all([page.save(CONFIRMED), page.save(CONFIRMED)]);
  // Has to come before `technician.sync()`, which waits as long as `getIsRunning()` is true and
  // would otherwise wait for the end of a sync that doesn't exist.
  isRunning.mockRestore();
  const shown = page.editors.get("ZAVAZ__City__c")!.value;
  await save(page);
  const city = `SELECT ZAVAZ__City__c AS city FROM ${ORDER} WHERE Id = '${WORK_ORDER}'`;
  expect(await technician.sync()).toBe(true);
  expect([shown, technician.device.read(city)]).toEqual(["Eutin", [{ city: "Eutin" }]]);
});

it("makes a new order also where the office has put a condition on that, which no record can meet yet", async () => {
  // Borrows the condition of another process's target for the page that makes new orders. A record
  // that doesn't exist yet can't fulfil it, so the condition must not be applied to the opening of
  // this page.
  technician.device.run(`UPDATE SFProcessComponent SET expression_id =
      (SELECT expression_id FROM SFProcessComponent WHERE process_id = 'a2P000000000003EAA' AND component_type = 'TARGET')
    WHERE process_id = 'a2P000000000005EAA' AND component_type = 'TARGET'`);
  const page = await technician.open("WO_CREATE");
  expect(page.valueOf("ZAVAZ__Order_Status__c")).toMatchObject({ key: "Open" });
  page.cancel();
});

it("looks for what goes with the name of another field's record, whatever the page shows of that", async () => {
  technician.device.run("INSERT INTO Contact (Id, Name) VALUES ('003000000000777AAA', 'Northfield Dairy')");
  const page = await technician.open("WO_EDIT", WORK_ORDER);
  // The key is the dairy's, but the text shown is "Kiel". The lookup for contacts has to take the
  // name from the company's record. If it used the text on the page, it would not find the contact
  // added above.
  page.type("ZAVAZ__Company__c", { key: "001000000000001AAA", value: "Kiel" });
  const contact = page.editors.get("ZAVAZ__Contact__c")!.compositionMetamodel as DPXPageReferenceField;
  setPackageField((contact.getData() as LayoutField).fieldDetail, "Lookup_Query_Field__c", "Name");
  const lookup = contact.getLookupModel();
  await new Promise<void>((handler) =>
    lookup.invoke({ callType: "DATA", bOverrideRelatedLookup: false }, { handler: () => handler() }),
  );
  expect(lookup.getResultData()).toMatchObject([{ Name: "Northfield Dairy" }]);
  page.cancel();
});

it("runs events on what others have changed since, and not only on what the page began with", async () => {
  const office = await Office.open(org);
  const page = await technician.open("WO_EDIT", "a0W000000000006EAA");
  const grid = page.grid("Parts");
  const { length: count } = grid.lines;
  page.type("ZAVAZ__City__c", "Husum");
  await office.delete(LINE, grid.lines[0]!.Id!);
  expect(await technician.sync()).toBe(true);
  await grid.add();
  // The snippet that runs for a new line writes the number of lines into a note. One line was
  // deleted by the office and one was added, so the number is the same as at the start. Counting
  // the lines that the page began with would give one more.
  expect(page.engine.getTargetData()!.getData()!.getRawValues()).toMatchObject({
    ZAVAZ__Visit_Note__c: { fieldvalue: { key: `${count} parts lines` } },
    ZAVAZ__City__c: { fieldvalue: { key: "Husum" } },
  });
  page.cancel();
});

it.each([
  ["where lines are added that are made out of its own", "WO_REORDER", "24377"],
  ["where it was made on the same page", "WO_FOLLOWUP", "24340"],
])("runs events on the order as others have left it, also %s", async (_, process, zip) => {
  const office = await Office.open(org);
  const page = await technician.open(process, WORK_ORDER);
  // The follow-up order must be known to the org before the office can change it, so it is saved
  // and synced first. Its page stays open and gets another input, which makes it a page at work
  // when the office's postal code arrives.
  if (process === "WO_FOLLOWUP") {
    await page.save(CONFIRMED);
    expect(await technician.sync()).toBe(true);
    page.type("ZAVAZ__City__c", "Husum");
  }
  const grid = page.grid("Parts");
  const { length: count } = grid.lines;
  await office.change(ORDER, { Id: currentIdOf(page.engine.recordId!), ZAVAZ__Zip__c: zip });
  expect(await technician.sync()).toBe(true);
  await grid.add();
  expect(page.engine.getTargetData()!.getData()!.getRawValues()).toMatchObject({
    ZAVAZ__Visit_Note__c: { fieldvalue: { key: `${count + 1} parts lines` } },
    ZAVAZ__Zip__c: { fieldvalue: { key: zip } },
  });
  page.cancel();
});

const QUANTITY = "ZAVAZ__Actual_Quantity2__c";

/** Opens an order after replacing the code of the snippet `name`. The code can use `order` and `parts`. */
async function openWithSnippet(name: string, code: string, order: string, process = "WO_EDIT"): Promise<OpenPage> {
  // The code is put into a frame that gives it the header record and the first section's records,
  // and hands the whole context back at the end. It works on that context by changing it, so it
  // needs no return of its own.
  const text = `var order = context.headerRecord.records[0], parts = context.detailRecords[0]; ${code}; $RETURN(context);`;
  const where = `WHERE Name = '${name}'`;
  const [before] = technician.device.read<{ text: string }>(`SELECT ZAVAZ__Data__c AS text FROM ${SNIPPET} ${where}`);
  const write = (text: string) =>
    technician.device.run(`UPDATE ${SNIPPET} SET ZAVAZ__Data__c = ${sqlLiteral(text)} ${where}`);
  // The new text is stored before the page opens, because some snippets run on opening. The former
  // text returns when the test ends. `sqlLiteral` is needed here as the code contains quotes.
  write(text);
  onTestFinished(() => void write(before!.text));
  return technician.open(process, order);
}

const storedParts = (order: string) =>
  technician.device.read<{ Id: string; quantity: number }>(
    `SELECT Id, ${QUANTITY} AS quantity FROM ${LINE}
     WHERE ZAVAZ__Service_Order__c = '${order}' AND ZAVAZ__Line_Type__c = 'Parts' ORDER BY Id`,
  );

it.each([
  ["out of nothing", `{ targetRecordAsKeyValue: [{ key: "ZAVAZ__Line_Type__c", value: "Parts" }] }`],
  ["out of another one", "{ targetRecordAsKeyValue: parts.records[0].targetRecordAsKeyValue }"],
])("takes a line that a snippet has made %s for no other, when it is typed in or removed", async (_, line) => {
  const order = "a0W000000000012EAA";
  const before = storedParts(order);
  const page = await openWithSnippet("Start work", `parts.records.push(${line})`, order);
  // Pressed twice, the snippet adds two lines that look alike and have no record id. In the second
  // case they also share their values with the first part. The last one is removed and the other
  // typed into, so a mix-up would show as a wrong line deleted or changed.
  await page.press("Start work");
  await page.press("Start work");
  const parts = page.grid("Parts");
  await removeLine(page.engine, parts.section.layoutId, parts.lines.at(-1)!);
  parts.openLine(parts.lines.length - 1);
  parts.editors.get(QUANTITY)!.change(42);
  writeDraft(page);
  await technician.restart();
  await save(await technician.open("WO_EDIT", order));
  expect(storedParts(order)).toEqual([...before, { Id: expect.any(String), quantity: 42 }]);
});

it("deletes a line that a snippet names as deleted, in all sections, and none that it only leaves out", async () => {
  technician.device.run("UPDATE SFProcessComponent SET expression_id = '' WHERE Id = 'C_WO_EDIT_LABOUR'");
  const order = "a0W000000000012EAA";
  const before = storedParts(order);
  // The first line is named in `deleteRecID` and taken out, while the last is just taken out. Only
  // the naming counts as a deletion: the second must still be stored after the save.
  const code = "parts.deleteRecID.push(parts.records.shift().targetRecordId); parts.records.pop()";
  const page = await openWithSnippet("Start work", code, order);
  const { Id } = page.grid("Parts").lines[0]!;
  await page.press("Start work");
  expect([...page.grid("Parts").lines, ...page.grid("Labour").lines].map((line) => line.Id)).not.toContain(Id);
  await save(page);
  expect(storedParts(order)).toEqual(before.filter((line) => line.Id !== Id));
  await configure([]);
});

/** Makes the snippets that run when a page opens run before a save instead. */
function runSnippetBeforeSave(): void {
  // Works on the layout's text, so it has to be called before the page is opened. The cached
  // layouts go too, and the configuration sync at the end brings the usual events back.
  technician.device.run(`UPDATE SFPageLayout SET page_data = replace(page_data, 'On Load', 'Before Save/Update')
    WHERE page_layout_id = 'PL_WO_EDIT'`);
  technician.device.run("DELETE FROM ClientCache WHERE key LIKE 'PURGE_ON_CONFIG_SYNC.%'");
  onTestFinished(() => configure([]));
}

it.each([
  ["prices", `put(parts.records[0].targetRecordAsKeyValue, "ZAVAZ__Actual_Price2__c", 100)`, 100],
  ["the sum itself", `put(order.targetRecordAsKeyValue, "ZAVAZ__Estimated_Total__c", 7)`, 7],
  ["nothing but the lines that it answers", "parts.records.pop()", 100],
])("saves the sum that follows when a snippet has just changed %s", async (_, code, sum) => {
  const order = "a0W000000000013EAA";
  runSnippetBeforeSave();
  const page = await openWithSnippet("Visit note", code, order);
  const heard: string[] = [];
  // Notes the type of each event that the page runs. The list must have one entry: if the sum
  // changes after the snippet, it has to be worked out again without running the snippet a second
  // time.
  const note = ({ data }: Event<RequestData<"DPXDELIVERY.INVOKE_EVENTS">>) =>
    heard.push(...data!.request.events.map(({ eventType }) => eventType));
  page.engine.getEventBus().bind("DPXDELIVERY.INVOKE_EVENTS", note);
  const { data } = await save(page);
  expect(heard).toEqual(["Before Save"]);
  const stored = `SELECT ZAVAZ__Estimated_Total__c AS sum FROM ${ORDER} WHERE Id = '${order}'`;
  // The cases build on one another in the same order. The first gives its part a price of 100. The
  // second sets the total itself to 7, and that stays. The third leaves a line out of its answer,
  // which deletes nothing, so the sum is 100 again.
  expect([data["ZAVAZ__Estimated_Total__c"], technician.device.read(stored)]).toEqual([sum, [{ sum }]]);
  expect(await technician.sync()).toBe(true);
  expect(technician.device.read(stored)).toEqual([{ sum }]);
});

it("saves an order also where somebody else who hears of its events fails", async () => {
  runSnippetBeforeSave();
  const page = await technician.open("WO_EDIT", "a0W000000000013EAA");
  // The listener is bound to the page's own event bus and fails when the events are announced. The
  // snippet and the save must not depend on it.
  page.engine.getEventBus().bind("DPXDELIVERY.INVOKE_EVENTS", () => {
    throw new Error("An office's module has failed");
  });
  page.type("ZAVAZ__City__c", "Preetz");
  expect((await save(page)).data).toMatchObject({ ZAVAZ__City__c: "Preetz" });
});

it("gives the page back when an office's own way of running events never answers", async () => {
  const page = await technician.open("WO_EDIT", "a0W000000000014EAA");
  const operations = KLOR.Package("com.tarvonel.client.offline.sal.model.dpxdelivery.operations");
  const { InvokeEvent: own } = operations;
  const asked = vi.fn();
  // Takes the place of the operation that runs events, with one that does nothing. The page would
  // wait for its answer without end, so it has to give up by itself. The former operation is
  // registered again when the test is over.
  operations.Class("InvokeEvent", Operation, { performAsync: asked });
  onTestFinished(() => {
    vi.useRealTimers();
    operations.Class("InvokeEvent", own as never);
  });
  // Only the interval functions are replaced, so promises and other timers still work. This has to
  // happen before the button is pressed, because an interval that was started with the real
  // function would not follow the clock that is moved on below.
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
  const outcome = Promise.resolve(page.press("Start work")).catch(String);
  await vi.waitFor(() => expect(asked).toHaveBeenCalled());
  // Five minutes pass at once. That is done after the operation has been called, when the page has
  // begun to wait. The failure is already turned into a text by `catch(String)` above.
  vi.advanceTimersByTime(300_000);
  expect(await outcome).toContain("never said");
  page.cancel();
});

it("shows the sum that follows as soon as a button has changed prices", async () => {
  const code = `put(parts.records[0].targetRecordAsKeyValue, "ZAVAZ__Actual_Price2__c", 100)`;
  const page = await openWithSnippet("Start work", code, "a0W000000000014EAA");
  await page.press("Start work");
  expect(page.valueOf("ZAVAZ__Estimated_Total__c")).toBe(100);
  page.cancel();
});

it("shows the sum without a line as soon as that is removed", async () => {
  const page = await technician.open("WO_EDIT", "a0W000000000014EAA");
  const parts = page.grid("Parts");
  const total = () => Number(page.valueOf("ZAVAZ__Estimated_Total__c"));
  const before = total();
  const { ZAVAZ__Estimated_Line_Total__c: price } = parts.lines[0]! as Record<string, unknown>;
  await removeLine(page.engine, parts.section.layoutId, parts.lines[0]!);
  // Compared with a tolerance, since sums of prices in floating point can differ in the last
  // digits. The next check makes sure that the removed line had a price, as the total would
  // otherwise stay the same and show nothing.
  expect(total()).toBeCloseTo(before - Number(price));
  expect(Number(price)).toBeGreaterThan(0);
  page.cancel();
});

it("shows the sum with all lines as soon as several parts are chosen", async () => {
  const page = await technician.open("WO_EDIT", "a0W000000000014EAA");
  const grid = page.grid("Parts");
  // Without an event for new lines no snippet runs, and with it goes the recalculation that
  // follows one. The sum has to be made nevertheless.
  vi.spyOn(grid.section, "getEventInfoFor").mockReturnValue(undefined); // most offices run no snippet then
  const total = () => Number(page.valueOf("ZAVAZ__Estimated_Total__c"));
  const before = total();
  page.type("ZAVAZ__City__c", "Typed meanwhile");
  // Imitates the small part of a grid's store that the section uses. Both functions read the rows
  // when they are called, so they also know the lines that are being added.
  const getStore = () => ({ getCount: () => grid.rows.length, getAt: (index: number) => grid.rows[index] });
  const pairs = ["01t000000000003AAA", "01t000000000004AAA"].map((key) => ({ key, value: key }));
  const chosen = [100, 150].map((ZAVAZ__List_Price__c, at) => ({ Id: pairs[at]!.key, ZAVAZ__List_Price__c }));
  await grid.section.addMultipleNew({ getStore, onAddRecordsComplete() {} }, pairs, chosen);
  // The list prices of 100 and 150 raise the total by 250, both lines counted and not just the
  // first. The city typed beforehand has to survive the addition.
  expect([total(), page.valueOf("ZAVAZ__City__c")]).toEqual([before + 250, "Typed meanwhile"]);
  page.cancel();
});

it("keeps corrections of what a snippet has done when the page opened, when the technician comes back from a line", async () => {
  const code = `put(order.targetRecordAsKeyValue, "ZAVAZ__City__c", "On site")`;
  const page = await openWithSnippet("Visit note", code, "a0W000000000012EAA");
  page.type("ZAVAZ__City__c", "Corrected there");
  await page.save(CONFIRMED);
  // Coming back from a line loads the page anew. The snippet for opening would then set the city
  // to "On site" again, over the saved correction.
  await page.visitLine(page.grid("Parts").lines[0]!.Id);
  expect(page.valueOf("ZAVAZ__City__c")).toBe("Corrected there");
  page.cancel();
});

it("keeps corrections of what a snippet has done when the page opened, and adds its line once, when the power goes", async () => {
  const code = `put(order.targetRecordAsKeyValue, "ZAVAZ__City__c", "On site"); parts.records.push({})`;
  const page = await openWithSnippet("Visit note", code, "a0W000000000012EAA");
  const { length: count } = page.grid("Parts").lines;
  page.type("ZAVAZ__City__c", "Corrected");
  writeDraft(page);
  await technician.restart();
  const again = await technician.open("WO_EDIT", "a0W000000000012EAA");
  // `count` already includes the line that the snippet added at the first opening. If the
  // snippet's work were done again on top of the draft, there would be one line more.
  expect([again.valueOf("ZAVAZ__City__c"), again.grid("Parts").lines.length]).toEqual(["Corrected", count]);
  again.engine.draft.forget();
  again.cancel();
});

it("leaves a time empty that was cleared in a new order before the power went, although its process fills it", async () => {
  const [order, time] = ["a0W000000000012EAA", "ZAVAZ__Scheduled_Date_Time__c"];
  const page = await technician.open("WO_FOLLOWUP", order);
  expect(page.valueOf(time)).toBeTruthy();
  // An empty value that somebody has chosen differs from one that was not touched. The draft has
  // to record the clearing itself, since the process fills in the time again when the page is
  // opened.
  page.editors.get(time)!.change(undefined);
  writeDraft(page);
  await technician.restart();
  const again = await technician.open("WO_FOLLOWUP", order);
  expect(again.valueOf(time)).toBeFalsy();
  again.engine.draft.forget();
  again.cancel();
});

const COPYING = ["WO_REORDER", "WO_FOLLOWUP"];

/** Opens a page that creates expenses from the parts of an order, and adds them up. */
function openCopying(process: string): Promise<OpenPage> {
  const { device } = technician;
  // Copied lines become expenses, although the page shows them in the section for parts. When they
  // are read back by their type, they no longer belong there, which is the case that the tests
  // with this function are about.
  const copyAs = (type: string) =>
    device.run(`UPDATE SFObjectMappingComponent SET mapping_value = '${type}'
      WHERE object_mapping_id IN ('MAP_LINE_COPY', 'MAP_ORDERED_PART') AND target_field_name = 'ZAVAZ__Line_Type__c'`);
  copyAs("Expenses");
  // Gives this process the formulas of the edit page. The join supplies the id of the one process
  // with this name, and `replace` moves each rule to the matching node, for instance from
  // C_WO_EDIT_PARTS to C_WO_REORDER_PARTS.
  device.run(`INSERT INTO SFProcessBusinessRule (target_manager, business_rule, process_node_object, sequence)
    SELECT process_id, business_rule, replace(process_node_object, 'WO_EDIT', '${process}'), sequence
    FROM SFProcess, SFProcessBusinessRule WHERE process_unique_id = '${process}' AND business_rule LIKE 'FU_%'
      AND process_node_object LIKE 'C_WO_EDIT%'`);
  device.run("DELETE FROM ClientCache WHERE key LIKE 'PURGE_ON_CONFIG_SYNC.%'");
  onTestFinished(() => configure([]));
  return technician.open(process, WORK_ORDER);
}

it.each(COPYING)(
  "sends the sum of copied lines as %s has shown it, whatever kind of lines they are now",
  async (process) => {
    const page = await openCopying(process);
    const edited = { [QUANTITY]: 2, ZAVAZ__Actual_Price2__c: 1000, ZAVAZ__Is_Billable__c: true };
    page.grid("Parts").edit(0, edited);
    const { data } = await save(page);
    // One line alone is worth 2 × 1000, so a smaller total would mean that the edited copy is not
    // in the sum. After the upload, the org has to have the very number that the page has saved.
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
  // Takes the lines out of what was saved: they have a parent, while a new order has none and is
  // dropped by the empty list. The ids are translated after the sync, when the org has assigned
  // its own.
  const made = syncInsertRecords.flatMap(({ Id, parentId }) => (parentId ? currentIdOf(Id) : [])).sort();
  expect(made).not.toEqual([]);
  await page.engine.processPageData();
  // After reading its data again, the page has to show the lines that it has made. Their sources
  // would look much the same but have other ids, and a change to them would go into the wrong
  // order.
  expect(idsIn(page)).toEqual(made);

  page.grid("Parts").edit(0, { [QUANTITY]: 5 });
  writeDraft(page);
  await technician.restart();
  const again = await technician.open(process, WORK_ORDER);
  expect(idsIn(again)).toEqual(made);
  again.engine.draft.forget();
  again.cancel();
});

it("tells who comes back to the page of an order that the office has taken away, and nobody who saves its customer", async () => {
  const { engine } = await technician.open("WO_VIEW", WORK_ORDER);
  const [Id] = technician.device
    .read<{ id: string }>(`SELECT ZAVAZ__Company__c AS id FROM ${ORDER} WHERE Id = '${WORK_ORDER}'`)
    .map(({ id }) => id);
  const rename = (from: string, to: string) =>
    technician.device.run(`UPDATE ${ORDER} SET Id = '${to}' WHERE Id = '${from}'`);
  rename(WORK_ORDER, "elsewhere");
  onTestFinished(() => void rename("elsewhere", WORK_ORDER));
  const reading = vi.spyOn(engine, "processPageData");
  const customer = await technician.open("ACCOUNT_EDIT", Id!);
  engine.appDataHasBeenUpdated({ type: "EDIT", engine: customer.engine, changedData: [{ Id: Id! }] });
  customer.cancel();
  await reading.mock.results[0]!.value;
  expect(technician.messages).toEqual([]);
  engine.notifyDataChange({ recordId: WORK_ORDER });
  await reading.mock.results[1]!.value;
  expect(technician.messages.splice(0)).toMatchObject([{ text: "This record is not on the device" }]);
});

it("lets a snippet prepare a new order once, and not again when the technician comes back from one of its lines", async () => {
  const events = "'$.header.pageEvents'";
  technician.device.run(`UPDATE SFPageLayout SET page_data = json_set(page_data, ${events},
    (SELECT json(json_extract(page_data, ${events})) FROM SFPageLayout WHERE page_layout_id = 'PL_WO_EDIT'))
    WHERE page_layout_id = 'PL_WO_FOLLOWUP'`);
  technician.device.run("DELETE FROM ClientCache WHERE key LIKE 'PURGE_ON_CONFIG_SYNC.%'");
  onTestFinished(() => configure([]));
  const code = `put(order.targetRecordAsKeyValue, "ZAVAZ__City__c", "On site"); parts.records.push({})`;
  const page = await openWithSnippet("Visit note", code, "a0W000000000012EAA", "WO_FOLLOWUP");
  expect(page.valueOf("ZAVAZ__City__c")).toBe("On site");
  const { lines } = page.grid("Parts");
  page.type("ZAVAZ__City__c", "Corrected");
  await page.save(CONFIRMED);
  await page.visitLine(lines.at(-1)!.Id);
  expect([page.valueOf("ZAVAZ__City__c"), page.grid("Parts").lines.length]).toEqual(["Corrected", lines.length]);
  page.cancel();
});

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
  for (const target_field_name of ["ZAVAZ__Street__c", "ZAVAZ__Visit_Note__c"]) {
    const row = { object_mapping_id: "MAP_WO_FOLLOW", target_field_name, source_field_name: "ZAVAZ__Company__c" };
    technician.device.run(insertInto("SFObjectMappingComponent", row));
  }
  onTestFinished(() => configure([]));
  const { data } = await save(await technician.open("WO_FOLLOWUP", WORK_ORDER));
  expect(data).toMatchObject({ ZAVAZ__Street__c: "Northfield Dairy", ZAVAZ__Visit_Note__c: "001000000000001AAA" });
});

const comingBack: Record<string, (page: OpenPage, process: string) => Promise<OpenPage>> = {
  "one of its lines": async (page) => {
    // The same page object goes on after this, so it is returned as it is. After a power cut the
    // former page is of no use, and a newly opened one takes its place. The caller therefore has
    // to work with the returned page.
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
  // Adds a rule by which each copied line increases a field of its source by the line's quantity.
  // This is what has to be corrected later when the quantity changes or the line goes.
  device.run(insertInto("SFSourceUpdate", { ...row, source_field_name: field, target_field_name: QUANTITY }));
  if (table === ORDER) {
    // the order is the source of its new line, and the page saves it too
    device.run(`UPDATE SFProcessComponent SET object_name = '${ORDER}' WHERE component_type = 'SOURCECHILD'`);
    device.run(`INSERT INTO SFProcessComponent (Id, process_id, component_type, object_name)
      SELECT 'C_SOURCE', process_id, 'SOURCE', object_name FROM SFProcessComponent WHERE Id = 'C_${process}'`);
    // Without its condition, the section shows the new line whatever type it has. The source of
    // the line is the order in this case, and not another line.
    device.run(`UPDATE SFProcessComponent SET expression_id = '' WHERE Id = '${node}'`);
  }
  let page = await openCopying(process);
  const sourceId = page.grid("Parts").lines[0]!["sourceRecordId"];
  const read = (column: string, from: string, id: unknown) =>
    device.read<{ value: number }>(`SELECT ${column} AS value FROM ${from} WHERE Id = '${id}'`)[0]!.value;
  const visits = () => read("ZAVAZ__Visit_Count__c", ORDER, WORK_ORDER);
  const before = Number(read(field, table, sourceId));
  page.grid("Parts").edit(0, { [QUANTITY]: 200 });
  await page.save(CONFIRMED);
  const counted = visits();
  expect(await technician.sync()).toBe(true);
  page = await comingBack[away]!(page, process);

  // The line is searched by its quantity, because its position may be another one after the page
  // has been read again.
  const place = page.grid("Parts").lines.findIndex((line) => Number(line[QUANTITY]) === 200);
  for (const quantity of [50, 30]) {
    page.grid("Parts").edit(place, { [QUANTITY]: quantity });
    await page.save(CONFIRMED);
    // With 3 in the source at the start, 200 makes 203. Corrected to 50 it has to be 53, and then
    // 33 for 30. So a save adds the difference to the last one, here minus 150 and minus 20, and
    // not the whole quantity again.
    expect(Number(read(field, table, sourceId))).toBe(before + quantity);
  }
  await page.grid("Parts").remove(place);
  // The first save takes the last 30 out again, and the source is back at its first value. The
  // second has nothing to do, and must not subtract the removed line once more.
  for (const _ of ["removed", "nothing new"]) {
    await page.save(CONFIRMED);
    expect(Number(read(field, table, sourceId))).toBe(before);
  }
  if (table === LINE) expect(visits()).toBe(counted);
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
  // Moves the end by half an hour, so that 10:00:00 becomes 10:30:00. The beginning is not touched
  // on the page.
  const longer = planned.end.replace(":00:00", ":30:00");
  const page = await technician.open("KLOREVT_004", Id);
  page.type(end, longer);
  const day = planned.end.slice(0, 10);
  await office.change(EVENT, { Id, [start]: `${day}T20:00:00Z`, [end]: `${day}T21:00:00Z` });
  expect(await technician.sync()).toBe(true);
  await save(page);
  // Both times are saved as the page has shown them. If the untouched beginning were taken from
  // the office's change, the event would start at its new time in the evening and end before that.
  // As the office has moved the visit as well, the technician is asked.
  expect(readTimes()).toEqual({ start: planned.start, end: longer });
  expect(technician.device.read("SELECT Id FROM ClientSyncConflict")).toEqual([{ Id }]);
});

it("saves an event that was moved on a page with a length in place of an end, which the office's rules ask for", async () => {
  // Puts the length in the place of the end on the pages. The end is then a field that nobody
  // sees, and it has to be worked out from the beginning and the length.
  technician.device.run(
    `UPDATE SFPageLayout SET page_data = replace(page_data, '"EndDateTime"', '"DurationInMinutes"')`,
  );
  onTestFinished(() => configure([]));
  const page = await technician.open("EVT_004", "00U000000000004EAA");
  page.type("StartDateTime", "2031-06-16 14:00:00");
  await save(page);
  const ends = "SELECT EndDateTime AS 'end' FROM Event WHERE StartDateTime = '2031-06-16 14:00:00'";
  // Moved to 14:00, the event ends at 14:15, so it has kept its 15 minutes. An end left at its
  // former time would not fit the new beginning.
  expect(technician.device.read(ends)).toEqual([{ end: "2031-06-16 14:15:00" }]);
});

it.each([
  { process: "EVT_001", start: "StartDateTime", end: "EndDateTime" },
  { process: "KLOREVT_001", start: "ZAVAZ__StartDateTime__c", end: "ZAVAZ__EndDateTime__c" },
  // a whole-day event, until it gets times
  { process: "EVT_004", id: "00U000000000006EAA", start: "StartDateTime", end: "EndDateTime" },
])("lets no event end before it begins, also where the office has no rule for it: $process", async (example) => {
  // Takes away the office's rule for this process, so what stops the save has to be built into the
  // page. The end at 04:00 lies ten hours before the beginning on the same day, and not even a
  // confirmed save may accept it.
  technician.device.run(`DELETE FROM SFBusinessRule WHERE Id = 'BR_${example.process}'`);
  const page = await technician.open(example.process, example.id);
  page.type(example.start, "2031-06-16 14:00:00");
  page.type(example.end, "2031-06-16 04:00:00");
  expect(await page.save(CONFIRMED)).toMatchObject({ messages: ["End time cannot be before start time."] });
  page.cancel();
});

it("gives a new event another end than its mapping says where it begins later, and its page shows no end", async () => {
  // The mapping plans the end for 09:00. The technician then types 14:00 as the beginning, on a
  // page that shows a length and no end, so they could not notice that the two don't fit.
  const end = { object_mapping_id: "PLANNED", target_field_name: "EndDateTime", mapping_value: "2031-06-17 09:00:00" };
  technician.device.run(insertInto("SFObjectMappingComponent", end));
  technician.device.run("UPDATE SFProcessComponent SET value_mapping_id = 'PLANNED' WHERE Id = 'C_EVT_001'");
  technician.device.run(
    `UPDATE SFPageLayout SET page_data = replace(page_data, '"EndDateTime"', '"DurationInMinutes"')`,
  );
  technician.device.run("DELETE FROM ClientCache WHERE key LIKE 'PURGE_ON_CONFIG_SYNC.%'");
  onTestFinished(() => configure([]));
  const page = await technician.open("EVT_001");
  page.type("Subject", "Inspection");
  page.type("StartDateTime", "2031-06-17 14:00:00");
  await save(page);
  const ends = "SELECT EndDateTime AS 'end' FROM Event WHERE StartDateTime = '2031-06-17 14:00:00'";
  // The planned end would lie five hours before the beginning. The stored one is an hour after it,
  // so the end has followed the typed beginning.
  expect(technician.device.read(ends)).toEqual([{ end: "2031-06-17 15:00:00" }]);
});
