/*
 * Drives delivery pages on a simulated technician's device and checks that loads, saves, syncs and
 * navigation don't disturb one another. One org and one technician serve the whole run, so what a
 * test saves is still there for those after it. A typical test opens a process on a record, acts
 * through the page helper, and compares what the page, the engine or the device then holds. Open
 * engines, refused reads and collected messages are cleared after each test, while stored records
 * are not.
 */
import { afterAll, afterEach, beforeAll, describe, expect, it, vi } from "vitest";
import { escapeMarkup, KLOR } from "#lib/utils";
import { request } from "#modules/com.tarvonel.client.mvc/src/api";
import type { SaveState } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import { DPXDeliveryData } from "#modules/com.tarvonel.client.offline.sal.model/src/impl";
import { Data, execQuery, type RecordData, SyncData } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { update } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { type Org, startOrg } from "#org/org";
import type { OpenPage } from "../testing/open-page.ts";
import { Technician } from "../testing/technician.ts";
import { DeliveryEngineImpl } from "./delivery-engine.ts";
import type { Pair, Resolution } from "./fields/binding.ts";
import { storedValue } from "./values.ts";

/**
 * The order most tests share. It starts with three lines under "Parts", so one added line makes
 * four in the first table of cases. Later tests save to it, so they count from what they find.
 */
const WORK_ORDER = "a0W000000000001EAA";
const CITY = "ZAVAZ__City__c";
const STATUS = "ZAVAZ__Order_Status__c";
const QUANTITY = "ZAVAZ__Actual_Quantity2__c";
const CONFIRMED = { confirmed: true, fieldValidatioConfirmed: true };

let org: Org;
let technician: Technician;

beforeAll(async () => {
  org = await startOrg();
  technician = await Technician.start(org);
});
afterEach(() => {
  // Iterates over a copy, since `destroy` takes the engine out of `engines`, and a loop over the
  // array itself would skip the next one.
  for (const engine of [...DeliveryEngineImpl.engines]) engine.destroy();
  technician.device.refused = undefined;
  technician.messages = [];
});
afterAll(async () => {
  technician.device.stop();
  await org.stop();
});

/**
 * For work that announces no end: a reload that is dropped in favour of the technician's input
 * sends no DATA_LOADED to wait for.
 */
const soon = () => new Promise((resolve) => setTimeout(resolve, 100));

/** Runs `work`, and waits until the page has loaded its data. */
async function until(page: OpenPage, work: () => unknown): Promise<void> {
  // Listens before the work starts, since the data may already be loaded by the time `work` has
  // finished.
  const shown = page.hears("DATA_LOADED");
  await work();
  await shown;
}

describe("a page whose record is changed elsewhere", () => {
  // `begin` puts the page in use while a read is under way, and `held` then fetches what should
  // have survived, to be compared with `kept`. `held` runs twice per case, so it has to give the
  // same result again.
  const changes: [
    what: string,
    begin: (page: OpenPage) => unknown,
    held: (page: OpenPage) => unknown,
    kept: unknown,
  ][] = [
    ["a field", (page) => page.type(CITY, "Plön"), (page) => page.valueOf(CITY), "Plön"],
    [
      "what a button does",
      (page) => page.press("Start work"),
      (page) => storedValue(page.valueOf(STATUS)),
      "In Progress",
    ],
    ["a new line", (page) => page.grid("Parts").add(), (page) => page.grid("Parts").lines.length, 4],
    [
      "a line that is open in its dialog",
      ({ grids }) => {
        const { section, rows } = grids.get("Parts")!;
        section.setExtendedEditRowBindingContext(rows[0]);
        section.executeBindings();
      },
      (page) => {
        const { section, lines } = page.grid("Parts");
        // The 7 is entered only after the reload has ended, and is then looked for in the grid's
        // own first line. This shows that the open dialog still writes to a line that the page
        // holds.
        section.getBindingHash()[QUANTITY]!.setValue(7);
        section.extendedEditPersistBindings();
        return lines[0]![QUANTITY];
      },
      7,
    ],
  ];

  it.each(changes)("keeps %s", async (_what, begin, held, kept) => {
    const page = await technician.open("WO_EDIT", WORK_ORDER);
    page.engine.notifyDataChange({ recordId: WORK_ORDER });
    await begin(page); // while the record is being read
    await soon();
    expect(held(page)).toEqual(kept);

    // Now the read itself fails. As the page is in use, the engine should neither replace what it
    // shows nor interrupt the technician with a message.
    technician.device.refused = "ZAVAZ__Service_Order__c";
    page.engine.notifyDataChange({ recordId: WORK_ORDER });
    await soon();
    expect([technician.messages, held(page)]).toEqual([[], kept]);
    page.close();
  });

  it("follows it under every id that it had, also when its lines have been sorted", async () => {
    const made = await technician.open("WO_FOLLOWUP", WORK_ORDER);
    const { data } = (await made.save(CONFIRMED)) as SaveState;
    made.cancel();
    // The id from before the sync. The sync replaces it, but both pages were opened with it, and
    // the notifications below go on using it.
    const recordId = String(data!["Id"]);
    const view = await technician.open("WO_VIEW", recordId);
    const edited = await technician.open("WO_EDIT", recordId);
    expect(await technician.sync()).toBe(true);
    await until(view, () => view.engine.notifyDataChange({ recordId }));
    // The engine takes its id from the data it has loaded, so after the reload it carries the new
    // one.
    expect(view.engine.recordId).not.toBe(recordId);

    view.grid("Parts").rows.reverse();
    edited.type(CITY, "Ulm");
    await until(view, () => edited.save(CONFIRMED));
    expect(view.valueOf(CITY)).toBe("Ulm");
    await until(view, () => view.engine.notifyDataChange({ recordId }));
    edited.cancel();
    view.close();
  });
});

