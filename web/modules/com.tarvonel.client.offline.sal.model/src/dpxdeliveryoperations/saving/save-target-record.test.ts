/*
 * Runs whole saves through `SaveTargetRecord` on a `TestDevice` and compares the stored rows and
 * the sync log with what is expected. A test opens or creates a page, changes its raw values in
 * place, may change the database behind its back as a sync would, and then saves. The order
 * matters: what is changed on the device before the page is opened belongs to what the page has
 * read, and what is changed later doesn't. The helpers all work on the shared `device`, which is
 * replaced before each test.
 */
import { afterEach, beforeEach, describe, expect, it, onTestFinished } from "vitest";
import { KLOR } from "#lib/utils";
import { ask } from "#modules/com.tarvonel.client.mvc/src/testing/ask";
import { DPXDeliveryData } from "../../impl/delivery-data.ts";
import type { TransactionRecord } from "../../impl/page-data.ts";
import type { Row } from "../../tables.ts";
import { DPXTargetRecord } from "../../targetrecord.ts";
import { TestDevice } from "../../testing/device.ts";
import type { StoredRow } from "../../utils/data/writing/compare-rows.ts";
import { addOpenRecordRemoteId, forgetRemoteIds } from "../../utils/sync-data/open-records.ts";
import { Cache, Data, OfflineRecord, SyncData } from "../../utils.ts";
import type { PageLayoutDocument, ProcessType } from "../page-layout.ts";
import type { SaveState } from "./save-state.ts";
import { SaveTargetRecord } from "./save-target-record.ts";

const ORDER = "ZAVAZ__Service_Order__c";
const LINE = "ZAVAZ__Service_Order_Line__c";
const KNOWN = "a0W000000000001AAA";
const [FIRST, SECOND, THIRD] = [1, 2, 3].map((number) => `a0L00000000000${number}AAA`) as [string, string, string];

/**
 * Not a constant, because the test of power failures replaces it many times within one run. The
 * helpers read it at the time of the call, and `afterEach` stops whichever device is current.
 */
let device: TestDevice;

beforeEach(async () => {
  device = await prepared();
});

afterEach(() => device.stop());

/**
 * The keys serve as process ids: `prepared` stores a process for each, and `layoutWith` looks up
 * the type by the same key. A new way to open a page needs only an entry here.
 */
const TYPES: Record<string, ProcessType> = {
  EDIT: "STANDALONE EDIT",
  FOLLOW: "SOURCE TO TARGET ALL",
  AGAIN: "SOURCE TO TARGET CHILD",
  CHECK: "CHECKLIST",
};

/** An order in Rome with three parts, and a process for each way to open a page. */
async function prepared(): Promise<TestDevice> {
  // This local `device` hides the shared one. The caller has to assign the result, or the helpers
  // go on using the old device.
  const device = await TestDevice.start();
  // The JavaScript caches outlive a device, so without this a test could work with what an earlier
  // one had read.
  Cache.resetAllJSCaches();
  const lines = { layout_id: "PARTS", parent_column: "ZAVAZ__Service_Order__c" };
  for (const [id, process_type] of Object.entries(TYPES)) {
    device.fill("SFProcess", [{ process_id: id, process_unique_id: id, process_type }]);
    // The ids of the components are made of the process id and a suffix, such as "FOLLOW-HEAD" and
    // "FOLLOW-LINES". The `update` helper further down builds the same ids to attach source
    // updates to them.
    device.fill("SFProcessComponent", [
      { Id: `${id}-HEAD`, process_id: id, component_type: "TARGET", object_name: ORDER },
      { Id: `${id}-LINES`, process_id: id, component_type: "TARGETCHILD", object_name: LINE, ...lines },
    ]);
  }
  // The latitude of 5 is the number from which the tests of sums start, so a change here shifts
  // their expected results.
  device.fill(ORDER, [{ Id: KNOWN, Name: "WO-1", ZAVAZ__City__c: "Rome", ZAVAZ__Latitude__c: 5 }]);
  const parts = { [FIRST]: "pump", [SECOND]: "seal", [THIRD]: "belt" };
  device.fill(
    LINE,
    Object.entries(parts).map(([Id, text]) => ({
      Id,
      ZAVAZ__Service_Order__c: KNOWN,
      ZAVAZ__Billing_Information__c: text,
    })),
  );
  return device;
}

/** The order and its parts, as an edit page has them. */
async function openPage(): Promise<DPXDeliveryData> {
  // Takes every line in the table, which is right only as long as all of them belong to the known
  // order. Each call builds new record objects, so two pages opened one after the other share
  // none.
  const rows = device.read<StoredRow>(`SELECT * FROM ${LINE}`);
  return new DPXDeliveryData({
    pageDataSet: { sobjectinfo: await Data.getRecord({ Id: KNOWN, convertPicklists: true }) },
    detailDataSet: {
      aliasName: "PARTS",
      pageDataSet: rows.map((row) => ({ sobjectinfo: OfflineRecord.ofRow(row, LINE) })),
    },
  });
}

