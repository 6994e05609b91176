/*
 * Keeps one work order open in the page and times two things on it again and again: loading its
 * data anew and saving some changed lines. Loading is divided by the time that the bare reading
 * statements take, saving by that of its own statements. The lines are added and the layout is
 * stripped before openOrder creates the engine, so that it starts from both. Then load and save
 * work on that one engine through a global of the page.
 */
import type { PageSave } from "#modules/com.tarvonel.client.dpxdelivery/src/commands/save-target-record";
import type { DeliveryEngineImpl } from "#modules/com.tarvonel.client.dpxdelivery/src/engine";
import type { Measurement } from "./bench.ts";
import { againstItsStatements, databaseOf, onTablet, timeAlone } from "./device.ts";
import { median } from "./median.ts";

const LINES = 200;
const CHANGED = 20;
/** The least that has to be read for the order. */
const ROWS = [
  "SELECT * FROM ZAVAZ__Service_Order__c WHERE Id = 'a0W000000000001EAA'",
  "SELECT * FROM ZAVAZ__Service_Order_Line__c WHERE ZAVAZ__Service_Order__c = 'a0W000000000001EAA' ORDER BY Name",
];

/**
 * Lives in the page, where separate evaluate calls have only globals in common.
 */
declare global {
  var openedOrder: DeliveryEngineImpl;
}

/**
 * Opens and saves a work order with many lines as a page does, compared with the database's own time. The rest of a save is
 * finding the changed lines among all, and the way of several requests through the bridge.
 */
export function measureTransactions(): Promise<Measurement[]> {
  return onTablet(async (page) => {
    await page.evaluate(giveLines, LINES);
    await page.evaluate(takeOwnRules);
    await page.evaluate(openOrder);
    const database = await databaseOf(page);
    // The page's time is divided by that of the two statements in ROWS, run on the database itself
    // without the page.
    const opened = async () => (await page.evaluate(load)) / timeAlone(database, ROWS);
    return [
      { name: `order with ${LINES} lines loaded`, ratio: await median(15, opened), goal: 6 },
      {
        name: `${CHANGED} of ${LINES} lines saved against their statements alone`,
        ratio: await againstItsStatements(15, () => page.evaluate(save, CHANGED)),
        goal: 4,
      },
    ];
  });
}

/** Adds lines to the order, all copies of its first one. */
export async function giveLines(lines: number): Promise<void> {
  const { execQuery } = com.tarvonel.client.offline.sal.model.utils;
  const [first] = await execQuery({
    query: "SELECT * FROM ZAVAZ__Service_Order_Line__c WHERE Id = 'a0L000000000001EAA'",
  });
  // The Id is taken out so that every copy can get its own, while the other columns are copied by
  // name.
  const { Id: _, ...others } = first!;
  const columns = Object.keys(others);
  // An array in a template is joined with commas, which gives the column list. The Ids run from
  // a0Lbench1000000001 to a0Lbench1000000200 for 200 lines, 18 characters each. The count starts
  // at 1 before its limit is looked at, so even 0 adds one line. A second call on the same
  // database would produce the same Ids again.
  await execQuery({
    query: `INSERT INTO ZAVAZ__Service_Order_Line__c (Id, ${columns})
      WITH RECURSIVE line(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM line WHERE n < ${lines})
      SELECT 'a0Lbench' || (1000000000 + n), ${columns} FROM line, ZAVAZ__Service_Order_Line__c
      WHERE Id = 'a0L000000000001EAA'`,
  });
}

/** Takes the office's formulas and snippets off the page, since they are measured by themselves. */
async function takeOwnRules(): Promise<void> {
  const { execQuery } = com.tarvonel.client.offline.sal.model.utils;
  // The inner json call makes the value an empty array; without it, json_set would store the text
  // "[]".
  const events = "json_set(page_data, '$.header.pageEvents', json('[]'))";
  await execQuery({ query: `UPDATE SFPageLayout SET page_data = ${events} WHERE page_layout_id = 'PL_WO_PRICE'` });
  await execQuery({ query: "DELETE FROM SFProcessBusinessRule" });
}

async function openOrder(): Promise<void> {
  globalThis.openedOrder = new com.tarvonel.client.dpxdelivery.engine.DeliveryEngineImpl();
  await openedOrder.initAsync({ handler: () => undefined });
  const bus = openedOrder.getEventBus();
  // Bound before run, so that the event can't be missed. The listener stays, but resolving a
  // settled promise again does nothing.
  await new Promise((shown) => {
    bus.bind("DATA_LOADED", shown);
    openedOrder.run({ KLOR_processId: "WO_PRICE", KLOR_recordId: "a0W000000000001EAA" });
  });
}

async function load(): Promise<number> {
  const bus = openedOrder.getEventBus();
  const start = performance.now();
  await new Promise<void>((shown) => {
    // Takes itself off the bus, otherwise every round would leave one more listener and lengthen
    // the next.
    const show = () => {
      bus.unbind("DATA_LOADED", show);
      shown();
    };
    bus.bind("DATA_LOADED", show);
    openedOrder.processPageData();
  });
  return performance.now() - start;
}

async function save(changed: number): Promise<number> {
  const page = openedOrder.getPageMetaData()!;
  const data = page.getDataModel().getData()!;
  const [section] = Object.values(data.getRawValues().details!);
  // Takes the last lines of the first detail section. New random quantities make each save find
  // real changes; a fixed value would differ only in the first round. With a count of 0 the slice
  // would be the whole list.
  for (const line of section!.lines.slice(-changed)) line["ZAVAZ__Actual_Quantity2__c"] = Math.random();
  const request: PageSave = {
    data,
    metadata: page.getRawPageMetaData(),
    deliveryEngine: openedOrder,
    skipAggressiveSync: true,
    additionalInfo: { processId: openedOrder.processId },
  };
  const start = performance.now();
  // A fault rejects the promise, but an ordinary answer can carry an error too, which is checked
  // below so that a failed save never counts as a fast one.
  const state = await new Promise<{ error?: string }>((result, fault) => {
    const ask = { request, responder: { result, fault } };
    const { Event } = com.tarvonel.client.lib.api;
    openedOrder.getEventBus().triggerEvent(new Event("DPXDELIVERY.SAVE_TARGETRECORD", openedOrder, ask));
  });
  if (state.error) throw new Error(state.error);
  return performance.now() - start;
}
