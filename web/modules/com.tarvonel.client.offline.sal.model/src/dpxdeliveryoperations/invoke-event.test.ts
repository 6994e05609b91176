// Runs snippets through InvokeEvent on a test device and checks what reaches the page's data, or
// which message the technician sees. For each test a device is started anew and its order object
// gains a date field. `run` then stores the snippets, builds an order and its page data, lets the
// operation work and returns the page's values. The event names snippet S0, and further snippets
// are reached through the manifest. A snippet gets the page as `context` and hands it back through
// $RETURN. Expected times depend on the zone that is set here.
process.env["TZ"] = "Europe/Berlin"; // clocks go back on 25 October 2026, at 03:00

import { afterEach, beforeEach, expect, it, vi } from "vitest";
import "#lib/framework";
import "#modules/com.tarvonel.client.runtime/src/jsee";
import "#modules/com.tarvonel.client.dpxconsole/src/expressionbridge";
import { ask } from "#modules/com.tarvonel.client.mvc/src/testing/ask";
import { DPXDeliveryData } from "../impl/delivery-data.ts";
import { TestDevice } from "../testing/device.ts";
import { getConsole } from "../utils/colleagues.ts";
import { OfflineRecord, SyncData } from "../utils.ts";
import { InvokeEvent } from "./invoke-event.ts";
import type { PageLayoutDocument } from "./page-layout.ts";

const ORDER = "ZAVAZ__Service_Order__c";
const LOCAL_ID = "a0W_local_1700000000000_77";
/** A text that only looks like a time, such as a gauge might report. */
const ANSWER = "2026-12-01T08:30:15.250+01:00";

let device: TestDevice;

/** A date field. Customers' orders have some, the test catalogue's have none. */
const DUE = { name: "Due__c", label: "Due", type: "date" };

beforeEach(async () => {
  device = await TestDevice.start();
  // In SQLite's JSON paths, `[#]` is the place after the last element, so this appends the field
  // to the description. The JSON stands inside a quoted SQL text and therefore must not contain a
  // single quote.
  const described = `json_insert(object_describe, '$.fields[#]', json('${JSON.stringify(DUE)}'))`;
  device.run(`UPDATE SFObjectDescribe SET object_describe = ${described} WHERE object_name = '${ORDER}'`);
});

afterEach(() => device.stop());

/**
 * The header names the object whose fields the snippets see. Without details, the page has no line
 * sections.
 */
const metadata = {
  page: { header: { hdrLayoutId: "H", headerLayout: { ZAVAZ__Object_Name__c: ORDER } }, details: [] },
  response: { dpxProcessType: "STANDALONE EDIT", stringMap: [] },
} as unknown as PageLayoutDocument;

/** Runs snippets on a checklist's page, which holds an answer as well as fields. */
async function run(snippets: string[], callType = "JAVASCRIPT", readsBeforeFailure = Number.POSITIVE_INFINITY) {
  // Ids follow the position in the list: the first snippet is S0, which the event names. An empty
  // list leaves S0 missing, which one test relies on.
  device.fill(
    "ZAVAZ__Code_Snippet__c",
    snippets.map((ZAVAZ__Data__c, index) => ({ Id: `S${index}`, ZAVAZ__Data__c })),
  );
  // Ids run downwards (M9 for S1, M8 for S2) while the rows go in upwards. The operation joins the
  // texts by rowid; joined by Id, a function that is spread over S1 and S2 would fall apart.
  device.fill(
    "ZAVAZ__Code_Snippet_Manifest__c",
    snippets.slice(1).map((_, index) => ({
      Id: `M${9 - index}`,
      ZAVAZ__Code_Snippet__c: "S0",
      ZAVAZ__Referenced_Code_Snippet__c: `S${index + 1}`,
    })),
  );
  // The scheduled time is chosen for the night when the clocks go back. 01:30 GMT is 02:30 in
  // Berlin, but so was 00:30 GMT an hour earlier, so the local text alone can't tell which of the
  // two was meant. The street and the question hold text that looks like a time and must come back
  // unconverted.
  const sobjectinfo = new OfflineRecord(
    {
      Id: LOCAL_ID,
      ZAVAZ__City__c: "Rome",
      ZAVAZ__Street__c: ANSWER,
      ZAVAZ__Latitude__c: 5,
      Due__c: "2026-12-20",
      ZAVAZ__Scheduled_Date_Time__c: "2026-10-25 01:30:00",
      ZAVAZ__Contact__c: { fieldvalue: { key: "003000000000001AAA", value: "Ann" }, fieldapiname: "ZAVAZ__Contact__c" },
      QUESTION_1: ANSWER,
    },
    ORDER,
  );
  await new Promise<void>((go) => sobjectinfo.onReady(() => go()));
  const data = new DPXDeliveryData({ pageDataSet: { sobjectinfo } });
  const event = {
    callType,
    target: "",
    eventType: "On Load",
    eventRawData: { Id: "E1", ZAVAZ__Code_Snippet__c: "S0" },
  };
  // Set after the device is filled and the record is ready, so that their requests don't use up
  // the count. By default no request fails.
  device.requestsBeforeFailure = readsBeforeFailure;
  await ask(InvokeEvent, { event, data, metadata });
  const values = data.getRawValues({ referenceValue: "key" });
  const scheduled = values["ZAVAZ__Scheduled_Date_Time__c"];
  // Values that the snippets in these tests leave alone. They show whether the way to the snippet
  // and back has altered anything else.
  const others = [values.Id, values["QUESTION_1"], values["ZAVAZ__Street__c"]];
  return { city: values["ZAVAZ__City__c"], others, scheduled, data };
}