it("shows a record with the new names of what it refers to, and its lines as they are now", async () => {
  const view = await technician.open("WO_VIEW", WORK_ORDER);
  const { Id: line } = view.grid("Parts").lines[0]!;
  const customer = (view.valueOf("ZAVAZ__Company__c") as Pair).key as string;
  // Changes a record other than the order through a page of its own. The view has to notice by the
  // ids of what it shows, because the order's own id is not what is saved here.
  const change = async (process: string, recordId: string, field: string, value: unknown) => {
    const page = await technician.open(process, recordId);
    page.type(field, value);
    await until(view, () => page.save(CONFIRMED));
    page.cancel();
  };
  await change("ACCOUNT_EDIT", customer, "Name", "Northfield Dairy & Sons");
  await change("LINE_EDIT", line!, QUANTITY, 8);
  expect(view.valueOf("ZAVAZ__Company__c")).toMatchObject({ value: "Northfield Dairy & Sons" });
  expect(view.grid("Parts").lines[0]).toMatchObject({ [QUANTITY]: 8 });
  view.close();
});

it("shows what a sync has brought while the page was being built", async () => {
  const { engine } = await technician.open("WO_VIEW", WORK_ORDER);
  // A promise settles once, so only the first data shown after `run` counts. If the page showed
  // the old city first and corrected it later, the test would fail.
  const shown = new Promise<string>((resolve) => {
    engine.getEventBus().bind("DATA_LOADED", () => resolve(String(engine.getTargetData()!.getValueFromPath(CITY))));
  });
  // The engine waits for this handler before it shows the page, but has begun to read the record
  // before calling it. The update therefore comes too late for that read, and SYNC_STOPPED is what
  // marks it as outdated.
  const handler = async () => {
    await soon(); // until the record has been read
    await execQuery({ query: update("ZAVAZ__Service_Order__c", { [CITY]: "Eutin" }, { Id: WORK_ORDER }) });
    KLOR.getClient().getServiceInstance("com.tarvonel.client.syncmanager")!.dispatchEvent("SYNC_STOPPED", {});
  };
  engine.run({ KLOR_processId: "WO_VIEW", KLOR_recordId: WORK_ORDER, onReady: { handler } });
  expect(await shown).toBe("Eutin");
});

it("tells whoever has launched it what it shows, and goes on showing it whatever they do with that", async () => {
  const view = await technician.open("WO_VIEW", WORK_ORDER);
  const showMessage = vi.spyOn(view.engine, "showMessage");
  const told: string[] = [];
  const handler = (kind: string, title: string) => {
    told.push(kind, title);
    throw new Error("There is no window to name");
  };
  // Set only after the page has opened, so that the one reload below gives exactly one pair of
  // texts.
  view.engine.onEngineRendered = { handler };
  await until(view, () => view.engine.notifyDataChange({ recordId: WORK_ORDER }));
  expect(told).toEqual(["Work Order", "WO-00001: &nbsp;&nbsp;Work order"]);
  expect(showMessage).not.toHaveBeenCalled();
  view.close();
});

