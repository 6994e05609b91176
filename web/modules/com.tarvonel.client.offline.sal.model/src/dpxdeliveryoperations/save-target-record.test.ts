/*
 * Runs SaveTargetRecord on a test device, from a filled database to a second save of the same
 * page. The page's data is built from the device's tables, changed in memory and then saved, after
 * which the stored lines, the sync log and the write intents are read back. The device is shared
 * by all helpers and replaced before each test, so they work only while a test runs.
 */
import { afterEach, beforeEach, it } from "vitest";
import { DPXDeliveryData } from "../impl/delivery-data.ts";
import type { TransactionRecord } from "../impl/page-data.ts";
import { TestDevice } from "../testing/device.ts";
import type { StoredRow } from "../utils/data/compare-rows.ts";
import { Data, OfflineRecord } from "../utils.ts";
import type { PageLayoutDocument } from "./page-layout.ts";
import type { SaveState } from "./save-state.ts";
import { SaveTargetRecord } from "./save-target-record.ts";

const ORDER = "ZAVAZ__Service_Order__c";
const LINE = "ZAVAZ__Service_Order_Line__c";
const KNOWN = "a0W000000000001AAA";
/**
 * Takes a single digit: 1 gives an id of 18 characters, as KNOWN has, while 10 would give 19.
 */
const lineId = (number: number) => `a0L00000000000${number}AAA`;

let device: TestDevice;

beforeEach(async () => {
  device = await prepared();
});

afterEach(() => device.stop());

/** An order in Rome with three lines, which the process "EDIT" shows as parts. */
async function prepared(): Promise<TestDevice> {
  const device = await TestDevice.start();
  device.fill("SFProcess", [{ process_id: "P1", process_unique_id: "EDIT", process_type: "STANDALONE EDIT" }]);
  // The layout id "PARTS" ties the component to the section in the layout and to the alias of the
  // page's lines, so all three must stay equal.
  device.fill("SFProcessComponent", [
    { Id: "C1", process_id: "P1", component_type: "TARGET", object_name: ORDER, layout_id: "" },
    {
      Id: "C2",
      process_id: "P1",
      component_type: "TARGETCHILD",
      object_name: LINE,
      layout_id: "PARTS",
      parent_column: "ZAVAZ__Service_Order__c",
    },
  ]);
  device.fill(ORDER, [{ Id: KNOWN, Name: "WO-1", ZAVAZ__City__c: "Rome" }]);
  device.fill(
    LINE,
    [1, 2, 3].map((number) => ({
      Id: lineId(number),
      Name: `L-${number}`,
      ZAVAZ__Service_Order__c: KNOWN,
      ZAVAZ__Billing_Information__c: `part ${number}`,
    })),
  );
  return device;
}

const layout = {
  page: {
    header: { pageEvents: [] },
    details: [{ dtlLayoutId: "PARTS", DetailLayout: { ZAVAZ__Name__c: "Parts" } }],
  },
  response: { dpxProcessType: "STANDALONE EDIT" },
} as unknown as PageLayoutDocument;

async function openPage(): Promise<DPXDeliveryData> {
  const lines = device
    .read<StoredRow>(`SELECT * FROM ${LINE}`)
    .map((row) => ({ sobjectinfo: OfflineRecord.ofRow(row, LINE) }));
  return new DPXDeliveryData({
    pageDataSet: { sobjectinfo: await Data.getRecord({ Id: KNOWN, convertPicklists: true }) },
    detailDataSet: { aliasName: "PARTS", pageDataSet: lines },
  });
}

/**
 * Turns the operation's two callbacks into a promise. Entries of "more" are spread last, so they
 * replace the defaults.
 */
function save(data: DPXDeliveryData, more: object = {}): Promise<SaveState> {
  const request = { data, metadata: layout, additionalInfo: { processId: "EDIT" }, ...more };
  return new Promise((result, fault) => new SaveTargetRecord().performAsync(request, { result, fault }));
}

/**
 * The test edits this list in place, which reaches the page only if getRawValues hands out the
 * page's own lines.
 */
const linesOf = (data: DPXDeliveryData) => data.getRawValues().details!["PARTS"]!.lines;
/**
 * Has no Id, which marks the line as one that isn't stored yet.
 */
const part = (ZAVAZ__Billing_Information__c: string): TransactionRecord => ({
  attributes: { type: LINE },
  ZAVAZ__Billing_Information__c,
});

/** The texts of all lines, and the log in short. */
const stored = () =>
  device.read<{ text: string }>(`SELECT ZAVAZ__Billing_Information__c AS text FROM ${LINE}`).map(({ text }) => text);
const log = () =>
  device.read(`SELECT operation || ' ' || Id AS entry FROM ClientSyncLog ORDER BY rowid`).map(({ entry }) => entry);

it("stores", async () => {
  const page = await openPage();
  // Changes the second line before the first is removed, as the removal would shift the positions.
  // Parts 1, 2 and 3 become "pump", "part 3", "seal" and "belt".
  linesOf(page)[1]!["ZAVAZ__Billing_Information__c"] = "pump";
  linesOf(page).push(part("seal"), part("belt"));
  page.deleteDetailRecords([{ rowIndex: 0 }], "PARTS");
  const state = await save(page);
  console.log(
    state.error,
    stored(),
    log(),
    linesOf(page).map(({ Id }) => Id),
    device.read("SELECT * FROM ClientWriteIntent"),
  );
  // Saves the same page object without new input, so entries that the log gains here come from the
  // repetition alone.
  console.log((await save(page)).error, stored(), log());
});