/** A new order with new lines, created from other records. */
function newPage(sourceRecordId: string, lines: [text: string, source?: string][] = []): DPXDeliveryData {
  // The header has no `Id`, which makes the save insert it. `sourceRecordId` names the record that
  // the order is made from, and each line may have its own source or none.
  return new DPXDeliveryData({
    pageDataSet: { sobjectinfo: { attributes: { type: ORDER }, sourceRecordId, ZAVAZ__City__c: "Oslo" } },
    detailDataSet: {
      aliasName: "PARTS",
      pageDataSet: lines.map(([text, source]) => ({ sobjectinfo: { ...part(text), sourceRecordId: source } })),
    },
  });
}

const part = (ZAVAZ__Billing_Information__c: string): TransactionRecord => ({
  attributes: { type: LINE },
  ZAVAZ__Billing_Information__c,
});

/**
 * Tests push to this array and assign to its records to play the technician, so it has to be the
 * page's own array and not a copy.
 */
const linesOf = (page: DPXDeliveryData) => page.getRawValues().details!["PARTS"]!.lines;

/**
 * The position of a text is the index of its line, and undefined leaves a line alone: `write(page,
 * undefined, "joint")` changes the second line only. Indexes count the lines that are on the page
 * at that moment, so they shift after a deletion.
 */
function write(page: DPXDeliveryData, ...texts: (string | undefined)[]): void {
  for (const [index, text] of texts.entries()) if (text) linesOf(page)[index]!["ZAVAZ__Billing_Information__c"] = text;
}

interface Options {
  processId?: string;
  events?: object[];
  doSourceObjectUpdate?: boolean;
  sourceRecordId?: string;
}

/**
 * Holds just the parts of a layout that these saves need, hence the cast. No fields are listed for
 * the header or the lines, so `isOpen` in records-to-save.ts is false for every field. The name
 * "Parts" comes back in error texts as the place of a line.
 */
const layoutWith = (pageEvents: object[] = [], processId = "EDIT") =>
  ({
    page: {
      header: { hdrLayoutId: "HEAD", headerLayout: { ZAVAZ__Object_Name__c: ORDER }, pageEvents },
      details: [{ dtlLayoutId: "PARTS", DetailLayout: { ZAVAZ__Object_Name__c: LINE, ZAVAZ__Name__c: "Parts" } }],
    },
    response: { dpxProcessType: TYPES[processId], stringMap: [{ key: "PARTS", value: "ZAVAZ__Service_Order__c" }] },
  }) as unknown as PageLayoutDocument;

/**
 * The process id goes into both the layout and `additionalInfo`, so the two can't contradict each
 * other. The remaining options are passed on as members of the request.
 */
function save(data: DPXDeliveryData, { processId = "EDIT", events, ...more }: Options = {}): PromiseLike<SaveState> {
  return ask(SaveTargetRecord, {
    data,
    metadata: layoutWith(events, processId),
    additionalInfo: { processId },
    ...more,
  });
}

/** Passes the page's data through a code snippet that changes nothing. */
function passThroughSnippet(page: DPXDeliveryData): void {
  page.copyFromTargetRecord(KLOR.cloneObject(new DPXTargetRecord(page, layoutWith(), {}).getRequest()));
}

/**
 * There is no ORDER BY, so the expected lists follow the order in which the table yields its rows,
 * with lines that were inserted later at the end.
 */
const texts = () =>
  device.read<{ text: string }>(`SELECT ZAVAZ__Billing_Information__c AS text FROM ${LINE}`).map(({ text }) => text);

/** The log in short: "update seal > joint". */
function log(table: "ClientSyncLog" | "ClientSuccSyncLog" = "ClientSyncLog"): string[] {
  // Sorted by `rowid`, so entries appear in the order in which they were logged. A change without
  // new values, or with nothing but an `Id`, is reduced to its operation, which is why insertions
  // and deletions are expected as bare words.
  return device.read<Row<"ClientSyncLog">>(`SELECT * FROM ${table} ORDER BY rowid`).map((row) => {
    const { operation, oldValues, newValues } = SyncData.parseSyncRecord(row);
    const values = Object.keys(newValues ?? {}).filter((field) => field !== "Id");
    return [operation, ...values.map((field) => `${oldValues![field]} > ${newValues![field]}`)].join(" ");
  });
}