it("opens though somebody fails who follows how far it has come", async () => {
  const fail = () => {
    throw new Error("There is no bar to move");
  };
  const progress = KLOR.getClient().getProgressMonitor();
  progress.bind("LOAD_STARTED", fail);
  // The progress monitor belongs to the client and outlives this page, so the failing listener is
  // removed even if opening fails.
  const view = await technician.open("WO_VIEW", WORK_ORDER).finally(() => progress.unbind("LOAD_STARTED", fail));
  expect(view.valueOf(CITY)).toBeTruthy();
  view.close();
});

describe("records that a page edits", () => {
  // Probes with a second edit page, which comes up read-only while another page holds the record.
  // The flag is read before `cancel`, and cancelling keeps the probe from holding the record
  // itself.
  const isLocked = async (recordId = WORK_ORDER) => {
    const page = await technician.open("WO_EDIT", recordId);
    const { isDisplayOnly } = page.engine.getPageMetaData()!;
    page.cancel();
    return isDisplayOnly;
  };

  it("can be edited by the next page as soon as the first is left, even in the middle of its work", async () => {
    const page = await technician.open("WO_EDIT", WORK_ORDER);
    expect(await isLocked()).toBe(true);
    // Left running on purpose: reading marks the records as open, so a read that ends after the
    // page was closed has to release them again.
    void page.engine.processPageData();
    page.cancel();
    page.engine.run({ KLOR_processId: "WO_EDIT", KLOR_recordId: WORK_ORDER }); // somebody is late
    await soon();
    // The list is fetched after the probe has finished, so it must be empty of the probe's records
    // too.
    expect([await isLocked(), SyncData.getOpenRecords()]).toEqual([false, []]);
  });

  it("stay locked when it is saved in between, and new ones are nobody's", async () => {
    const page = await technician.open("WO_EDIT", WORK_ORDER);
    await page.grid("Parts").add({ ZAVAZ__Product__c: { key: "01t000000000001AAA", value: "Pump" } });
    await page.save(CONFIRMED);
    expect([await isLocked(), SyncData.getOpenRecords().length]).toEqual([true, 6]);
    page.cancel();

    const order: RecordData = { ZAVAZ__Order_Status__c: "Open" };
    await Data.writeRecord({ data: order, type: "ZAVAZ__Service_Order__c" });
    expect(await isLocked(order.Id)).toBe(false);
  });

  it("leave no trace in what the page was opened with", async () => {
    const details = { dpwActionType: "CHECKLIST", targetId: "a5C000000000001EAA" };
    const open = () => technician.open("CL_SAFETY", WORK_ORDER, details);
    // The same `details` object goes to three pages. The second finds the record held by the first
    // and is noted as "VIEW". The third opens when both are gone, and would still find that note
    // if it had been written into `details`.
    const [first, second] = [await open(), await open()];
    first.cancel();
    second.cancel();
    const third = await open();
    expect([second, third].map(({ engine }) => engine.additionalInfo.specialProcessType)).toEqual(["VIEW", undefined]);
    third.cancel();
  });
});

it("keeps what is typed while a code snippet or a save runs, and knows the technician's van afterwards", async () => {
  const page = await technician.open("WO_EDIT", WORK_ORDER);
  // Not awaited yet, so that the city is typed while the snippet is still running.
  const run = page.press("Start work");
  page.type(CITY, "Plön");
  await run;
  expect([page.valueOf(CITY), storedValue(page.valueOf(STATUS))]).toEqual(["Plön", "In Progress"]);
  // Asked after the snippet on purpose: a snippet removes the constants from the page's data, so
  // the engine must have kept the van's id from when it loaded them.
  expect(page.engine.getUserTrunk()).toBe("a0S000000000007EAA");
  const saving = page.save(CONFIRMED);
  page.type(CITY, "Ulm");
  await saving;
  expect(page.valueOf(CITY)).toBe("Ulm");
});

it("has something to lose after a button only if that has changed something", async () => {
  // Not the shared order, whose status the previous test has saved as "In Progress": there the
  // first press would change nothing.
  const page = await technician.open("WO_EDIT", "a0W000000000003EAA");
  const press = async () => {
    await page.press("Start work");
    return page.engine.getTargetData()!.hasUnsavedInput();
  };
  expect(await press()).toBe(true);
  await page.save(CONFIRMED);
  expect(await press()).toBe(false);
  page.close();
});

