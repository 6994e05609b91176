/*
 * Tests that sums and prices of an order come out right, and the same on the device and in the
 * org, when several people work on it. The technician types on a page, saves and syncs, while
 * `Office` changes the org directly; the order of these steps decides what each side knows of the
 * other. Then the device's rows are compared with fixed numbers or with what `askOrg` returns.
 * Rows in `ClientSyncConflict` stand for questions to the technician: a test answers them by
 * setting `override_flag` and syncing again. Org and device are shared, so changed formulas and
 * configuration are put back.
 */
import { expect, it, onTestFinished, vi } from "vitest";
import "#lib/framework";
import { sqlLiteral } from "#lib/utils/sql-literal";
import { init as initPricing } from "#modules/com.tarvonel.client.offline.dpx.app.utils/src/pricingdefinition";
import { currentIdOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";
import { Office } from "#modules/com.tarvonel.client.sync/src/testing/office";
import { Refusal } from "#org/refusal";
import { removeLine } from "./screens/edit/remove-line.ts";
import {
  CONFIRMED,
  configure,
  LINE,
  logged,
  ORDER,
  org,
  QUANTITY,
  save,
  setFormula,
  technician,
  WORK_ORDER,
  writeDraft,
} from "./testing/org-and-technician.ts";

/**
 * Always about `WORK_ORDER`. Some tests have a `total` of their own that hides this one.
 */
const total = `SELECT ZAVAZ__Estimated_Total__c AS total FROM ${ORDER} WHERE Id = '${WORK_ORDER}'`;

it("makes sums of what a sync has brought while the page was open, and keeps what was changed there", async () => {
  const office = await Office.open(org);
  // like lines created by the office: the totals are empty, and the page fills them in without anybody typing them
  technician.device.run(`UPDATE ${LINE} SET ZAVAZ__Estimated_Line_Total__c = ''`);
  // The page has to be open before the office makes its changes, so that it holds the old lines
  // when it is saved after the sync.
  const page = await technician.open("WO_EDIT", WORK_ORDER);
  const grid = page.grid("Parts");
  const [, deleted, changed] = grid.lines.map(({ Id }) => Id!);
  page.type("ZAVAZ__City__c", "Husum");
  grid.edit(0, { ZAVAZ__Actual_Quantity2__c: 2 });
  await office.change(LINE, { Id: changed!, ZAVAZ__Actual_Quantity2__c: 4, ZAVAZ__Actual_Price2__c: 10 });
  await office.delete(LINE, deleted!);
  // The city is changed on both sides and becomes a conflict. The zip code is changed by the
  // office alone and has to get through the save of a page that still shows the old one.
  await office.change(ORDER, { Id: WORK_ORDER, ZAVAZ__City__c: "Kappeln", ZAVAZ__Zip__c: "24376" });
  expect(await technician.sync()).toBe(true);
  await save(page);
  const fields = "ZAVAZ__City__c, ZAVAZ__Zip__c, ZAVAZ__Estimated_Total__c";
  const stored = technician.device.read(`SELECT ${fields} FROM ${ORDER} WHERE Id = '${WORK_ORDER}'`);
  // The line that the office has changed gives 4 × 10 = 40 of the 65, the remaining parts give 25.
  // The deleted line must not count, though the page had it.
  expect(stored).toEqual([{ ZAVAZ__City__c: "Husum", ZAVAZ__Zip__c: "24376", ZAVAZ__Estimated_Total__c: 65 }]);
  const conflicts = technician.device.read("SELECT Id FROM ClientSyncConflict");
  expect(conflicts).toEqual([{ Id: WORK_ORDER }]); // both have typed a city
  technician.device.run("UPDATE ClientSyncConflict SET override_flag = 'CLIENT_OVERRIDE'");
  expect(await technician.sync()).toBe(true);
});

it("adds up what two have put on one order without seeing each other's work, and asks nobody about the sum", async () => {
  const office = await Office.open(org);
  const forgetLayouts = () => technician.device.run("DELETE FROM ClientCache WHERE key LIKE 'PURGE_ON_CONFIG_SYNC.%'");
  // A rule that is broken on purpose stands beside the others. It must not keep the sum from being
  // worked out.
  technician.device.run(`INSERT INTO SFExpressionComponent (expression_id, sequence, expression_type, source_field_name, formula)
    VALUES ('FU_TOTAL', 'broken', 'Field_Update_Rule', 'ZAVAZ__SLA_Terms__c', '$BROKEN()')`);
  forgetLayouts();
  const page = await technician.open("WO_EDIT", WORK_ORDER);
  const others = page.grid("Parts").lines[1]!.Id!;
  page.type("ZAVAZ__City__c", "Flensburg");
  page.grid("Parts").edit(0, { ZAVAZ__Actual_Quantity2__c: 3, ZAVAZ__Actual_Price2__c: 100 });
  await office.change(LINE, { Id: others, ZAVAZ__Actual_Quantity2__c: 2, ZAVAZ__Actual_Price2__c: 7 });
  // The 77 fits neither side's lines. It has to give way to the real sum without becoming a
  // conflict.
  await office.change(ORDER, { Id: WORK_ORDER, ZAVAZ__Estimated_Total__c: 77 });
  await save(page);
  // The last save before the sync comes from a different page, which must not make the device
  // forget that the sum is to be worked out again.
  const withoutFormulas = await technician.open("WO_PRICE", WORK_ORDER);
  withoutFormulas.type("ZAVAZ__Is_Entitlement_Performed__c", "true");
  await save(withoutFormulas);
  expect(await technician.sync()).toBe(true);
  expect(technician.device.read("SELECT * FROM ClientSyncConflict")).toEqual([]);
  // The expected sum is taken from the lines themselves: 3 × 100 + 2 × 7 = 314 from the two
  // changed ones, plus the untouched parts.
  const prices = `SELECT ZAVAZ__Actual_Quantity2__c * ZAVAZ__Actual_Price2__c AS price FROM ${LINE}
    WHERE ZAVAZ__Line_Type__c = 'Parts' AND ZAVAZ__Service_Order__c = '${WORK_ORDER}'`;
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
  // Written past the page and its save, so that there is a trap: if the sync added up the
  // completed order again, the 999 would show in its sum.
  technician.device.run(`UPDATE ${LINE} SET ZAVAZ__Actual_Price2__c = 999 WHERE ZAVAZ__Service_Order__c = '${Id}'`);
  const sum = () => technician.device.read(`SELECT ZAVAZ__Estimated_Total__c FROM ${ORDER} WHERE Id = '${Id}'`);
  const before = sum();
  expect(await technician.sync()).toBe(true);
  expect([sum(), logged()]).toEqual([before, []]);
});

it.each([false, true])(
  "adds up an order with the lines of the colleague who has got it meanwhile (changes given up: %s)",
  async (isGivenUp) => {
    // Each case has an order of its own, since it leaves that with more lines and another owner.
    const Id = isGivenUp ? "a0W000000000027EAA" : "a0W000000000029EAA";
    const office = await Office.open(org);
    const page = await technician.open("WO_EDIT", Id);
    await page.grid("Parts").add({ ZAVAZ__Actual_Quantity2__c: 2, ZAVAZ__Actual_Price2__c: 100 });
    // The city is typed only where a conflict is wanted, because the office changes it, too. In
    // the other case the update of `ClientSyncConflict` below finds no row.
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
    // The office's sum of 72 is the old 65 plus its own line of 7. It knows nothing of the
    // technician's line.
    await office.change(ORDER, { Id, OwnerId, ZAVAZ__Estimated_Total__c: 72, ZAVAZ__City__c: "Laboe" });
    expect(await technician.sync()).toBe(true);
    technician.device.run("UPDATE ClientSyncConflict SET override_flag = 'SERVER_OVERRIDE'");
    expect(await technician.sync()).toBe(true);
    const q = `SELECT ZAVAZ__City__c, ZAVAZ__Estimated_Total__c FROM ${ORDER} WHERE Id = '${Id}'`;
    // Giving up the city doesn't give up the added line, so both cases end with 65 + 2 × 100 + 7 =
    // 272.
    expect(await technician.askOrg(q)).toEqual([{ ZAVAZ__City__c: "Laboe", ZAVAZ__Estimated_Total__c: 65 + 200 + 7 }]);
  },
);

// The first order stays with the technician, the second goes to a colleague. Only the second may
// have to wait for its sum while the org is busy.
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
  // Read after the saves, so the technician's own 200 are already in it and `gained` shows just
  // the colleague's 7. The query sorts by Id, which keeps both lists in the order of `ids`.
  const before = technician.device.read<{ total: number }>(q).map(({ total }) => total);
  const gained = () => technician.device.read<{ total: number }>(q).map(({ total }, at) => total - before[at]!);
  // The org fails to answer one query for the lines, once. The first sync therefore adds the 7 to
  // the own order only, and the second makes up for the other.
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
  // The Id has to be fetched while the line is still on the page. It may be the one that the page
  // gave before the upload, hence `currentIdOf` below.
  const { Id } = page.engine.getTargetData()!.getData()!.getRawValues().details!["DL_WO_EDIT_PARTS"]!.lines[line]!;
  await grid.remove(line);
  await save(page);
  // The office changes the line that the technician has deleted, so the deletion is disputed and
  // can be given up.
  await office.change(LINE, { Id: currentIdOf(Id)!, ZAVAZ__Actual_Quantity2__c: 3 });
  expect(await technician.sync()).toBe(true);
  technician.device.run("UPDATE ClientSyncConflict SET override_flag = 'SERVER_OVERRIDE'");
  expect(await technician.sync()).toBe(true);
  // The line counted 1 × 5 before and comes back with 3 × 5 = 15, which makes 10 more.
  expect(technician.device.read(total)).toEqual([{ total: before!.total + 10 }]);
});

