/*
 * Fills the page's database with orders, starts the search engine on it, and then times the same
 * keyword through the engine's event bus and through a handwritten statement. The search fields
 * are inserted before the engine starts, and the engine is left on the page's global object for
 * the searches that follow. Both ways must find the same number of rows, or the measurement fails.
 * The engine's own times are also kept, to be held against the limit in milliseconds.
 */
import type { Page } from "playwright-core";
import type { Measurement } from "./bench.ts";
import { onTablet } from "./device.ts";
import { median } from "./median.ts";

const ORDERS = 50_000;
const KEYWORD = "pump 4711";
const LONGEST = 100;

/**
 * Searches five fields of many work orders, compared with a single statement that finds the same rows, and with a time limit.
 */
export function measureSearch(): Promise<Measurement[]> {
  return onTablet(async (page) => {
    await page.evaluate(fill, ORDERS);
    await openSearches(page);
    const times: number[] = [];
    const ratio = await median(15, async () => {
      // The median gets the ratio of the round, while the search time alone is kept for the second
      // result.
      times.push(await page.evaluate(search, KEYWORD));
      return times.at(-1)! / (await page.evaluate(selectPlainly, KEYWORD));
    });
    const name = `a keyword over ${ORDERS.toLocaleString("en")} work orders`;
    // The comparison function is needed because a plain sort compares as text and would put 100
    // before 20. With 15 times the index is 7, the middle one.
    const time = times.sort((a, b) => a - b)[Math.floor(times.length / 2)]!;
    return [
      { name: `${name} against one plain statement`, ratio, goal: 1.5 },
      { name: `${name} against ${LONGEST} ms`, ratio: time / LONGEST, goal: 1 },
    ];
  });
}

async function fill(orders: number): Promise<void> {
  const { execQuery } = com.tarvonel.client.offline.sal.model.utils;
  // The plain statement searches these three and, besides them, the names of the order and of the
  // account.
  const searched = ["ZAVAZ__City__c", "ZAVAZ__Street__c", "ZAVAZ__Problem_Description__c"];
  const columns = "ZAVAZ__Expression_Rule__c, ZAVAZ__Object_Name2__c, ZAVAZ__Search_Object_Field_Type__c";
  const values = "'a2P000000000111EAA', 'ZAVAZ__Service_Order__c', 'Search'";
  // The recursive part counts from 1 to the number of orders, so the rows are made within the
  // database and needn't be sent from script. Order 4711 becomes WO-104711 with "The cooling pump
  // 4711 is loud".
  await execQuery({
    queryArray: [
      `INSERT INTO ZAVAZ__Service_Order__c (Id, Name, ${searched.join(", ")}, ZAVAZ__Company__c, ZAVAZ__Order_Status__c)
        WITH RECURSIVE row(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM row WHERE n < ${orders})
        SELECT 'a0W-' || n, 'WO-' || (100000 + n), 'Kiel', n || ' Harbour Street', 'The cooling pump ' || n || ' is loud',
          '001000000000001AAA', 'Open' FROM row`,
      ...searched.map(
        (
          field,
        ) => `INSERT INTO ZAVAZ__Tarvonel_Config_Data__c (Id, ZAVAZ__Field_Name__c, ZAVAZ__Display_Type__c, ${columns})
          VALUES ('${field}', '${field}', 'STRING', ${values})`,
      ),
    ],
  });
}

async function openSearches(page: Page): Promise<void> {
  await page.evaluate(async () => {
    const engine = new com.tarvonel.client.dpxsearchdelivery.engine.DeliveryEngineImpl();
    // The engine reports through a callback, so the promise's own resolve function serves as the
    // handler.
    await new Promise<void>((handler) => void engine.initAsync({ handler }));
    await engine.run();
    Object.assign(globalThis, { engine });
  });
}

/**
 * For the compiler only: the value is put on the global object by openSearches, which has to run
 * before search.
 */
declare const engine: InstanceType<typeof com.tarvonel.client.dpxsearchdelivery.engine.DeliveryEngineImpl>;

/** Searches as the screen does. */
async function search(KeyWord: string): Promise<number> {
  const [searchDetail] = engine.getMetaModel().find(({ name }) => name === "Work Orders")!.searchDetails;
  const request = {
    ObjectId: searchDetail!.detailObjectId,
    KeyWord,
    Operator: "Contains",
    RecordLimit: 25,
    searchDetail,
  };
  // Finding the search's definition and building the request are not part of the time.
  const start = performance.now();
  const found = await new Promise<{ totalCount: number }>((responder) => {
    const { Event } = com.tarvonel.client.lib.api;
    engine
      .getEventBus()
      .triggerEvent(new Event("DPXSEARCHDELIVERY.GET_SEARCH_RESULTS", engine, { request, responder }));
  });
  // The keyword matches pump 4711 and the ten from 47110 to 47119, which makes 11 among 50,000
  // orders. Another number of orders or another keyword needs another figure here and in
  // selectPlainly.
  if (found.totalCount !== 11) throw new Error(`${found.totalCount} work orders were found`);
  return performance.now() - start;
}

async function selectPlainly(keyword: string): Promise<number> {
  const { execQuery } = com.tarvonel.client.offline.sal.model.utils;
  const start = performance.now();
  // Every ?1 is replaced in the text by '%pump 4711%', quotes included, so nothing is bound. The
  // left join keeps orders that have no account. Eleven rows are below the limit of 25, so the
  // limit cuts nothing off.
  const rows = await execQuery({
    query: `SELECT O.Id, O.Name, Account.Name AS Company, Account.Phone, ZAVAZ__Order_Status__c, ZAVAZ__Priority__c,
        O.CreatedDate FROM ZAVAZ__Service_Order__c AS O LEFT JOIN Account ON Account.Id = ZAVAZ__Company__c
      WHERE (O.Name LIKE ?1 OR Account.Name LIKE ?1 OR ZAVAZ__City__c LIKE ?1 OR ZAVAZ__Street__c LIKE ?1
        OR ZAVAZ__Problem_Description__c LIKE ?1) AND ZAVAZ__Order_Status__c <> 'Canceled' ORDER BY O.Name LIMIT 25`.replaceAll(
      "?1",
      `'%${keyword}%'`,
    ),
  });
  if (rows.length !== 11) throw new Error(`${rows.length} work orders were found`);
  return performance.now() - start;
}
