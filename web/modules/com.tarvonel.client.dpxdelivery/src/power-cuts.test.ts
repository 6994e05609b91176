/*
 * Checks that input which was not saved survives a restart of the device. A test types into a
 * page, stores the draft with `writeDraft`, restarts, and opens the same process again, which
 * should bring the input back. The draft must be written before the restart, since nothing else
 * carries the input over. Between the two openings, some tests let the office, the org's own code
 * or the technician change the same records. Device and org are shared: tests end by saving or by
 * forgetting their draft, and some later ones build on values that earlier ones have stored, so
 * their order matters.
 */
import { expect, it, vi } from "vitest";
import { Data, SyncData } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { insertInto } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { Office } from "#modules/com.tarvonel.client.sync/src/testing/office";
import { passSeconds } from "#org/crm/times";
import { linesOf } from "./screens/edit/remove-line.ts";
import type { OpenPage } from "./testing/open-page.ts";
import {
  CONFIRMED,
  LINE,
  ORDER,
  org,
  save,
  setFormula,
  technician,
  WORK_ORDER,
  writeDraft,
} from "./testing/org-and-technician.ts";

it("gives back what was typed into fields that formulas only round when the power goes, and nothing that one has counted", async () => {
  const [sum, price] = ["ZAVAZ__Estimated_Total__c", "ZAVAZ__Estimated_Line_Total__c"];
  const order = "a0W000000000012EAA";
  const open = async () => {
    const page = await technician.open("WO_EDIT", order);
    return { page, values: () => [page.valueOf(sum), page.grid("Parts").lines[0]![price]].map(Number) };
  };
  // Both formulas read the field that they fill. The line's price only passes through, so what was
  // typed there is still input, while the order's sum grows by 1 with every run and is never
  // input.
  setFormula(`$ADD($D.WO_PARTS.${price},0)`, "FU_LINE");
  setFormula(`$ADD($D.WO.${sum},1)`);
  const { page, values } = await open();
  const [counted, before] = values();
  // The quantity of 1000 makes a validation stop the save after the formulas have run, so the sum
  // has been counted on while nothing is stored.
  page.grid("Parts").edit(0, { [price]: 77, ZAVAZ__Actual_Quantity2__c: 1000 });
  // Listens before the save begins, or the event could pass unheard. The save itself is not
  // awaited, only the stop.
  const stopped = page.hears("DPXDELIVERY.ADV_VALIDATION_ERROR");
  void page.save();
  await stopped;
  writeDraft(page);
  await technician.restart();
  const again = await open();
  // The sum is back at the value of the first opening. Had the draft kept the counted one, the
  // formula would have added 1 to that.
  expect(again.values()).toEqual([counted, 77]);
  writeDraft(again.page); // and the power goes a second time
  await technician.restart();
  const third = await open();
  // A restored page must still know that 77 was typed and not computed, or the second draft would
  // lose it.
  expect(third.values()).toEqual([counted, 77]);

  third.page.grid("Parts").edit(0, { ZAVAZ__Actual_Quantity2__c: 1 });
  expect(await third.page.save(CONFIRMED)).not.toHaveProperty("stoppedBy");
  // The stored price is 77 by now, so going back to the first price is a change like any other and
  // belongs in the draft.
  third.page.grid("Parts").edit(0, { [price]: before });
  writeDraft(third.page);
  await technician.restart();
  const last = await open();
  expect(last.values()[1]).toBe(before);
  last.page.engine.draft.forget();
  last.page.cancel();
  // Later tests need a total that adds up the lines, and lines that multiply quantity by price.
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
    // With quantities 2, 4 and 5, the steps below give 3, 4, 5, then 3, 4, 5, 8, then 3, 5, 8. The
    // open editor makes the first one 4, so 4, 5, 8 must come back.
    const [first, ...others] = quantities(page);
    page.type("ZAVAZ__City__c", "Eutin");
    page.grid("Parts").edit(0, { ZAVAZ__Actual_Quantity2__c: first! + 1 });
    await page.grid("Parts").add({ ZAVAZ__Actual_Quantity2__c: 8 });
    await page.grid("Parts").remove(1);
    page.grid("Parts").openLine(0);
    // What stands in an open editor has not reached the line yet, and the draft must prefer it to
    // the 3 or so that the line holds.
    page
      .grid("Parts")
      .editors.get("ZAVAZ__Actual_Quantity2__c")!
      .change(first! + 2); // not confirmed yet
    writeDraft(page);
    await technician.restart();
    if (process === "WO_EDIT") {
      // Changes a field that the draft does not contain. In the end the order must have the typed
      // city and the office's zip code together.
      await office.change(ORDER, { Id: WORK_ORDER, ZAVAZ__Zip__c: "23701" });
      await technician.sync();
    }
    const again = await technician.open(process, WORK_ORDER);
    expect([again.valueOf("ZAVAZ__City__c"), quantities(again)]).toEqual([
      "Eutin",
      [first! + 2, ...others.slice(1), 8],
    ]);
    // With `forget` doing nothing, the draft can only disappear through the save itself. Otherwise
    // a power cut at this point would bring back input that is already stored.
    vi.spyOn(again.engine.draft, "forget").mockReturnValue(); // the power goes right after the save
    await save(again);
    expect(technician.device.read("SELECT key FROM ClientCache WHERE key LIKE 'DRAFT.%'")).toEqual([]);
  }
  expect(technician.device.read(city)).toEqual([{ ZAVAZ__City__c: "Eutin", ZAVAZ__Zip__c: "23701" }]);
  expect(await technician.sync()).toBe(true);
  // One is the edited order and the other its follow-up. A draft that was saved twice would make a
  // third.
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
      // Lines are added asynchronously, so the callback has to come before the last line can be
      // opened.
      await new Promise<unknown>((onAddRecordsComplete) => void section.addNew({ onAddRecordsComplete }));
      page.grid("Parts").openLine(page.grid("Parts").lines.length - 1);
    };
    const resume = async (page: OpenPage) => {
      writeDraft(page);
      // Rewrites the mark in the stored JSON. For `"begun"` this changes nothing, and for `true`
      // it yields the older form.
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
    // Nothing is typed into this second line, so the next draft must leave it out while it keeps
    // the restored one.
    await addLine(begun);
    const again = await resume(begun); // the restored line is still there
    // Compares the whole rest of the list, so an extra empty line would fail too.
    expect(again.grid("Parts").lines.slice(count)).toMatchObject([{ [quantity]: 37 }]);
    again.engine.draft.forget();
    again.cancel();
  },
);