/**
 * Returns source text to put into a snippet, not a value. It ends in `.value`, so a snippet can
 * read it or assign to it. The prefix and suffix are added here, which is why the tests for Due__c
 * write their own search.
 */
const field = (name: string) =>
  `context.headerRecord.records[0].targetRecordAsKeyValue.find((pair) => pair.key === 'ZAVAZ__${name}__c').value`;
const SET_CITY = field("City");
const TIME = field("Scheduled_Date_Time");

// The city tells the outcome: it starts as "Rome", and stays so if the page takes nothing from the
// snippet. After an answer, a later failure no longer counts, but a failure before it discards the
// change. A number that can't be calculated (`2 * "x"` is NaN) also leaves the city alone, and a
// date in a text field is written in GMT.
it.each<[string, string[], string]>([
  [
    "a snippet with those that it refers to",
    [
      `setCity();&#10;`,
      `function setCity() { ${SET_CITY} = name(); `,
      "$RETURN(context) }",
      "function name() { return context.eventType }",
    ],
    "On Load",
  ],
  [
    "one that answers later",
    [`Promise.resolve("Oslo").then((name) => { ${SET_CITY} = name; $RETURN(context) })`],
    "Oslo",
  ],
  ["one that stops early", [`${SET_CITY} = "Oslo"; $RETURN(context); return; fail()`], "Oslo"],
  ["one that fails half-way", [`${SET_CITY} = "Oslo"; fail()`], "Rome"],
  ["one that fails after its answer", [`${SET_CITY} = "Oslo"; $RETURN(context); fail()`], "Oslo"],
  ["one that can't run at all", ["if ("], "Rome"],
  ["one that answers with nothing of use", ["$RETURN({})"], "Rome"],
  [
    "one that answers with a single field",
    [
      '$RETURN({ headerRecord: { records: [{ targetRecordAsKeyValue: [{ key: "ZAVAZ__City__c", value: "Oslo" }] }] } })',
    ],
    "Oslo",
  ],
  [
    "one that declares its context once more",
    [`var context = $EXPR.toObject(context); ${SET_CITY} = "Oslo"; $RETURN(context)`],
    "Oslo",
  ],
  ["one that can't count", [`${SET_CITY} = 2 * "x"; $RETURN(context)`], "Rome"],
  [
    "one that sets a time",
    [`${SET_CITY} = new Date(Date.UTC(2026, 11, 24, 8)); $RETURN(context)`],
    "2026-12-24 08:00:00",
  ],
  ["none", [""], "Rome"],
])("lets the page go on after %s", async (_, snippets, expected) => {
  const { city, others } = await run(snippets);
  expect([city, ...others]).toEqual([expected, LOCAL_ID, ANSWER, ANSWER]);
});

// The last column is the snippet that the message names, or undefined if no message may appear.
// The rows have no name, so the message falls back to the id. An empty answer counts as "no
// changes", whereas 'done' is an answer without records and is reported.
it.each([
  ["fails", ["fail()"], "S0"],
  ["can't be read", ["if ("], "S0"],
  ["answers with nothing of use", ["$RETURN('done')"], "S0"],
  ["isn't on the device", [], "S0"],
  ["only looks", ["$RETURN()"], undefined],
  ["has nothing to say", ["$RETURN('')"], undefined],
])("tells the technician of a snippet that %s", async (_, snippets, named) => {
  const showMessage = vi.fn();
  // The operation asks the console for this handler at the moment it has something to tell, so it
  // is enough to replace it before the run.
  Object.assign(getConsole()!, { getApplicationMessageUIHandler: () => ({ showMessage }) });
  await run(snippets);
  const texts = showMessage.mock.calls.map(([{ text }]) => text);
  expect(texts).toEqual(named ? [`This step did not work. Please tell your office: ${named}`] : []);
});

it("works with the id that the server has given to the record meanwhile", async () => {
  // The page still holds the local id. The operation exchanges it before it builds the context, so
  // the snippet and the page must both end up with the server's id.
  SyncData.addOpenRecordRemoteId(LOCAL_ID, "a0W000000000077AAA");
  const { data, city } = await run([`${SET_CITY} = context.headerRecord.records[0].targetRecordId; $RETURN(context)`]);
  expect([data.getTargetRecordId(), city]).toEqual(["a0W000000000077AAA", "a0W000000000077AAA"]);
});