describe("a save", () => {
  it("stores what was changed on the page and nothing else, and finds it again when it comes once more", async () => {
    const page = await openPage();
    // Runs after the page was opened, so the page still knows the old texts. The line that the
    // technician leaves alone must keep "a sync", and the log must give "a sync" rather than
    // "seal" as the old value of the line that becomes "joint".
    device.run(`UPDATE ${LINE} SET ZAVAZ__Line_Type__c = 'Parts', ZAVAZ__Billing_Information__c = 'a sync'`);
    write(page, undefined, "joint");
    linesOf(page).push(part("hose"), part("valve"));
    page.deleteDetailRecords([{ rowIndex: 0 }], "PARTS");
    // Two saves of the same page run at once. The expected log has each change only once, so the
    // second must recognise the ids and values of the first instead of inserting "hose" and
    // "valve" again.
    const [state] = await Promise.all([save(page), save(page)]);
    expect(state).toMatchObject({ data: { Id: KNOWN }, processType: "STANDALONE EDIT" });
    expect(state.error).toBeUndefined();
    const saved = [
      ["joint", "a sync", "hose", "valve"],
      ["insert", "insert", "update a sync > joint", "delete"],
    ];
    expect([texts(), log()]).toEqual(saved);
    expect(device.read(`SELECT DISTINCT ZAVAZ__Service_Order__c AS parent FROM ${LINE}`)).toEqual([{ parent: KNOWN }]);

    passThroughSnippet(page);
    // With no database request left, this save can succeed only if it finds from the page's data
    // alone that there is nothing to write.
    device.requestsLeft = 0;
    expect((await save(page)).error).toBeUndefined();
    expect([texts(), log()]).toEqual(saved);
  });

  it("leaves alone what others have put into a new line that was made as a copy, and says nothing of it again", async () => {
    const page = await openPage();
    // The spread copies the reference to `attributes` too, so the new line starts out sharing that
    // object with the line it was copied from. The save has to tell them apart by the missing
    // `Id`.
    linesOf(page).push({ ...linesOf(page)[1]!, Id: undefined, ZAVAZ__Billing_Information__c: "hose" });
    await save(page);
    device.run(`UPDATE ${LINE} SET ZAVAZ__Line_Type__c = 'Labor'`);
    device.run("DELETE FROM ClientSyncLog"); // it has been uploaded
    await save(page);
    expect(device.read(`SELECT DISTINCT ZAVAZ__Line_Type__c AS type FROM ${LINE}`)).toEqual([{ type: "Labor" }]);
    expect([texts(), log()]).toEqual([["pump", "seal", "belt", "hose"], []]);
  });

  it("lets the technician give a line to another record", async () => {
    const page = await openPage();
    // A reference on a page is an object with a key and a shown value. The key is what gets
    // stored, and `linesOf` in records-to-save.ts puts the header's id into this column only if it
    // is empty.
    linesOf(page)[1]!["ZAVAZ__Service_Order__c"] = { fieldvalue: { key: "a0W000000000002AAA", value: "WO-2" } };
    await save(page);
    expect(log()).toEqual([`update ${KNOWN} > a0W000000000002AAA`]);
  });

  it("logs all that was changed in a line that stands on the page twice", async () => {
    const page = await openPage();
    // Opening a second page gives another object for the same row, so the page now holds two
    // records with one `Id`. One of them gets a new text and the other a new line type, and
    // neither may undo the other's change.
    const [line] = linesOf(await openPage());
    linesOf(page).push(line!);
    write(page, "motor");
    line!["ZAVAZ__Line_Type__c"] = "Labor";
    await save(page);
    // The two lookaheads accept the fields in either order, but both must be in one single entry.
    expect(log()).toEqual([expect.stringMatching(/^update(?=.* pump > motor)(?=.* > Labor)/)]);
    expect(device.read("SELECT * FROM ClientWriteIntent")).toEqual([]);
  });

  it("is still possible when a new configuration has no such page any more", async () => {
    const pages = [await openPage(), newPage(KNOWN, [["hose"]])] as const;
    write(pages[0], undefined, "joint");
    pages[0].deleteDetailRecords([{ rowIndex: 0 }], "PARTS");
    // The processes are deleted after the pages were opened, so the saves have to get by with the
    // layout that is passed to them.
    for (const table of ["SFProcess", "SFProcessComponent"]) device.run(`DELETE FROM ${table}`);
    for (const [index, processId] of ["EDIT", "FOLLOW"].entries()) {
      expect((await save(pages[index]!, { processId })).error).toBeUndefined();
    }
    expect(texts()).toEqual(["joint", "belt", "hose"]);
  });

  it.each<[string, () => Promise<DPXDeliveryData>, string, string[]]>([
    [
      "an order",
      async () => {
        // Changes the header, a line, a new line and a deletion together. Only two outcomes are
        // allowed, all of it or none of it. The blank at the end of "pump,seal,belt " comes from
        // the empty log.
        const page = await openPage();
        page.getRawValues()["ZAVAZ__City__c"] = "Oslo";
        write(page, undefined, undefined, "chain");
        linesOf(page).push(part("hose"));
        page.deleteDetailRecords([{ rowIndex: 0 }], "PARTS");
        return page;
      },
      "EDIT",
      ["pump,seal,belt ", "seal,chain,hose delete,insert,update Rome > Oslo,update belt > chain"],
    ],
    [
      "lines that a sync has removed meanwhile",
      async () => {
        const page = await openPage();
        // Here three outcomes are allowed: the remaining line may be stored without the one that
        // has to be brought back, but a stored line never lacks its log entry.
        device.run(`DELETE FROM ${LINE} WHERE Id <> '${FIRST}'`);
        write(page, "motor", "joint");
        return page;
      },
      "EDIT",
      ["pump ", "motor update pump > motor", "motor,joint update pump > motor,update seal > joint"],
    ],
    [
      "a new order with its source",
      async () => newPage(KNOWN, [["hose"]]),
      "FOLLOW",
      ["pump,seal,belt ", "pump,seal,belt,hose insert,insert,update 5 > 6"],
    ],
  ])(
    "of %s is whole or not there when the power fails between any two requests",
    async (_, open, processId, expected) => {
      const outcomes = new Set<string>();
      // Each round allows the save one more request than the round before, on a fresh device,
      // until a save ends with requests to spare. The power has then failed at every possible
      // point. The set keeps the order of first appearance, so `expected` also says which outcome
      // comes first.
      for (let requests = 0, isDone = false; !isDone; requests++) {
        device.stop();
        device = await prepared();
        const field = { source_field_name: "ZAVAZ__Latitude__c", display_value: "1", action: "Increase" } as const;
        // Attached to the header of "FOLLOW", so it takes effect only in the third case, where it
        // raises the latitude from 5 to 6.
        const row = { target_process_node: "FOLLOW-HEAD", configuration_type: "Source Update", ...field };
        device.fill("SFSourceUpdate", [row]);
        const page = await open();
        // Set only after the page is open, so that reading the page doesn't use up requests meant
        // for the save.
        device.requestsLeft = requests;
        await save(page, { processId });
        isDone = device.requestsLeft > 0;
        device.restart();
        // A write may have been stored without its log entry when the power failed. The log can be
        // compared only after this step, which runs on the restarted device.
        await SyncData.logInterruptedWrites();
        outcomes.add(`${texts()} ${log().sort()}`);
      }
      expect([...outcomes]).toEqual(expected);
    },
  );

  it("queues behind a sync that is running, and asks for the next one", async () => {
    const events = [
      {
        ZAVAZ__Event_Call_Type__c: "WEBSERVICE",
        ZAVAZ__Event_Type__c: "After Save/Update",
        ZAVAZ__Target_Call__c: "A.b",
      },
      {
        ZAVAZ__Event_Call_Type__c: "WEBSERVICE",
        ZAVAZ__Event_Type__c: "Before Save/Insert",
        ZAVAZ__Target_Call__c: "A.c",
      },
      { ZAVAZ__Event_Call_Type__c: "JAVASCRIPT", ZAVAZ__Event_Type__c: "On Load", ZAVAZ__Target_Call__c: "" },
    ];
    const page = await openPage();
    await save(page, { events });
    const actions = () => device.read("SELECT Id, method_name, sync_type FROM DpxWebServiceActionsLog");
    // The first save had nothing to write, so it must not ask for the web service either.
    expect(actions()).toEqual([]);
    device.isSyncRunning = true;
    write(page, "motor");
    await save(page, { events });
    write(page, "engine");
    await save(page, { events });
    // Both saves went to the log for the next sync, where they are merged: pump > motor and motor
    // > engine become pump > engine.
    expect([log(), log("ClientSuccSyncLog")]).toEqual([[], ["update pump > engine"]]);
    // One entry for two saves, and only for the web service that runs after an update. The one
    // before an insertion and the JavaScript event leave none.
    expect(actions()).toEqual([{ Id: KNOWN, method_name: "A.b", sync_type: "successive" }]);
    // Polled because the requests for an upload may arrive after the save has answered. Three
    // saves have ended by now.
    await expect.poll(() => device.uploadsAsked).toBe(3);

    // Without this table the web service call can't be noted. The change itself must be stored and
    // logged all the same.
    device.run("DROP TABLE DpxWebServiceActionsLog");
    write(page, undefined, "joint");
    expect((await save(page, { events })).error).toBeUndefined();
    expect(log("ClientSuccSyncLog")).toEqual(["update pump > engine", "update seal > joint"]);
  });

  it("brings a line back that a sync has removed while the technician was working on it", async () => {
    const page = await openPage();
    device.run(`DELETE FROM ${LINE} WHERE Id <> '${FIRST}'`);
    write(page, "motor", "joint");
    expect((await save(page)).error).toBeUndefined();
    expect([texts(), log()]).toEqual([
      ["motor", "joint"],
      ["update pump > motor", "update seal > joint"],
    ]);
  });

  it("removes a line for good that was edited in another section", async () => {
    const page = await openPage();
    // The copy keeps the `Id` of the first line, so the page still holds an edited version after
    // that line is deleted. `recordsOf` drops lines whose id is among the removed ones, otherwise
    // "motor" would be written as well.
    linesOf(page).push({ ...linesOf(page)[0], ZAVAZ__Billing_Information__c: "motor" });
    page.deleteDetailRecords([{ rowIndex: 0 }], "PARTS");
    await save(page);
    expect([texts(), log()]).toEqual([["seal", "belt"], ["delete"]]);
  });

  it("notes which version of a line was removed from the page, since a sync may have brought a colleague's meanwhile", async () => {
    const [seen, later] = ["2026-01-05 08:00:00", "2026-01-05 09:00:00"];
    device.run(`UPDATE ${LINE} SET LastModifiedDate = '${seen}'`);
    const page = await openPage();
    page.deleteDetailRecords([{ rowIndex: 0 }], "PARTS");
    device.run(`UPDATE ${LINE} SET LastModifiedDate = '${later}'`);
    await save(page);
    const [change] = device.read<Row<"ClientSyncLog">>("SELECT * FROM ClientSyncLog");
    expect(JSON.parse(change!.old_values)).toMatchObject({ LastModifiedDate: seen });
  });

  it("gives new lines the currency in which the order is priced", async () => {
    // The describe and the column must exist before the page is opened, or the page would know no
    // currency. The default fills existing rows, which leaves the order at USD while the next
    // statement sets its lines to EUR.
    device.run(`UPDATE SFObjectDescribe SET object_describe = json_insert(object_describe, '$.fields[#]',
      json('{ "name": "CurrencyIsoCode", "type": "picklist" }'))`);
    for (const table of [ORDER, LINE]) device.run(`ALTER TABLE ${table} ADD COLUMN CurrencyIsoCode DEFAULT 'USD'`);
    device.run(`UPDATE ${LINE} SET CurrencyIsoCode = 'EUR'`);
    const page = await openPage();
    linesOf(page).push(part("hose"));
    await save(page);
    // The save has put the currency into the page's own record, so the second save finds no
    // difference and logs nothing more.
    await save(page);
    const currencies = device.read(`SELECT CurrencyIsoCode AS currency FROM ${LINE}`).map(({ currency }) => currency);
    expect([currencies, log()]).toEqual([["EUR", "EUR", "EUR", "USD"], ["insert"]]);
  });

  it("keeps the name of a machine that is only on the server", async () => {
    const page = await openPage();
    const fieldvalue = { key: "a0I000000000009AAA", value: "Mixer 9" };
    // The shown value is the id followed by a blank, which stands for a name that wasn't found. It
    // equals the key once trimmed, so no name is stored for it.
    const nameless = { key: "a0I000000000008AAA", value: "a0I000000000008AAA " };
    linesOf(page)[0]!["ZAVAZ__Component__c"] = { fieldapiname: "ZAVAZ__Component__c", fieldvalue };
    linesOf(page)[1]!["ZAVAZ__Component__c"] = { fieldapiname: "ZAVAZ__Component__c", fieldvalue: nameless };
    // the office lets pages show customers by their city
    const customer = { Id: "001000000000001AAA", Name: "Northfield Dairy" };
    device.fill("Account", [customer]);
    // The page shows a city, but the customer's row is on the device, so the name in that row is
    // stored instead.
    page.getRawValues()["ZAVAZ__Company__c"] = { fieldvalue: { key: customer.Id, value: "Kiel" } };
    await save(page);
    expect(device.read("SELECT * FROM SFRecordName")).toEqual([
      customer,
      { Id: "a0I000000000009AAA", Name: "Mixer 9" },
    ]);
  });
});