it("fills an order by its process once, and not again when the technician comes back from a line or the power does", async () => {
  const city = { object_mapping_id: "OPENED", target_field_name: "ZAVAZ__City__c", mapping_value: "On site" };
  const map = (id: string) => `UPDATE SFProcessComponent SET value_mapping_id = '${id}' WHERE Id = 'C_WO_EDIT'`;
  // From here on, opening WO_EDIT fills the city with "On site".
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
  // "Done" is what the save above has stored, so compared with the stored order the city is no
  // change and the draft leaves it out. The zip code gives the draft something to hold. If the
  // process filled the order again after the restart, the city would be "On site".
  corrected.type("ZAVAZ__City__c", "Done");
  corrected.type("ZAVAZ__Zip__c", "24103");
  writeDraft(corrected);
  await technician.restart();
  const again = await technician.open("WO_EDIT", "a0W000000000012EAA");
  expect(again.valueOf("ZAVAZ__City__c")).toBe("Done");
  // Detaches the mapping, or it would fill the city of every order that later tests open by
  // WO_EDIT.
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
  // Writes the order and its change for the sync without a page, as if the technician had used
  // another one.
  const setCity = async (city: string) => {
    const order = await Data.getRecord({ Id: WORK_ORDER });
    order.setValue("ZAVAZ__City__c", city);
    const { change } = await order.writeRecord();
    await SyncData.writeSyncRecords({ updateRecords: [change!] });
  };
  await setCity("Mölln");
  const again = await technician.open("WO_EDIT", WORK_ORDER);
  // The decision is made for each field: the city has changed since and gives way, while the zip
  // code still comes from the draft.
  expect(["ZAVAZ__City__c", "ZAVAZ__Zip__c"].map((field) => again.valueOf(field))).toEqual(["Mölln", "23909"]);
  again.engine.draft.forget();
  again.cancel();
  // The last test but one expects this city in the work order.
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
    // Lets the clock move on, so that the changes below are dated later than the order that the
    // page has read.
    passSeconds();
    const order = await Data.getRecord({ Id });
    // The technician changes another field in every case, so who changed the order last does not
    // tell who changed the city.
    order.setValue("ZAVAZ__Zip__c", example.by);
    // Exactly one party changes the city: the office, the technician, or the org's own code, which
    // alters the record as it arrives.
    if (example.isAsked) await (await Office.open(org)).change(ORDER, { Id, ZAVAZ__City__c: "Büchen" });
    else if (example.own) order.setValue("ZAVAZ__City__c", example.own);
    else org.ownCode.push(({ record }) => void (record.Id === Id && Object.assign(record, { ZAVAZ__City__c: "Plön" })));
    const { change } = await order.writeRecord();
    await SyncData.writeSyncRecords({ updateRecords: [change!] });
    expect(await technician.sync()).toBe(true);
    if (example.by === "the office's own code") org.ownCode.pop();
    // Only the fourth case gets here. "Lübeck" has already made the typed city outdated, so the
    // office's later "Büchen" must show and not "Ratzeburg".
    if (example.own && example.own !== example.shown) {
      await (await Office.open(org)).change(ORDER, { Id, ZAVAZ__City__c: "Büchen" });
      expect(await technician.sync()).toBe(true);
    }
    const again = await technician.open("WO_EDIT", Id);
    expect(again.valueOf("ZAVAZ__City__c")).toBe(example.shown);
    await save(again);
    const conflicts = technician.device.read("SELECT Id FROM ClientSyncConflict");
    // A conflict is expected only where the office has changed the city under the typed one. In
    // the other cases there is nothing left to ask.
    expect(conflicts).toEqual(example.isAsked ? [{ Id }] : []);
    // Settles the conflict in favour of the org, so that the last sync leaves none for later
    // tests.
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
  setType("Labor");
  const again = await technician.open("WO_EDIT", WORK_ORDER);
  // The same line is looked up in both sections: it now belongs to the labour lines, but the draft
  // has it among the parts. The typed 17 must show in both, without a message.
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
  // Goes into a field that takes decimals, to show that one unfit value does not cost the rest of
  // the draft.
  page.type("AnnualRevenue", 1200.5);
  writeDraft(page);
  await technician.restart();
  const again = await technician.open("ACCOUNT_EDIT", customer);
  expect(technician.messages).toMatchObject([{ text: expect.stringContaining(`:<br>Number Of Employees: ${typed}`) }]);
  technician.confirm();
  await save(again);
  // Adding 0 makes a number of the stored value. The 240 is the number from before, which the
  // unfit input must leave alone.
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
  // The draft now holds a change to a line that exists nowhere any more, so a message has to name
  // the section.
  await (await Office.open(org)).delete(LINE, line);
  expect(await technician.sync()).toBe(true);
  const again = await technician.open("WO_EDIT", WORK_ORDER);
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
  // The colleague's change must be dated after the moment when the technician read the line.
  passSeconds(1);
  await (await Office.open(org)).change(LINE, { Id: Id!, ZAVAZ__Actual_Quantity2__c: 3 });
  expect(await technician.sync()).toBe(true);
  await save(await technician.open("WO_EDIT", WORK_ORDER));
  expect(await technician.sync()).toBe(true);
  // The device had the colleague's change before the deletion was saved, and still the deletion
  // has to wait for an answer instead of going through.
  expect(technician.device.read("SELECT Id, operation FROM ClientSyncConflict")).toEqual([{ Id, operation: "delete" }]);
  technician.device.run("UPDATE ClientSyncConflict SET override_flag = 'SERVER_OVERRIDE'");
  expect(await technician.sync()).toBe(true);
});

