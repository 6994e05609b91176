/*
 * Checks how the data of an open transaction survive a round trip through a code snippet, and how
 * deleted lines are tracked. The tests build the data from a small page, turn them into a request
 * with DPXTargetRecord, alter that request as a snippet might, and copy it back. The later tests
 * delete lines by position and compare the remaining lines, the events and the list of deletions.
 */
import { beforeAll, expect, it } from "vitest";
import "#lib/framework";
import { KLOR } from "#lib/utils";
import { DataRecord } from "#modules/com.tarvonel.client.data/src/impl";
import { DPXTargetRecord, type PageLayout } from "../targetrecord.ts";
import { DPXDeliveryData } from "./delivery-data.ts";
import type { PageData } from "./page-data.ts";

// The layout and the records use names that start with this namespace, so it has to be set before
// a request is built.
beforeAll(() => {
  KLOR.OrgNamespace = "ZAVAZ";
  KLOR.getLoggingService().setTargetSettings({});
});

/**
 * Builds a reference as it stands in page data, with the stored key beside the text to show.
 */
const reference = (fieldapiname: string, key: string, value: string) => ({ fieldapiname, fieldvalue: { key, value } });

/**
 * A function, because DPXDeliveryData completes the records in place. A shared object would carry
 * one test's changes into the next.
 */
const pageData = (): PageData => ({
  pageDataSet: {
    sobjectinfo: {
      attributes: { type: "ZAVAZ__Service_Order__c" },
      Id: "a0W1",
      City: reference("City", "Rome", "Rome"),
      Due: "2026-12-24 08:00:00",
    },
    bubbleInfo: reference("Company", "001", "Acme"),
  },
  // in data that come from XML, a list with one item is just that item
  detailDataSet: {
    aliasName: "parts",
    pageDataSet: {
      sobjectinfo: { attributes: { type: "Line" }, Id: "a0L1", Quantity: "2" },
      bubbleInfo: reference("Product", "01t", "Pump"),
    },
  },
});

/**
 * Lists labour before parts, though the page data have only parts. The string map names a parent
 * column for parts alone, so labour is expected to have null there.
 */
const layout: PageLayout = {
  page: {
    header: { hdrLayoutId: "header", headerLayout: { ZAVAZ__Object_Name__c: "ZAVAZ__Service_Order__c" } },
    details: ["labour", "parts"].map((dtlLayoutId, index) => ({
      dtlLayoutId,
      DetailLayout: { ZAVAZ__Object_Name__c: "Line", ZAVAZ__Sequence__c: String(index + 2) },
    })),
  },
  response: { dpxProcessType: "SOURCE TO TARGET ALL", stringMap: [{ key: "parts", value: "Order" }] },
};

it("hands a transaction to a code snippet and takes it back", () => {
  const data = new DPXDeliveryData(pageData());
  // The new line has no id, and its quantity comes twice. The request should carry the key 3 with
  // its text "three" instead of the plain "1", and no separate pair for Quantity__key.
  data.addNewDetailRecords(
    [{ sobjectinfo: { attributes: { type: "Line" }, Quantity: "1", Quantity__key: { key: 3, value: "three" } } }],
    "parts",
  );
  // The section doesn't exist yet, so the path ends at details and the value is stored there. It
  // is added after parts, yet comes first in the request, which follows the layout.
  data.setValueToPath("details.labour", { lines: [] });
  const request = new DPXTargetRecord(data, layout, { processId: "P1", eventType: "On Load" }).getRequest();
  expect(request).toEqual({
    dpxProcessId: "P1",
    eventType: "On Load",
    headerRecord: {
      objName: "ZAVAZ__Service_Order__c",
      pageLayoutId: "header",
      records: [
        {
          targetRecordId: "a0W1",
          sourceRecordId: undefined,
          targetRecordAsKeyValue: [
            { key: "Id", value: "a0W1" },
            { key: "City", value: "Rome", value1: "Rome" },
            { key: "Due", value: "2026-12-24 08:00:00" },
            { key: "Company", value: "001", value1: "Acme" },
            { key: "Id", value: "a0W1" },
          ],
        },
      ],
    },
    detailRecords: [
      expect.objectContaining({ aliasName: "labour", parentColumnName: null, records: [] }),
      {
        aliasName: "parts",
        pageLayoutId: "parts",
        objName: "Line",
        parentColumnName: "Order",
        deleteRecID: [],
        records: [
          {
            targetRecordId: "a0L1",
            targetRecordAsKeyValue: [
              { key: "Id", value: "a0L1" },
              { key: "Quantity", value: "2" },
              { key: "Product", value: "01t", value1: "Pump" },
            ],
          },
          { targetRecordAsKeyValue: [{ key: "Quantity", value: 3, value1: "three" }] },
        ],
      },
    ],
  });

  const { targetRecordAsKeyValue: pairs } = request.headerRecord.records[0]!;
  // Changes the stored value and leaves the old text "Rome" beside it. As key and text were equal
  // before, the text counts as outdated, and City must become "Oslo" in both.
  pairs[1]!.value = "Oslo";
  pairs.push({ key: "Id", value: "a0L1" }); // a snippet has copied all fields of a line
  let updates = 0;
  data.bind("MODEL_UPDATED", () => void updates++);
  data.copyFromTargetRecord(request);
  // One update for the whole answer, and the header keeps its own id despite the id of the line
  // among its pairs.
  expect([updates, data.getTargetRecordId(), data.getValueFromPath("Id")]).toEqual([1, "a0W1", "a0W1"]);
  const types = { ZAVAZ__Service_Order__c: { Company: "reference", City: "string" } };
  // Company is a reference and gives its text "Acme", not its key "001".
  expect(data.getRawValues({ referenceValue: "value", fieldTypes: types })).toMatchObject({
    Company: "Acme",
    City: "Oslo",
  });
  // The saved line is still there with its id, and the unsaved one gets its key 3 back from the
  // pair.
  expect(data.getValueFromPath("details.parts.lines")).toMatchObject([
    { Id: "a0L1" },
    { Quantity: { fieldvalue: { key: 3 } } },
  ]);
});