describe("a record that can't be written", () => {
  it("is named, keeps no other back, and is the only one that the next save writes", async () => {
    // Refuses only the text "lead", so the other lines show whether one failure holds them back.
    // The message of each trigger is expected as the reason in the error text.
    device.run(`CREATE TRIGGER refuse_line BEFORE UPDATE ON ${LINE} WHEN NEW.ZAVAZ__Billing_Information__c = 'lead'
      BEGIN SELECT RAISE(ABORT, 'no lead here'); END`);
    device.run(
      `CREATE TRIGGER refuse_deletion BEFORE DELETE ON ${LINE} BEGIN SELECT RAISE(ABORT, 'still in use'); END`,
    );
    const page = await openPage();
    write(page, "lead", undefined, "chain");
    linesOf(page).push(part("hose"), { ...part("valve"), ZAVAZ__Actual_Quantity2__c: "many" });
    page.deleteDetailRecords([{ rowIndex: 1 }], "PARTS");
    const { error } = await save(page);
    // The general first sentence is cut off. Places count the lines left after "seal" was deleted:
    // "lead" is 1, "chain" 2, "hose" 3 and "valve" 4. A deleted line has no position, so only its
    // section is named.
    expect(error!.split("\n").slice(1)).toEqual([
      'Parts 4: ZAVAZ__Actual_Quantity2__c takes a number, not "many"',
      "Parts 1: no lead here",
      "Parts: still in use",
    ]);
    expect([texts(), log().sort()]).toEqual([
      ["pump", "seal", "chain", "hose"],
      ["insert", "update belt > chain"],
    ]);

    device.run("DROP TRIGGER refuse_deletion");
    // The trigger for "lead" is still there, so this line can be saved only because its text is
    // corrected. "hose" and "chain" were stored by the first save and must not be logged again.
    write(page, "gold");
    linesOf(page)[3]!["ZAVAZ__Actual_Quantity2__c"] = "2";
    expect((await save(page)).error).toBeUndefined();
    expect(texts()).toEqual(["gold", "chain", "hose", "valve"]);
    expect(log().sort()).toEqual(["delete", "insert", "insert", "update belt > chain", "update pump > gold"]);
    expect(page.getDeletedRecords()).toEqual([]);
    const headers = device.read("SELECT DISTINCT parent_id AS Id FROM ClientSyncLog WHERE record_type = 'detail'");
    expect([headers, device.read("SELECT Id FROM ClientSyncLog WHERE parent_id = ''")]).toEqual([[{ Id: KNOWN }], []]);
  });

  it("lets its new lines wait", async () => {
    const page = newPage("", [["hose"]]);
    // The new order itself is refused here, and its line would have no stored order to belong to.
    // Nothing may reach the table or the log.
    page.getRawValues()["ZAVAZ__Latitude__c"] = "north";
    const { error } = await save(page, { processId: "FOLLOW" });
    expect(error).toContain(`${ORDER}: ZAVAZ__Latitude__c takes a number, not "north"`);
    expect([texts(), log()]).toEqual([["pump", "seal", "belt"], []]);
  });

  it.each<[string, string, string]>([
    [
      "the database",
      "ALTER TABLE SFObjectDescribe RENAME TO Elsewhere",
      `Describe Object Failed for SaveTargetRecord while requesting ${ORDER}; no such table: SFObjectDescribe`,
    ],
    [
      "the describe of the lines",
      `DELETE FROM SFObjectDescribe WHERE object_name = '${LINE}'`,
      `Describe Object Failed for SaveTargetRecord while requesting ${LINE}; The device has no describe of ${LINE}`,
    ],
  ])("keeps all others back when it is %s that is missing", async (_, loss, expected) => {
    const page = await openPage();
    page.getRawValues()["ZAVAZ__City__c"] = "Oslo";
    write(page, "engine");
    device.run(loss);
    // Makes the save read the describes again, since a cached one would hide the loss.
    Cache.resetAllJSCaches();
    // The whole text is compared: a missing describe ends the save before anything is written, so
    // there is no list of places.
    expect((await save(page)).error).toBe(expected);
    expect([texts(), log()]).toEqual([["pump", "seal", "belt"], []]);
    expect(page.getRawValues()["ZAVAZ__City__c"]).toBe("Oslo");
  });
});