it("leaves a locked order as the office has it once the technician gives up what it refuses, also another sum", async () => {
  const Id = "a0W000000000006EAA";
  await (await Office.open(org)).change(ORDER, { Id, ZAVAZ__Estimated_Total__c: 79 });
  // Refuses whatever the technician sends for this order. It is added after the office's change of
  // the sum, so that the device and the org start with different sums.
  org.ownCode.push(({ record, crm }) => {
    if (record.Id === Id && crm.user["Title"] === "Technician") throw new Refusal(400, "The order is locked");
  });
  onTestFinished(() => void org.ownCode.pop());
  const page = await technician.open("WO_EDIT", Id);
  page.type("ZAVAZ__City__c", "Preetz");
  await save(page);
  // Giving up one refusal can let the next sync send something else, such as the sum alone, so
  // there are several rounds. Setting the flag removes no row; the table has to be empty already
  // after the last sync.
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
  // There is one sync only. A sum that needed a second one would still differ between the device
  // and the org below.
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
    // The request that updates something without naming the technician's line is taken for the one
    // that brings the sum afterwards. The office changes the sum just before it goes out.
    const isSecond = String(body).includes("PUT_UPDATE") && !String(body).includes(own!);
    // The original is put back before the office acts, so the disturbance happens once.
    if (isSecond) connection.post = post;
    if (isSecond) await office.change(ORDER, { Id: WORK_ORDER, ZAVAZ__Estimated_Total__c: 80 });
    return post<Reply>(path, body, headers);
  };
  expect(await technician.sync()).toBe(true);
  // Proves that the disturbance took place. Without such a request the test would pass without
  // having tested anything.
  expect(connection.post).toBe(post);
  const q = `SELECT ZAVAZ__Estimated_Total__c FROM ${ORDER} WHERE Id = '${WORK_ORDER}'`;
  expect([logged(), await technician.askOrg(q)]).toEqual([[], technician.device.read(q)]);
});

