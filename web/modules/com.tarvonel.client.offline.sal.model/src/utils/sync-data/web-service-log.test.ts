/*
 * Checks the log of web service calls on a test device that each test starts anew and stops
 * afterwards. The first test writes saves and reads the rows back with SQL. The others ask for the
 * data that a service gets, for which `answerWith` has to register the two operations beforehand,
 * since the tested code creates them by name.
 */
import { afterEach, beforeEach, expect, it } from "vitest";
import { KLOR } from "#lib/utils";
import { DPXDeliveryData } from "../../impl/delivery-data.ts";
import { TestDevice } from "../../testing/device.ts";
import { SyncData, type WebServiceInfo } from "../../utils.ts";

let device: TestDevice;

beforeEach(async () => {
  device = await TestDevice.start();
});

afterEach(() => device.stop());

const request = { recordId: "a0W1", processId: "P1", requesterId: "SYNC" };

/** Makes the operations of transactions return this layout and these data. */
function answerWith(layout: object, data: unknown): void {
  // Has to be the same package name as in `web-service-log.ts`, or the tested code wouldn't get
  // these classes.
  const operations = KLOR.Package("com.tarvonel.client.offline.sal.model.dpxdelivery.operations");
  for (const [name, answer] of Object.entries({ GetPageLayout: layout, GetPageData: data })) {
    // Even a failure arrives through `result`, as an `error` within the answer. `fault` is never
    // called here.
    const performAsync = (_: unknown, responder: { result(data: unknown): void }) => responder.result(answer);
    operations.Class(
      name,
      class {
        performAsync = performAsync;
      },
    );
  }
}

const layout = {
  page: { header: { hdrLayoutId: "H", headerLayout: {} }, details: [] },
  response: { dpxProcessType: "STANDALONE EDIT", stringMap: [] },
};
const data = (error?: string) => new DPXDeliveryData({ pageDataSet: { sobjectinfo: { Id: "a0W1" } }, error });

it("calls each service of a save once, however often the save comes before the sync", async () => {
  // Grows with each call of `info`, so `action_time` tells which save has written a row last.
  let actionTime = 0;
  const info = (...events: WebServiceInfo["actions"][number]["eventType"][]): WebServiceInfo => ({
    ...request,
    processType: "EDIT",
    actionTime: ++actionTime,
    actions: events.map((eventType) => ({ eventType, methodName: "Orders.notify", callType: "WEBSERVICE" })),
  });
  await SyncData.writeSyncWebServiceRecords({ wsInfo: info("After Save/Update") });
  // The waiting update call only gets the new time, 2 instead of 1, and keeps its empty
  // `sync_type`. The insert call isn't in the log yet, so it becomes a row of its own and is
  // marked as successive.
  await SyncData.writeSyncWebServiceRecords({
    wsInfo: info("After Save/Update", "After Save/Insert"),
    isSuccessive: true,
  });
  expect(device.read("SELECT event_type, sync_type, action_time FROM DpxWebServiceActionsLog")).toEqual([
    { event_type: "After Save/Update", sync_type: "", action_time: "2" },
    { event_type: "After Save/Insert", sync_type: "successive", action_time: "2" },
  ]);

  // the last sync has called one of the two, and the other one has failed
  const stock = { eventType: "After Save/Update", methodName: "Stock.notify", callType: "WEBSERVICE" } as const;
  const both = info("After Save/Update");
  // Event and method together decide whether a call waits already. Orders.notify does for this
  // event, so only Stock.notify is added.
  await SyncData.writeSyncWebServiceRecords({ wsInfo: { ...both, actions: [...both.actions, stock] } });
  const services = "SELECT method_name AS name FROM DpxWebServiceActionsLog WHERE event_type = 'After Save/Update'";
  expect(device.read(services)).toEqual([{ name: "Orders.notify" }, { name: "Stock.notify" }]);
});

it("tells a service about the transaction, unless the server has another state of it", async () => {
  answerWith(layout, data());
  const { targetRecord } = await SyncData.getSyncWebServiceData(request);
  expect(targetRecord!.stringMap).toEqual([
    { key: "KLOR_processId", value: "P1" },
    { key: "KLOR_recordId", value: "a0W1" },
  ]);
  const elements = "<records><targetRecordId>a0W1</targetRecordId><targetRecordAsKeyValue>"; // in the order of their type
  expect(KLOR.toXML(targetRecord!.headerRecord)).toContain(elements);
  // The header's own id is excluded, which ends the call before a target record is built.
  const excluded = await SyncData.getSyncWebServiceData({ ...request, excludeIds: ["a0W1"] });
  expect(excluded).toEqual({ triggerable: false, targetRecord: null });
});

it.each([
  ["layout", { error: "no such process" }, data()],
  ["record", layout, data("no such record")],
])("lets the sync go on without the %s", async (_, foundLayout, foundData) => {
  // The first case fails by the layout's `error`, the second by `getError()` of the data. Both end
  // in the same exception.
  answerWith(foundLayout, foundData);
  await expect(SyncData.getSyncWebServiceData(request)).rejects.toThrow("can't be read");
});
