/*
 * Checks what happens when the office, a colleague or the technician's own phone changes a record
 * that is open on the device. The tests change the org through Office, bring the change over with
 * a sync, save the page and then read ClientSyncConflict, where a row means that the technician is
 * asked. Others check that page events and the view of a machine work on the newest data. The
 * tests share one technician and device, so they settle conflicts, cancel pages and undo mocks
 * before they end.
 */
import { expect, it, onTestFinished, vi } from "vitest";
import { KLOR } from "#lib/utils";
import { currentIdOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";
import { Office } from "#modules/com.tarvonel.client.sync/src/testing/office";
import { passSeconds } from "#org/crm/times";
import { CONFIRMED, LINE, logged, ORDER, org, save, technician, WORK_ORDER } from "./testing/org-and-technician.ts";

it.each([
  { chosen: "Oldenburg", city: "Oldenburg", isAsked: true },
  { chosen: undefined, city: "Kappeln", isAsked: false },
])("takes no city back that the office changes while its list is open: %o", async ({ chosen, city, isAsked }) => {
  const office = await Office.open(org);
  const page = await technician.open("WO_EDIT", WORK_ORDER);
  const editor = page.editors.get("ZAVAZ__City__c")!;
  // Stands for an open list of choices: the sync and the refresh of the page below happen before
  // the technician has picked anything.
  editor.isChoosing = true;
  const { value } = editor;
  await office.change(ORDER, { Id: WORK_ORDER, ZAVAZ__City__c: "Kappeln" });
  expect(await technician.sync()).toBe(true);
  await page.engine.processPageData();
  // Without a choice, the value from before the sync is entered again. That counts as no change by
  // the technician, so the office's Kappeln stays and no conflict arises.
  editor.change(chosen ?? value);
  editor.isChoosing = false;
  // Gives the save a change of its own, also in the case where the city was not really changed.
  page.type("ZAVAZ__Zip__c", "24376");
  await save(page);
  const stored = technician.device.read(`SELECT ZAVAZ__City__c AS city FROM ${ORDER} WHERE Id = '${WORK_ORDER}'`);
  expect([stored, technician.device.read("SELECT Id FROM ClientSyncConflict")]).toEqual([
    [{ city }],
    isAsked ? [{ Id: WORK_ORDER }] : [],
  ]);
  // Settles the conflict in favour of the device, so that no open one is left for the next test.
  // Where none arose, this updates no row.
  technician.device.run("UPDATE ClientSyncConflict SET override_flag = 'CLIENT_OVERRIDE'");
  expect(await technician.sync()).toBe(true);
});

it("asks nobody where the office changes other fields, however often the open page hears of it", async () => {
  const office = await Office.open(org);
  const page = await technician.open("WO_EDIT", WORK_ORDER);
  page.type("ZAVAZ__City__c", "Eutin");
  // Moves the typed city into the model without saving the page, so the office's changes arrive
  // while the city is still pending.
  page.engine.saveToModel(false);
  // Two rounds, because the second catch-up must not take what the first one brought in for input
  // of the technician.
  for (const street of ["Gate 3", "Gate 4"]) {
    await office.change(ORDER, { Id: WORK_ORDER, ZAVAZ__Street__c: street });
    expect(await technician.sync()).toBe(true);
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
  // Plays an org that alters what it is sent: "Husum " is stored without its trailing space.
  // Before the device gets the reply, the phone also changes the notes, so the next sync brings
  // back values that differ from those sent.
  connection.post = async <Reply>(path: string, body?: unknown, headers?: Record<string, string>) => {
    const reply = await post<Reply>(path, String(body).replaceAll("Husum ", "Husum"), headers);
    if (String(body).includes("Husum ")) await phone.change(ORDER, { Id: WORK_ORDER, [notes]: "Ring at the gate" });
    return reply;
  };
  const page = await technician.open("WO_EDIT", WORK_ORDER);
  const type = async (city: string) => {
    page.type("ZAVAZ__City__c", city);
    await page.save(CONFIRMED);
    return technician.device.read("SELECT Id FROM ClientSyncConflict");
  };
  // Neither the shortened city nor the notes changed during the upload may lead to a question,
  // here or at the next save.
  expect(await type("Husum ")).toEqual([]);
  expect(await technician.sync()).toBe(true);
  page.type(notes, "The pump leaks");
  expect(await type("Kiel")).toEqual([]);
  expect(await technician.sync()).toBe(true);
  // This time the change comes after the upload is finished and hits the city itself. It is a real
  // conflict, although the same user made it.
  await phone.change(ORDER, { Id: WORK_ORDER, ZAVAZ__City__c: "Plön" });
  expect(await technician.sync()).toBe(true);
  expect(await type("Kappeln")).toEqual([{ Id: WORK_ORDER }]);
  page.cancel();
  // The connection outlives this test, so the original method has to be back before the last sync.
  connection.post = post;
  technician.device.run("UPDATE ClientSyncConflict SET override_flag = 'CLIENT_OVERRIDE'");
  expect(await technician.sync()).toBe(true);
});

it("asks where a colleague has put back an earlier value of the technician's, which the page has not shown", async () => {
  const office = await Office.open(org);
  const bring = async (city: string) => {
    await office.change(ORDER, { Id: WORK_ORDER, ZAVAZ__City__c: city });
    expect(await technician.sync()).toBe(true);
  };
  const first = await technician.open("WO_EDIT", WORK_ORDER);
  first.type("ZAVAZ__City__c", "Husum");
  await save(first);
  expect(await technician.sync()).toBe(true);
  // The page opens on Plön, and Husum returns after that. Husum equals the technician's own
  // earlier save, so comparing with that save alone would miss the colleague's change; what counts
  // is what the page has shown.
  await bring("Plön");
  const page = await technician.open("WO_EDIT", WORK_ORDER);
  await bring("Husum");
  page.type("ZAVAZ__City__c", "Kappeln");
  await save(page);
  expect(technician.device.read("SELECT Id FROM ClientSyncConflict")).toEqual([{ Id: WORK_ORDER }]);
  technician.device.run("UPDATE ClientSyncConflict SET override_flag = 'CLIENT_OVERRIDE'");
  expect(await technician.sync()).toBe(true);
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
    // Sets the org to the number that the device has reached. Starting from 1, two visits make 3
    // here, and the office also writes 3; the sync must add the two visits to it and arrive at 5,
    // not treat the equal numbers as settled.
    await office.change(ORDER, { Id: WORK_ORDER, [count]: here() });
    passSeconds();
    expect(await technician.sync()).toBe(true);
    expect(technician.device.read("SELECT * FROM ClientSyncConflict")).toEqual([]);
    const counted = [{ [count]: before + 4 }];
    // Device and org must agree on the sum, and nothing may have been logged on the way.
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
    // Ends in a bare column name on purpose: the insert below completes the condition with the id
    // of the process.
    const component = "SELECT Id FROM SFProcessComponent WHERE component_type = 'TARGET' AND process_id";
    // Makes saving the follow-up write "Followed up" into the street of the order it was opened
    // from. A change of the street by the office therefore collides with it, while a change of the
    // zip does not.
    device.run(`INSERT INTO SFSourceUpdate (target_process_node, configuration_type, source_field_name, action, display_value)
    SELECT (${component} = process.process_id), 'Source Update', 'ZAVAZ__Street__c', 'Set', 'Followed up'
    FROM SFProcess AS process WHERE process_unique_id = 'WO_FOLLOWUP'`);
    onTestFinished(() => device.run("DELETE FROM SFSourceUpdate WHERE display_value = 'Followed up'"));
    const page = await technician.open("WO_FOLLOWUP", WORK_ORDER);
    passSeconds();
    await (await Office.open(org)).change(ORDER, { Id: WORK_ORDER, [example.field]: "Canceled" });
    expect(await technician.sync()).toBe(true);
    // Saves twice from the same page: the second save must neither lose the question nor add
    // another row.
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

it("runs events on what others have changed since, and not only on what the page began with", async () => {
  const office = await Office.open(org);
  const page = await technician.open("WO_EDIT", "a0W000000000006EAA");
  const grid = page.grid("Parts");
  const { length: count } = grid.lines;
  page.type("ZAVAZ__City__c", "Husum");
  // One line goes at the office and one is added on the page, so the count ends where it began: 3
  // - 1 + 1 = 3. An event that ran on the lines from the opening of the page would report 4.
  await office.delete(LINE, grid.lines[0]!.Id!);
  expect(await technician.sync()).toBe(true);
  await grid.add();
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
  // The follow-up order has to be saved and synced first, since the office can change it only once
  // the org has it.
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
  // No line is deleted here, so 2 lines become 3, and the zip must be the office's and not the one
  // the page was opened with.
  expect(page.engine.getTargetData()!.getData()!.getRawValues()).toMatchObject({
    ZAVAZ__Visit_Note__c: { fieldvalue: { key: `${count + 1} parts lines` } },
    ZAVAZ__Zip__c: { fieldvalue: { key: zip } },
  });
  page.cancel();
});

it("shows a machine anew after a visit to the explorer only if it was changed there", async () => {
  const machine = "a0I000000000001EAA";
  const page = await technician.open("IP_VIEW", machine);
  const isLaptop = vi.spyOn(KLOR.getClient(), "isLaptop").mockReturnValue(true);
  const shown = vi.fn();
  page.engine.getEventBus().bind("DATA_LOADED", shown);
  await page.engine.followExplorer();
  // Nothing was changed in the meantime, so the page must not load again. The single call expected
  // further down thus belongs to the second return.
  expect(shown).not.toHaveBeenCalled();
  technician.device.run(`UPDATE ZAVAZ__Installed_Product__c SET Name = 'Filler A' WHERE Id = '${machine}'`);
  await page.engine.followExplorer();
  expect(shown).toHaveBeenCalledOnce();
  isLaptop.mockRestore();
  page.cancel();
});