it("asks nobody about a sum that a sync has brought just before the save", async () => {
  const office = await Office.open(org);
  const page = await technician.open("WO_EDIT", WORK_ORDER);
  page.grid("Parts").edit(0, { ZAVAZ__Actual_Quantity2__c: 9 });
  await office.change(ORDER, { Id: WORK_ORDER, ZAVAZ__Estimated_Total__c: 78 });
  // Not awaited on purpose. The save has to come after the 78 has reached the device, which is
  // polled for every millisecond, and may overlap with the rest of the sync.
  const isSynced = technician.sync();
  await expect.poll(() => technician.device.read(total), { interval: 1, timeout: 30_000 }).toEqual([{ total: 78 }]);
  await save(page);
  expect(technician.device.read("SELECT * FROM ClientSyncConflict")).toEqual([]);
  expect(await isSynced).toBe(true);
});

it("comes to an end with a sync, and to the same number, where a formula counts the saves of an order", async () => {
  // This formula gives another result whenever it is applied to its own. If a sync applied it
  // again, the number would grow, and the device and the org might never agree.
  setFormula("$ADD($D.WO.ZAVAZ__Estimated_Total__c,1)");
  await save(await technician.open("WO_EDIT", WORK_ORDER));
  const counted = technician.device.read(total);
  expect(await technician.sync()).toBe(true);
  expect(technician.device.read(total)).toEqual(counted);
  setFormula('$SUMOF($D.WO_PARTS,"ZAVAZ__Estimated_Line_Total__c")');
});