// Two snippets are needed, since the operation reads S0 and its references with separate queries.
// Without the first text the city would not be set, and without the second nothing would call
// $RETURN.
it.each([0, 1])("runs a snippet although read %i of its texts fails once", async (reads) => {
  expect((await run([`${SET_CITY} = "Oslo";`, "$RETURN(context)"], "JAVASCRIPT", reads)).city).toBe("Oslo");
});

// The snippet is one that would work, so "Rome" shows that the call type alone kept it from
// running.
it("leaves web services to the sync", async () => {
  expect((await run([`${SET_CITY} = "Oslo"; $RETURN(context)`], "WEBSERVICE")).city).toBe("Rome");
});

// Berlin is one hour ahead of GMT after the change in October and two hours in July. So 08:00 on 1
// July is kept as 06:00, and the bare day, which begins at midnight, as 22:00 on 30 June. With
// +03:00 in the text, the device's zone plays no part: 08:00 becomes 05:00.
it.each([
  ["shows", `${SET_CITY} = ${TIME}`, "2026-10-25 02:30:00", "2026-10-25 01:30:00"],
  ["takes", `${TIME} = "2026-07-01 08:00:00"`, "Rome", "2026-07-01 06:00:00"],
  [
    "takes those that name their zone as they are, and other",
    `${TIME} = "2026-07-01T08:00:00+03:00"`,
    "Rome",
    "2026-07-01 05:00:00",
  ],
  ["takes days as", `${TIME} = "2026-07-01"`, "Rome", "2026-06-30 22:00:00"],
])("%s times by the device's clock, and keeps them in GMT", async (_, change, city, scheduled) => {
  expect(await run([`${change}; $RETURN(context)`])).toMatchObject({ city, scheduled });
});

// The id with 15 characters finds the same contact as the one with 18, and stays as the snippet
// wrote it. An id that can't be looked up serves as its own name, and an empty one clears the name
// too.
it.each([
  ["003000000000002AAA", "Ben"],
  ["003000000000002", "Ben"],
  ["003000000000009AAA", "003000000000009AAA"], // isn't on the device
  ["", ""],
])("shows who %s is when a snippet has left the earlier name beside the id", async (id, name) => {
  device.fill("Contact", [{ Id: "003000000000002AAA", Name: "Ben" }]);
  const { data } = await run([`${field("Contact")} = "${id}"; $RETURN(context)`]);
  expect(data.getValueFromPath("ZAVAZ__Contact__c")).toMatchObject({ fieldvalue: { key: id, value: name } });
});

// Days count by the device's clock. Half past midnight on the 24th in Berlin is 23:30 GMT on the
// 23rd, so cutting the day from the ISO text would give the wrong one. 864e5 milliseconds are one
// day, hence the 20th plus four.
it.each([
  ["the start of a day", "new Date(2026, 11, 24)", "2026-12-24"],
  ["a time of that day", "new Date(2026, 11, 24, 0, 30).toISOString()", "2026-12-24"],
  ["a day reckoned from the earlier one", "new Date(new Date(due.value).getTime() + 4 * 864e5)", "2026-12-24"],
  ["a day that no month has", "'2026-12-34'", "2026-12-20"],
  ["the day as people write it", "'12/24/2026'", "2026-12-20"],
])("takes %s for a field that holds a day, or leaves the earlier one", async (_, day, stored) => {
  const find = "context.headerRecord.records[0].targetRecordAsKeyValue.find((pair) => pair.key === 'Due__c')";
  const { data } = await run([`const due = ${find}; due.value = ${day}; $RETURN(context)`]);
  expect(data.getRawValues({ referenceValue: "key" })["Due__c"]).toBe(stored);
});

// The city in the same answer is still taken: an unusable number costs that field its change, not
// the whole answer.
it.each(["n/a", "Infinity"])("leaves out %s for a number, with which no page could be saved", async (text) => {
  const { data, city } = await run([`${field("Latitude")} = "${text}"; ${SET_CITY} = "Oslo"; $RETURN(context)`]);
  expect([data.getRawValues({ referenceValue: "key" })["ZAVAZ__Latitude__c"], city]).toEqual([5, "Oslo"]);
});

it("shows the tick that a save would store", async () => {
  const { data } = await run([`${field("Is_Entitlement_Performed")} = "TRUE"; $RETURN(context)`]);
  expect(data.getValueFromPath("ZAVAZ__Is_Entitlement_Performed__c")).toMatchObject({
    fieldvalue: { key: "true", value: "true" },
  });
});

// Neither form hands the contact's name back. The first drops what a pair held beyond these two
// properties, and the second repeats the id in value1.
it.each(["({ key, value })", "({ key, value, value1: value })"])(
  "still shows who somebody is when a snippet has written the fields down anew as %s",
  async (pair) => {
    device.fill("Contact", [{ Id: "003000000000001AAA", Name: "Ann" }]);
    const pairs = "context.headerRecord.records[0].targetRecordAsKeyValue";
    const { data } = await run([`${pairs} = ${pairs}.map(({ key, value }) => ${pair}); $RETURN(context)`]);
    expect(data.getValueFromPath("ZAVAZ__Contact__c")).toMatchObject({ fieldvalue: { value: "Ann" } });
  },
);