it("still knows after a code snippet what records are made from, and what they were when they were read", () => {
  // Stands for what was noted at reading. It is kept in the attributes, which aren't sent as
  // pairs, so it has to come from the earlier header.
  const asRead = { reading: 1, row: { Id: "a0W1", City: "Rome" } };
  // The flag has no place in a pair either. It survives because the key "001" is unchanged.
  const Company = { fieldvalue: { key: "001", value: "Acme", isNameSyncData: true } };
  const header = new DataRecord({ Id: "a0W1", sourceRecordId: "500", Company }, "ZAVAZ__Service_Order__c");
  header.attributes["asRead"] = asRead;
  // The first two lines have a source but no id, so they can't be matched with earlier lines and
  // rely on the source id in the request. The third is found by its id and so keeps its __new
  // mark.
  const records = [{ sourceRecordId: "a0L1" }, { sourceRecordId: "a0L2" }, { Id: "a0L3", __new: true }];
  const lines = records.map((record) => ({ sobjectinfo: new DataRecord(record, "Line") }));
  const detailDataSet = { aliasName: "parts", pageDataSet: lines };
  const data = new DPXDeliveryData({ pageDataSet: { sobjectinfo: header }, detailDataSet });
  // The second round starts from the result of the first, so anything lost on the way back would
  // show. It also leaves out the lines, which must then stay as they are.
  for (let snippets = 0; snippets < 2; snippets++) {
    const request = new DPXTargetRecord(data, layout, {}).getRequest();
    expect(request.headerRecord.records[0]).toMatchObject({ sourceRecordId: "500" });
    if (snippets > 0) request.detailRecords = []; // the snippet leaves out the lines
    // The copy makes sure that nothing survives merely because both sides hold the same object.
    data.copyFromTargetRecord(KLOR.cloneObject(request));
  }
  expect(data.getRawValues()).toMatchObject({ sourceRecordId: "500", attributes: { asRead }, Company });
  expect(data.getValueFromPath("details.parts.lines")).toMatchObject([
    { sourceRecordId: "a0L1" },
    { sourceRecordId: "a0L2" },
    { Id: "a0L3", __new: true },
  ]);
});

it("remembers deleted lines that the database still has", () => {
  const data = new DPXDeliveryData(pageData());
  data.addNewDetailRecords([{ sobjectinfo: {} }, { sobjectinfo: { Id: "a0L3" } }], "parts");
  // The lines are a0L1, an unsaved one and a0L3. The first deletion at 1 takes the unsaved line,
  // whereupon a0L3 moves up to 1 and is taken by the second.
  data.deleteDetailRecords([{ rowIndex: 1 }, { rowIndex: 1 }], "parts");
  // The unsaved line isn't listed, as the database has nothing to delete for it.
  expect(data.getDeletedRecords()).toEqual([{ alias: "parts", id: "a0L3" }]);
  expect(data.getValueFromPath("details.parts.lines")).toHaveLength(1);
});

it("takes a deleted line out of all sections that show it, and deletes it once", () => {
  const data = new DPXDeliveryData(pageData());
  data.addNewDetailRecords([{ sobjectinfo: { Id: "a0L3" } }], "parts");
  // The line a0L3 is now at position 1 in both sections, each time after a line that must stay.
  data.addNewDetailRecords([{ sobjectinfo: {} }, { sobjectinfo: { Id: "a0L3" } }], "all lines");
  const told: unknown[] = [];
  data.bind("DETAIL_RECORDS_DELETED", ({ data }) => told.push(data));
  // The section has two lines, a0L1 and a0L3, so this deletes position 1.
  data.deleteDetailRecords([{ rowIndex: data.getRawValues().details!["parts"]!.lines.length - 1 }], "parts");
  expect(data.getValueFromPath("details.all lines.lines")).toHaveLength(1);
  // The section named in the call is reported first, so the last event belongs to the other one
  // and gives the position there.
  expect(told.at(-1)).toEqual({ lines: [{ rowIndex: 1 }], bindingPath: "details.all lines" });
  // Listed under the section from which it was deleted, and not again for the other.
  expect(data.getDeletedRecords()).toEqual([{ alias: "parts", id: "a0L3" }]);
});
