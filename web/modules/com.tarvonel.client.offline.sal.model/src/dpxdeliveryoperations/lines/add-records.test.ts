/*
 * Lets AddRecords and DeleteRecords work on a page's data and checks the lines that result. All
 * tests share one device, whose layout supplies the line template that is remembered once at the
 * start. The page data is new for each test, because lines and deletions collect in it. In the
 * first test a listener plays the page's part; in the others nobody listens, and the operation
 * goes on by itself.
 */
import { beforeAll, beforeEach, expect, it } from "vitest";
import type { Answer, Ask } from "#modules/com.tarvonel.client.mvc/src/api";
import { ask } from "#modules/com.tarvonel.client.mvc/src/testing/ask";
import { startDevice } from "#modules/com.tarvonel.client.sync/src/testing/start-device";
import { DPXDeliveryData } from "../../impl/delivery-data.ts";
import type { TransactionRecord } from "../../impl/page-data.ts";
import type { Row } from "../../tables.ts";
import { AddRecords } from "./add-records.ts";
import { DeleteRecords } from "./delete-records.ts";
import { rememberRecordTemplates } from "./record-templates.ts";

const LINE = "ZAVAZ__Service_Order_Line__c";
const PARTS = "DL_WO_EDIT_PARTS";
const PRODUCT = "ZAVAZ__Product__c";

let page: DPXDeliveryData;

const { device } = await startDevice();

beforeAll(async () => {
  await device.open();
  await device.readMetadata();
  const [layout] = device.read<Row<"SFPageLayout">>("SELECT * FROM SFPageLayout WHERE page_layout_id = 'PL_WO_EDIT'");
  const { details } = JSON.parse(layout!.page_data);
  // The template gets a reference, so that a test can see its name being looked up. This has to
  // come before the templates are remembered, since they are kept as text and later changes to the
  // layout don't reach them.
  Object.assign(details[0].recordTemplate, { ZAVAZ__Component__c: "a0I000000000001EAA" });
  rememberRecordTemplates("WO_EDIT", details);
});
beforeEach(() => {
  page = new DPXDeliveryData({ pageDataSet: { sobjectinfo: { Id: "a0W000000000001EAA" } } });
});

type Added = Answer<"DPXDELIVERY.ADD_RECORDS">;

function add(more: Partial<Ask<"DPXDELIVERY.ADD_RECORDS">> = {}): PromiseLike<Added> {
  return ask(AddRecords, { processId: "WO_EDIT", alias: PARTS, data: page, objectName: LINE, ...more });
}

/**
 * What a lookup sends along: ids and names are matched by their position.
 */
const choose = (ids: string[]) => ({
  multiAddFieldApiName: PRODUCT,
  multiAddFieldRecordIds: ids,
  multiAddFieldRecordValues: ids.map((id) => `Product ${id}`),
});
const lines = (alias = PARTS) => page.getValueFromPath(`details.${alias}.lines`) as TransactionRecord[];
const both = (key: string, value = key) => ({ fieldvalue: { key, value } });

it("begins a line with its template and the values of its process, and answers when the page has taken it", async () => {
  // Holds the callback with which a page reports that it has completed the new lines. As long as
  // it isn't called, the operation must not answer.
  let complete: (() => void) | undefined;
  page.bind("DETAIL_RECORDS_ADDED", ({ data }) => {
    complete = (data as { onSuccess(): void }).onSuccess;
  });
  let added: Added | undefined;
  const adding = add().then((records) => {
    added = records;
  });
  // Once the event has arrived, the operation is waiting for the page. Only then does the missing
  // answer prove anything.
  await expect.poll(() => complete).toBeDefined();
  expect(added).toBeUndefined();
  complete!();
  await adding;
  expect(lines()).toEqual([
    expect.objectContaining({
      Id: expect.stringMatching(/^a0L_local_/),
      __new: true,
      ZAVAZ__Use_Price_From_Pricebook__c: expect.objectContaining(both("true")),
      ZAVAZ__Component__c: expect.objectContaining(both("a0I000000000001EAA", "FM-20 No. 1001")),
      ZAVAZ__Line_Type__c: expect.objectContaining(both("Parts")),
      ZAVAZ__From_Location__c: expect.objectContaining(both("a0S000000000007EAA", "Van 7")),
      ZAVAZ__Actual_Quantity2__c: "1",
      IsDeleted: expect.objectContaining(both("false")),
    }),
  ]);
  expect(added!.map(({ sobjectinfo }) => sobjectinfo["Id"])).toEqual([lines()[0]!.Id]);
});

it("adds a line for each chosen record, in their order and in few requests", async () => {
  const ids = Array.from({ length: 200 }, (_, number) => `01t${number}`);
  device.requestsLeft = 1000;
  const added = await add(choose(ids));
  // Fewer than ten requests for 200 lines: the template, its names and the mapping are worked out
  // once and then copied, not read again for each line.
  expect(device.requestsLeft).toBeGreaterThan(990);
  expect(lines().map((line) => line[PRODUCT])).toEqual(
    ids.map((id) => ({ ...both(id, `Product ${id}`), fieldapiname: PRODUCT })),
  );
  const newIds = added.map(({ sobjectinfo }) => sobjectinfo["Id"]);
  expect(newIds).toEqual(lines().map(({ Id }) => Id));
  // The ids are made on the device in quick succession, so they could clash if they depended on
  // the time alone.
  expect(new Set(newIds).size).toBe(200);
  // Unlike the empty line in the first test, chosen lines are not marked as new, so cancelling an
  // editor doesn't remove them.
  expect(lines().filter((line) => line["__new"])).toEqual([]);
});

// Both questions fail before a line reaches the page, and the operation then answers with an empty
// list instead of an error.
it("adds nothing to a section that the process doesn't have", async () => {
  expect(await add({ alias: "DL_NOTHING" })).toEqual([]);
  expect(await add({ objectName: "Nothing" })).toEqual([]);
  expect(page.getValueFromPath("details")).toEqual({});
});

it("takes lines out again, and remembers them for the save", async () => {
  await add(choose(["01t1", "01t2"]));
  const [first, second] = lines();
  // Lines are named by their position in the section, not by id. Even a line that was never saved
  // is remembered with its local id.
  const answer = await ask(DeleteRecords, { alias: PARTS, data: page, records: [{ rowIndex: 0 }] });
  expect([answer, lines(), page.getDeletedRecords()]).toEqual([{}, [second], [{ alias: PARTS, id: first!.Id }]]);
});