it("adds up new lines also where the page writes the name of the field for their order in another letter case", async () => {
  technician.device.run("UPDATE SFProcessComponent SET parent_column = lower(parent_column)");
  technician.device.run("DELETE FROM ClientCache WHERE key LIKE 'PURGE_ON_CONFIG_SYNC.%'");
  await technician.restart();
  const page = await technician.open("WO_EDIT", WORK_ORDER);
  const before = Number(page.valueOf("ZAVAZ__Estimated_Total__c"));
  // Tells at once if the section no longer finds the field that ties new lines to the order.
  expect(page.grid("Parts").section.allowNewLines).toBe(true);
  await page.grid("Parts").add({ ZAVAZ__Actual_Quantity2__c: 2, ZAVAZ__Actual_Price2__c: 50 });
  await save(page);
  const again = await technician.open("WO_EDIT", WORK_ORDER);
  expect(again.valueOf("ZAVAZ__Estimated_Total__c")).toBe(before + 100);
  again.cancel();
  await configure([]);
});

it("prices a line whose record type a mapping has set by its name", async () => {
  initPricing();
  const page = await technician.open("WO_PRICE", "a0W000000000006EAA");
  await page.press("Get Price");
  const total = page.valueOf("ZAVAZ__Proforma_Invoice_Amount__c");
  const grid = page.grid("Parts used");
  // The record type is given by its name where otherwise its Id would stand. The second price has
  // to be the same as the first.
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
  const grid = page.grid("Parts used");
  // The line is added and filled without an editor being opened for it, so nothing that happens on
  // opening or confirming a line can help with its price.
  await grid.section.addNew({ onAddRecordsComplete() {} });
  const chosen = { ZAVAZ__Line_Type__c: "Parts", ZAVAZ__Product__c: "01t000000000003AAA" };
  for (const [name, key] of Object.entries(chosen)) grid.section.fill(grid.rows.at(-1)!, name, { key, value: key });
  await page.press("Get Price");
  // The 9 is the billable price of the new line, as the stored row shows below.
  expect(page.valueOf("ZAVAZ__Proforma_Invoice_Amount__c")).toBe(before + 9);
  await save(page);
  expect(await technician.sync()).toBe(true);
  const stored = technician.device.read(
    `SELECT ZAVAZ__Actual_Price2__c AS each, ZAVAZ__Discount__c AS discount, ZAVAZ__Billable_Line_Price__c AS price
     FROM ${LINE} WHERE ZAVAZ__Service_Order__c = '${order}' AND ${QUANTITY} = 1 AND ZAVAZ__Product__c = '${chosen.ZAVAZ__Product__c}'`,
  );
  expect(stored).toEqual([{ each: 12.5, discount: 10, price: 9 }]);
});