it("gives back what was typed for a new order before the power went, from whichever record its page is opened again", async () => {
  const page = await technician.open("WO_CREATE", WORK_ORDER);
  page.type("ZAVAZ__Problem_Description__c", "Boiler leaks");
  writeDraft(page);
  await technician.restart();
  // The second opening starts from another order. A new order has no id of its own to be found by,
  // so the draft must not depend on the record it was begun from.
  const again = await technician.open("WO_CREATE", "a0W000000000002EAA");
  expect(again.valueOf("ZAVAZ__Problem_Description__c")).toBe("Boiler leaks");
  again.engine.draft.forget();
  again.cancel();
});

it("goes on with a new order of which a line could not be saved, also when the power goes", async () => {
  const quantity = "ZAVAZ__Actual_Quantity2__c";
  const page = await technician.open("WO_FOLLOWUP", WORK_ORDER);
  // The text does not fit a number, so this line fails while the order itself is stored. The page
  // is then between new and saved.
  const added = await page.grid("Parts").add({ [quantity]: "a few" });
  expect(await page.save(CONFIRMED)).toHaveProperty("error", expect.stringMatching(/^Not everything.*\nParts/));
  page.grid("Parts").edit(added, { [quantity]: 3 });
  writeDraft(page);
  await technician.restart();
  const again = await technician.open("WO_FOLLOWUP", WORK_ORDER);
  const shown = (each: OpenPage) => [
    each.engine.recordId,
    each.grid("Parts").lines.map((line) => Number(line[quantity])),
  ];
  // The same record id shows that the page goes on with the stored order and does not begin
  // another, which would leave two.
  expect([technician.messages, shown(again)]).toEqual([[], shown(page)]);
  await save(again);
});