it("answers a save that comes before the record, so that nothing stays blocked", async () => {
  // Without the lines the page opens but gets no data, which is the state in which the save below
  // has to be rejected instead of waiting forever.
  technician.device.refused = "FROM `ZAVAZ__Service_Order_Line__c`";
  const page = await technician.open("WO_EDIT", WORK_ORDER);
  expect(page.engine.getTargetData()!.getData()).toBeUndefined();
  await expect(page.save()).rejects.toThrow("not there yet");
});

it("opens a file from a record's list", async () => {
  const page = await technician.open("WO_VIEW", WORK_ORDER);
  const [entry] = (await request(page.engine, "DPXDELIVERY.LIST_ATTACHMENTS", { recordId: WORK_ORDER }))!;
  // Replaces the method on the very object that the request passes on, so the call is counted and
  // no file is really opened.
  const opened = vi.spyOn(entry!.file, "execute").mockReturnValue(undefined as never);
  await request(page.engine, "DPXDELIVERY.OPEN_ATTACHMENT", { file: entry!.file });
  expect(opened).toHaveBeenCalledOnce();
  page.close();
});

it("leaves records that are only shown as they are", async () => {
  const page = await technician.open("WO_VIEW", WORK_ORDER);
  // The live record, not a copy. The clone below is what it is compared with after the editors
  // have written back.
  const record = page.engine.getTargetData()!.getData()!.getRawValues();
  const before = structuredClone(record);
  page.engine.saveToModel(false); // as before each code snippet
  expect(record).toEqual(before);
  page.close();
});

it("knows a new line until the technician has confirmed it", async () => {
  const page = await technician.open("WO_EDIT", WORK_ORDER);
  const grid = page.grid("Parts");
  const before = grid.lines.length;
  const addNew = () => new Promise((onAddRecordsComplete) => void grid.section.addNew({ onAddRecordsComplete }));
  await addNew();
  // Confirms the first new line without changing it. With four lines before, that is index 4, and
  // the line added next gets index 5 and is the only one still marked.
  grid.edit(before, {});
  await addNew(); // a code snippet sees each new line
  expect(grid.lines.slice(before).map((line) => line["__new"])).toEqual([undefined, true]);
  page.cancel();
});

it("fills an editor that comes after the data, so that a save doesn't clear its field", async () => {
  const page = await technician.open("WO_EDIT", WORK_ORDER);
  let shown: unknown;
  const show = (value: unknown) => {
    shown = value;
  };
  // The getter returns what the setter last received. Unless the binding is filled at once, it
  // would return undefined, and the next save would take that for an emptied field.
  page.editors.get(CITY)!.compositionMetamodel.createBinding(show, () => shown);
  expect(shown).toBe(page.valueOf(CITY));
  page.cancel();
});

it.each<[string, NonNullable<Resolution["resolver"]>]>([
  [
    "calls back with its results",
    (callback) => {
      callback({ countIsZero: false });
      callback(null, true);
      return undefined;
    },
  ],
  ["returns them", async () => [{ countIsZero: false }]],
])("saves once another module's lookup has found its record, if it %s", async (_, resolver) => {
  const page = await technician.open("WO_EDIT", WORK_ORDER);
  const binding = page.editors.get(CITY)!.compositionMetamodel.getDataBinding();
  // Reports the field as unresolved, so the save depends on `resolver`, which answers either
  // through its callback or through the promise it returns.
  binding.setResolver({ handler: () => ({ isResolved: false, resolver }) });
  expect(await page.save(CONFIRMED)).not.toHaveProperty("stoppedBy");
  page.close();
});

it("shows texts that come from records or a server as they are", async () => {
  const page = await technician.open("WO_EDIT", WORK_ORDER);
  const message = 'No "valve" < 3"';
  page.engine.notifyApplicationError({ message });
  page.engine.onGetPageDataCompleted(new DPXDeliveryData({ pageDataSet: { sobjectinfo: {} }, error: message }));
  const field = page.editors.get(CITY)!.compositionMetamodel;
  const warning = { isValid: true, message, additionalInfo: { isWarning: true } };
  field.getDataBinding().setValidator({ handler: () => warning });
  const stopped = page.hears("DPXDELIVERY.SAVE_TARGETRECORD_WARNING") as Promise<{ request: { message: string } }>;
  // Not awaited, since the warning is what the test waits for. The expected texts are escaped
  // exactly once, so markup escaped twice would fail as well as markup left raw.
  void page.save({ additionalInfo: { returnWarningsWithErrors: false } });
  const texts = [...technician.messages.map(({ text }) => text), (await stopped).request.message];
  const markup = escapeMarkup(message);
  expect(texts).toEqual([markup, markup, `<div>${markup}</div>`]);
  page.close();
});