it("asks nobody about prices that were worked out before the power went", async () => {
  initPricing();
  const Id = "a0W000000000006EAA";
  const open = async () => {
    const page = await technician.open("WO_PRICE", Id);
    return { page, parts: page.grid("Parts used") };
  };
  const first = await open();
  first.parts.edit(2, { ZAVAZ__Is_Billable__c: false }); // no list has its price
  await save(first.page);
  // Sent before the actual test begins, so that the price changes of this first page can't be
  // taken for a conflict later.
  expect(await technician.sync()).toBe(true);

  const { page, parts } = await open();
  parts.edit(0, { ZAVAZ__Actual_Quantity2__c: 5 });
  // The prices go into the draft together with the typed quantity. After the restart they must not
  // be treated as something that the technician has typed.
  await page.press("Get Price");
  writeDraft(page);
  await technician.restart();
  const office = await Office.open(org);
  // A different line from the edited one, so there is nothing to ask about. Only worked-out prices
  // could clash.
  await office.change(LINE, { Id: parts.lines[1]!.Id!, ZAVAZ__Actual_Quantity2__c: 7 });
  expect(await technician.sync()).toBe(true);
  const again = await open();
  expect(again.parts.lines[0]).toMatchObject({ ZAVAZ__Actual_Quantity2__c: 5 });
  await save(again.page);
  expect(await technician.sync()).toBe(true);
  expect(technician.device.read("SELECT Id, disputed FROM ClientSyncConflict")).toEqual([]);
});

it("shows the sum without a line as soon as that is removed", async () => {
  const page = await technician.open("WO_EDIT", "a0W000000000014EAA");
  const parts = page.grid("Parts");
  const total = () => Number(page.valueOf("ZAVAZ__Estimated_Total__c"));
  const before = total();
  // Read before the removal, because the line is gone from the grid afterwards.
  const { ZAVAZ__Estimated_Line_Total__c: price } = parts.lines[0]! as Record<string, unknown>;
  await removeLine(page.engine, parts.section.layoutId, parts.lines[0]!);
  expect(total()).toBeCloseTo(before - Number(price));
  // With a price of 0 the expectation above would hold even if the sum were never updated.
  expect(Number(price)).toBeGreaterThan(0);
  page.cancel();
});

it("shows the sum with all lines as soon as several parts are chosen", async () => {
  const page = await technician.open("WO_EDIT", "a0W000000000014EAA");
  const grid = page.grid("Parts");
  vi.spyOn(grid.section, "getEventInfoFor").mockReturnValue(undefined); // most offices run no snippet then
  const total = () => Number(page.valueOf("ZAVAZ__Estimated_Total__c"));
  const before = total();
  page.type("ZAVAZ__City__c", "Typed meanwhile");
  // As much of a grid's store as adding several lines needs here: the number of rows and access by
  // index, read anew at each call because rows are being added.
  const getStore = () => ({ getCount: () => grid.rows.length, getAt: (index: number) => grid.rows[index] });
  const pairs = ["01t000000000003AAA", "01t000000000004AAA"].map((key) => ({ key, value: key }));
  const chosen = [100, 150].map((ZAVAZ__List_Price__c, at) => ({ Id: pairs[at]!.key, ZAVAZ__List_Price__c }));
  await grid.section.addMultipleNew({ getStore, onAddRecordsComplete() {} }, pairs, chosen);
  // The two list prices make 100 + 150 = 250. The city shows that updating the sum doesn't reload
  // the page over unsaved input.
  expect([total(), page.valueOf("ZAVAZ__City__c")]).toEqual([before + 250, "Typed meanwhile"]);
  page.cancel();
});