it("gives back what was typed before the power went into a new order that was stored only at the second try", async () => {
  const page = await technician.open("WO_FOLLOWUP", WORK_ORDER);
  // Makes the device refuse inserts, so the first save stores nothing. The second has to store the
  // order under an id that the draft can still lead to.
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
  for (const problem of problems) {
    const page = await open();
    // The first page is still open when the second one opens, and its draft must not be handed
    // over.
    expect(problems).not.toContain(page.valueOf(PROBLEM));
    page.type(PROBLEM, problem);
    writeDraft(page);
  }
  await technician.restart();
  // Opened one after the other, as the second page may only take the draft that the first has
  // left.
  const [first, second] = [await open(), await open()];
  expect([first, second].map((page) => page.valueOf(PROBLEM))).toEqual(problems);
  second.close();
  await first.save(CONFIRMED);
  // The first page reads its data again here, while the other order's draft lies unused. It must
  // not pick that one up.
  await first.visitLine(linesOf(first.engine, first.grid("Parts").section.layoutId)[0]!.Id);
  expect(first.valueOf(PROBLEM)).toBe(problems[0]);
  first.cancel();
  const last = await open();
  expect(last.valueOf(PROBLEM)).toBe(problems[1]);
  last.engine.draft.forget();
  last.cancel();
});

it("says so when a new order is filled with what was typed days ago", async () => {
  const page = await technician.open("WO_FOLLOWUP", WORK_ORDER);
  page.type("ZAVAZ__City__c", "Ratzeburg");
  writeDraft(page);
  await technician.restart();
  const days = "json_set(value, '$.writtenAt', '2020-01-05 09:30:00')";
  // Dates every stored draft back to 2020, which stands for input that has lain there for long.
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
  expect(second.engine.recordId).not.toBe(first.engine.recordId);
  second.cancel();

  await first.save(CONFIRMED);
  first.type("ZAVAZ__City__c", "Malente");
  // The sync comes between saving and writing the draft, so the draft has to find an order whose
  // id may have changed meanwhile.
  expect(await technician.sync()).toBe(true);
  writeDraft(first);
  await technician.restart();
  const again = await technician.open("WO_FOLLOWUP", WORK_ORDER);
  expect(again.valueOf("ZAVAZ__City__c")).toBe("Malente");
  again.cancel();
  // Takes the order away from under its draft, which then has nothing to go on with.
  technician.device.run(`DELETE FROM ${ORDER} WHERE Id = '${again.engine.recordId}'`);
  const anew = await technician.open("WO_FOLLOWUP", WORK_ORDER);
  // "Eutin" is what an earlier test has stored in the work order. It shows that the page was
  // filled afresh, and silently.
  expect([technician.messages, anew.valueOf("ZAVAZ__City__c")]).toEqual([[], "Eutin"]);
  anew.cancel();
});

it("leaves a time empty that was cleared in a new order before the power went, although its process fills it", async () => {
  const [order, time] = ["a0W000000000012EAA", "ZAVAZ__Scheduled_Date_Time__c"];
  const page = await technician.open("WO_FOLLOWUP", order);
  expect(page.valueOf(time)).toBeTruthy();
  // An emptied field is undefined, which JSON would drop. The draft keeps it as null, or the
  // process would fill the time again.
  page.editors.get(time)!.change(undefined);
  writeDraft(page);
  await technician.restart();
  const again = await technician.open("WO_FOLLOWUP", order);
  expect(again.valueOf(time)).toBeFalsy();
  again.engine.draft.forget();
  again.cancel();
});