it("leads to a line's own page and back, also when that can't be shown", async () => {
  const page = await technician.open("WO_EDIT", WORK_ORDER);
  const [line] = page.grid("Parts").lines;
  const goToLine = () => page.engine.handleInplaceForwardNavigation({ recordId: line!.Id, processId: "LINE_EDIT" });
  await until(page, () => {
    goToLine();
    // Ignored because the engine is already loading. Otherwise the stack would hold two entries,
    // and it would take two steps back to reach the order.
    goToLine(); // a second tap
  });
  expect(page.engine.getNavigationStack()).toMatchObject([{ dpxProcessTitle: "Edit work order" }]);
  page.type(QUANTITY, 9);
  await page.save(CONFIRMED);
  // With a process on the stack, cancelling returns to it instead of closing the page, and the
  // order is read anew with the quantity of 9.
  await until(page, () => page.cancel());
  expect(page.grid("Parts").lines[0]).toMatchObject({ Id: line!.Id, [QUANTITY]: 9 });

  technician.device.refused = "ZAVAZ__Service_Order_Line__c";
  goToLine();
  await expect.poll(() => technician.messages).toHaveLength(1);
  // Lifted before the message is answered, since going back to the order reads its lines again.
  technician.device.refused = undefined;
  const [message] = technician.messages;
  expect(message).toMatchObject({ type: "ERROR", text: "The device is busy" });
  await until(page, () => message!.handler!(""));
  expect([page.engine.recordId, page.engine.getNavigationStack()]).toEqual([WORK_ORDER, []]);
  // The first answer has already started a new load, which makes this one void. If it counted, the
  // stack would be empty by now and the page would close.
  message!.handler!("ok"); // a second tap
  expect(page.isClosed).toBe(false);
  page.cancel();
  expect(page.isClosed).toBe(true);
});

it("returns to a new order that was saved, and makes no other", async () => {
  const page = await technician.open("WO_FOLLOWUP", WORK_ORDER);
  const orders = () => technician.device.read("SELECT Id FROM ZAVAZ__Service_Order__c").length;
  const before = orders();
  await page.grid("Parts").add({ ZAVAZ__Product__c: { key: "01t000000000001AAA", value: "Pump" } });
  await page.save(CONFIRMED);
  const { recordId } = page.engine;
  // Reloads the saved order, so that the line is taken from stored data, with the id that its own
  // page is opened with.
  await until(page, () => page.engine.notifyDataChange({ recordId }));
  const [line] = page.grid("Parts").lines;
  await until(page, () => page.engine.handleInplaceForwardNavigation({ recordId: line!.Id, processId: "LINE_EDIT" }));
  // The order's page was opened for the source record, and returns to the new order only because
  // the saved id was noted in its launch details. Without that it would start another follow-up,
  // and the last save would make two orders instead of one.
  await until(page, () => page.cancel());
  expect([page.engine.recordId, page.grid("Parts").lines[0]!.Id]).toEqual([recordId, line!.Id]);
  await page.save(CONFIRMED);
  expect(orders()).toBe(before + 1);
  page.cancel();
});

it("tells a laptop's other window when a record is there, and when it won't come", async () => {
  KLOR.getClient().addApplicationParameter("client-type", "laptop");
  // "gone" names no process, so that page can't be shown. The other window must hear of this too,
  // or it would go on waiting.
  for (const processId of ["WO_VIEW", "gone"]) {
    const told = technician.device.hears("DPXDELIVERY.VIEW_LOADED");
    const page = await technician.open(processId, WORK_ORDER);
    await told;
    page.close();
  }
  // The parameter belongs to the client that all tests share, so it is set back for those that
  // follow.
  KLOR.getClient().addApplicationParameter("client-type", "mobile");
});

it("returns to the address that it was opened from, where no console closes it", () => {
  const goTo = vi.spyOn(KLOR, "navigateToCheckExternal").mockReturnValue();
  // Only a leading "%2F" is turned into a slash. The one in the first address's query stays
  // encoded, and the second address, which doesn't start with it, passes unchanged.
  for (const returnUrl of ["%2Fa0W1?from=%2Fhome", "https://demo.example/?to=%2Fa0W1"]) {
    Object.assign(new DeliveryEngineImpl(), { returnUrl }).doClose();
  }
  expect(goTo.mock.calls).toEqual([["/a0W1?from=%2Fhome"], ["https://demo.example/?to=%2Fa0W1"]]);
});