describe("what a new order changes in the records that it is made from", () => {
  // The row is spread last, so a test can replace the default action "Set". The joined id has to
  // match a component from `prepared`, or one that the test adds itself.
  const update = (process: string, node: "HEAD" | "LINES" | "LABOUR", row: Partial<Row<"SFSourceUpdate">>) =>
    device.fill("SFSourceUpdate", [
      { target_process_node: `${process}-${node}`, configuration_type: "Source Update", action: "Set", ...row },
    ]);
  // Takes the bare name, so "Latitude" reads `ZAVAZ__Latitude__c`. It finds the order by its known
  // id and fails if no row has that id at the moment.
  const order = (field: string) =>
    device.read<{ value: unknown }>(`SELECT ZAVAZ__${field}__c AS value FROM ${ORDER} WHERE Id = '${KNOWN}'`)[0]!.value;

  it.each<[string, Partial<Row<"SFSourceUpdate">>[], unknown]>([
    [
      "a fixed value, and not the unknown one of a field that the technician may not see",
      [
        { source_field_name: "ZAVAZ__City__c", display_value: "Done" },
        { source_field_name: "ZAVAZ__City__c", target_field_name: "Hidden__c" },
      ],
      "Done",
    ],
    [
      "a value of the new order",
      [{ source_field_name: "ZAVAZ__City__c", target_field_name: "zavaz__CITY__c" }],
      "Oslo",
    ],
    [
      "sums, one after the other",
      [
        { source_field_name: "ZAVAZ__Latitude__c", display_value: "3", action: "Increase" },
        { source_field_name: "ZAVAZ__Latitude__c", display_value: "1", action: "Decrease" },
        { source_field_name: "ZAVAZ__Longitude__c", display_value: "x", action: "Increase" },
        { source_field_name: "ID", display_value: "x" },
        { source_field_name: "Unknown", display_value: "x" },
        { display_value: "x" },
      ],
      7,
    ],
    [
      "a moment",
      [{ source_field_name: "ZAVAZ__Scheduled_Date_Time__c", display_value: "Now" }],
      expect.stringMatching(/^\d{4}-\d\d-\d\d \d\d:\d\d:\d\d$/),
    ],
    [
      "the moment at which a day begins",
      [{ source_field_name: "ZAVAZ__Scheduled_Date_Time__c", display_value: "2026-12-24" }],
      "2026-12-24 00:00:00",
    ],
  ])("is %s", async (_, rows, expected) => {
    // The updates are stored in the order of the list, on which the sums depend: 5 + 3 - 1 = 7.
    // The rows with "x" as an amount, the id, an unknown field or no field at all must change
    // nothing.
    for (const row of rows) update("FOLLOW", "HEAD", row);
    const state = await save(newPage(KNOWN), { processId: "FOLLOW" });
    expect(state.error).toBeUndefined();
    // Only the field of the first row is checked, so a case has to put the field that it is about
    // first.
    const field = /ZAVAZ__(.*)__c/.exec(rows[0]!.source_field_name!)![1]!;
    expect(order(field)).toEqual(expected);
    // Exactly two entries are allowed, one for the new order and one for its source, however many
    // rows the case has.
    expect(log()).toEqual(["insert", expect.stringContaining(`> ${order(field)}`)]);
  });

  it("is changed once, also when the save takes several tries", async () => {
    update("FOLLOW", "HEAD", { source_field_name: "ZAVAZ__Latitude__c", display_value: "1", action: "Increase" });
    const quantity = "ZAVAZ__Actual_Quantity2__c";
    update("FOLLOW", "LINES", { source_field_name: quantity, target_field_name: quantity, action: "Increase" });
    device.run(`CREATE TRIGGER refuse_source BEFORE UPDATE ON ${LINE} WHEN NEW.Id = '${FIRST}'
      BEGIN SELECT RAISE(ABORT, 'not now'); END`);
    const page = newPage(KNOWN, [["hose", FIRST], ["valve", SECOND], ["wire"]]);
    for (const [index, value] of ["2", "many", "9"].entries()) linesOf(page)[index]![quantity] = value;
    const quantities = () => device.read(`SELECT ${quantity} AS n FROM ${LINE}`).map(({ n }) => n);

    expect((await save(page, { processId: "FOLLOW" })).error).toContain("Parts 2");
    // "many" keeps the second line from being stored, so no source is touched yet: the latitude
    // stays at 5 and the three old lines have no quantity.
    expect([order("Latitude"), quantities()]).toEqual([5, [null, null, null, 2, 9]]);
    linesOf(page)[1]![quantity] = "3";
    expect((await save(page, { processId: "FOLLOW" })).error).toContain("not now");
    // All new lines are stored now, so the order rises to 6 and the second source gets 3. The
    // trigger refuses the first source only.
    expect([order("Latitude"), quantities()]).toEqual([6, [null, 3, null, 2, 9, 3]]);
    device.run("DROP TRIGGER refuse_source");
    // The first of these saves catches up on the refused source, which gets its 2. The other must
    // change nothing, and neither may count the order or the second source again.
    for (const _ of [1, 2]) expect((await save(page, { processId: "FOLLOW" })).error).toBeUndefined();
    expect([order("Latitude"), quantities()]).toEqual([6, [2, 3, null, 2, 9, 3]]);

    linesOf(page)[0]![quantity] = "5"; // the technician corrects the 2: the source gets 5, not 7
    await save(page, { processId: "FOLLOW" });
    expect(quantities()).toEqual([5, 3, null, 5, 9, 3]);
  });

  it("is what a section of lines wants of a field, and what others want of it only where it wants nothing", async () => {
    const [text, parentColumn] = ["ZAVAZ__Billing_Information__c", "ZAVAZ__Service_Order__c"];
    const labour = {
      Id: "FOLLOW-LABOUR",
      process_id: "FOLLOW",
      component_type: "TARGETCHILD",
      object_name: LINE,
    } as const;
    device.fill("SFProcessComponent", [{ ...labour, layout_id: "LABOUR", parent_column: parentColumn }]);
    update("FOLLOW", "LINES", { source_field_name: text, display_value: "Ordered again" });
    update("FOLLOW", "LABOUR", { source_field_name: text, display_value: "To be done again" });
    update("FOLLOW", "LINES", { source_field_name: "ZAVAZ__Discount__c", display_value: "1", action: "Increase" });
    const metadata = layoutWith([], "FOLLOW");
    // `sectionsOf` throws for lines whose alias has no entry here, so the added section needs its
    // own.
    metadata.response.stringMap.push({ key: "LABOUR", value: parentColumn });
    const data = newPage(KNOWN, [["hose", FIRST]]);
    data.getRawValues().details!["LABOUR"] = { lines: [{ ...part("hours"), sourceRecordId: SECOND }] };
    await ask(SaveTargetRecord, { data, metadata, additionalInfo: { processId: "FOLLOW" } });
    const sources = device.read(
      `SELECT ${text} AS text, ZAVAZ__Discount__c AS n FROM ${LINE} WHERE Id IN ('${FIRST}', '${SECOND}')`,
    );
    // Both sections set the text, so each source gets the text of its own section. Only the
    // "PARTS" section raises the discount, and that applies to the source of the "LABOUR" line as
    // well.
    expect(sources).toEqual([
      { text: "Ordered again", n: 1 },
      { text: "To be done again", n: 1 },
    ]);
  });

  it("is counted once when the source gets another id between two saves, while a copied value follows the page", async () => {
    const [local, city] = ["a0W_local_1_1", "ZAVAZ__City__c"];
    device.run(`UPDATE ${ORDER} SET Id = '${local}' WHERE Id = '${KNOWN}'`);
    update("FOLLOW", "HEAD", { source_field_name: "ZAVAZ__Latitude__c", display_value: "1", action: "Increase" });
    update("FOLLOW", "HEAD", { source_field_name: city, target_field_name: city });
    const page = newPage(local);
    await save(page, { processId: "FOLLOW" });
    device.run(`UPDATE ${ORDER} SET Id = '${KNOWN}' WHERE Id = '${local}'`);
    // Tells the save that both ids mean the same record, since the page still names the local one
    // as its source. The ids are forgotten after the test so that they don't reach the next one.
    addOpenRecordRemoteId(local, KNOWN);
    onTestFinished(forgetRemoteIds);
    page.getRawValues()[city] = "Bergen";
    await save(page, { processId: "FOLLOW" });
    // The latitude was counted by the first save and stays at 6, while the copied city changes
    // from Oslo to Bergen.
    expect([order("Latitude"), order("City")]).toEqual([6, "Bergen"]);
  });

  it("tells the source of a line which order has been made of it", async () => {
    const [source_field_name, target_field_name] = ["ZAVAZ__Billing_Information__c", "ZAVAZ__Service_Order__c"];
    update("FOLLOW", "LINES", { source_field_name, target_field_name });
    // The new order has no id before the save, so the source can be told only an id that the save
    // itself has given.
    const { data } = await save(newPage(KNOWN, [["hose", FIRST]]), { processId: "FOLLOW" });
    const told = device.read(`SELECT ${source_field_name} AS Id FROM ${LINE} WHERE Id = '${FIRST}'`);
    expect(told).toEqual([{ Id: data.Id }]);
  });

  it("goes into the same order where that is saved too", async () => {
    update("AGAIN", "LINES", { source_field_name: "ZAVAZ__Latitude__c", display_value: "1", action: "Increase" });
    const page = await openPage();
    Object.assign(page.getRawValues(), { ZAVAZ__City__c: "Oslo", ZAVAZ__Latitude__c: 8 });
    // The source is written with another spelling and as an object with a key, and must be
    // understood in this form too. The order is both the saved record and the source, so 1 is
    // added to the page's 8, not to the stored 5.
    linesOf(page).push({ ...part("hose"), sourceRecordID: { key: KNOWN, value: KNOWN } as unknown as string });
    await save(page, { processId: "AGAIN" });
    expect([order("City"), order("Latitude")]).toEqual(["Oslo", 9]);
  });

  it("adds to what others have counted in the same order between two saves", async () => {
    update("AGAIN", "LINES", { source_field_name: "ZAVAZ__Latitude__c", display_value: "1", action: "Increase" });
    const page = await openPage();
    for (const text of ["hose", "valve"]) {
      linesOf(page).push({ ...part(text), sourceRecordId: KNOWN });
      await save(page, { processId: "AGAIN" });
      device.run(`UPDATE ${ORDER} SET ZAVAZ__Latitude__c = ZAVAZ__Latitude__c + 10`);
    }
    // The latitude goes from 5 to 6, 16, 17 and 27. The page never learns of the tens that are
    // added behind its back, so writing its own sum would lose them.
    expect(order("Latitude")).toBe(5 + 2 + 20);
  });

  it("waits until a checklist is submitted", async () => {
    update("CHECK", "HEAD", { source_field_name: "ZAVAZ__City__c", display_value: "Checked" });
    const page = newPage("");
    // The source is named in the request here instead of in the page's data.
    const options = { processId: "CHECK", sourceRecordId: KNOWN };
    await save(page, options);
    expect(order("City")).toBe("Rome");
    await save(page, { ...options, doSourceObjectUpdate: true });
    expect(order("City")).toBe("Checked");
  });
});
