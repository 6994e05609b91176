/*
 * Fills a tablet's database with 20,000 machines and puts three questions to the explorer's event
 * bus, each timed against one plain statement in the same frame. The tree view has to be open
 * first, since its frame is where the filling, the questions and the statements run. The ids,
 * names and customer that fill writes are those that the questions look for, so they have to
 * change together.
 */
import type { Frame } from "playwright-core";
import { KLOR } from "#lib/utils";
import { treeFields } from "#modules/com.tarvonel.client.asterwell.offline.model/src/tree/hidden-fields";
import type { Measurement } from "./bench.ts";
import { onFilledDevice } from "./device.ts";
import { median } from "./median.ts";

/** Machines of one customer. Every fifth has the next four as its parts, and the first one has a thousand. */
const MACHINES = 20_000;
const PARTS = 1_000;
const CUSTOMER = "001000000000001AAA";
const TEXT = "machine 471";

/** Reads what the explorer needs for its tree and its search, compared with a single statement that finds the same machines. */
export function measureExplorer(): Promise<Measurement[]> {
  return onFilledDevice("tablet", async (device) => {
    await device.takeStep(1, "Open tree view");
    const { page } = device;
    // A machine in the list shows that the explorer has loaded, so its frame can be looked up by
    // name.
    await device.explorer.getByText("FM-20 No. 1001").first().waitFor();
    const frame = page.frame("GearlensWindow")!;
    await frame.evaluate(fill, { machines: MACHINES, parts: PARTS, customer: CUSTOMER });
    const all = (where: string) => `SELECT * FROM ZAVAZ__Installed_Product__c WHERE ${where}
      ORDER BY LastModifiedDate DESC, Name COLLATE NOCASE`;
    // COALESCE lets NULL count as empty. Of the machines from fill, 3,800 match: the 4,000
    // multiples of five, less the 200 that are parts of the first machine.
    const topLevel = all(`COALESCE(ZAVAZ__Top_Level__c, '') = '' AND ZAVAZ__Company__c = '${CUSTOMER}'`);
    const parts = all("ZAVAZ__Parent__c = 'm-0'");
    // This is the KLOR of this process, not the one in the frame, and treeFields is called here
    // too. So it is set before that call.
    KLOR.OrgNamespace = "ZAVAZ";
    const fields = treeFields("ZAVAZ__Installed_Product__c"); // as the tree asks for them
    return [
      {
        name: `the first level of ${MACHINES.toLocaleString("en")} machines against one plain statement`,
        ratio: await against(frame, "GET_TOP_LEVEL_IBS", { accountId: CUSTOMER, fields }, topLevel),
        goal: 1.5,
      },
      {
        name: `a machine's ${PARTS.toLocaleString("en")} parts`,
        ratio: await against(frame, "GET_MORE_IBS", { parentIBId: "m-0", fields }, parts),
        goal: 1.5,
      },
      {
        name: "a text in their names, numbers and places",
        ratio: await against(frame, "SEACH_INSTALLBASE", SEARCH, FIND),
        goal: 1.5,
      },
    ];
  });
}

const FIELD = {
  expressionType: "SRCH_Object_Fields",
  objectName: "ZAVAZ__Installed_Product__c",
  displayType: "STRING",
};
const NAME = { ...FIELD, fieldName: "Name" };
const NUMBER = { ...FIELD, fieldName: "ZAVAZ__Serial_Lot_Number__c" };
/**
 * The field holds the id of a site, hence the other type and the related object. FIND reaches the
 * site's name with a join.
 */
const PLACE = { ...FIELD, fieldName: "ZAVAZ__Site__c", displayType: "REFERENCE", relatedObjectName: "ZAVAZ__Site__c" };
/**
 * The serial number is searched but not displayed, just as FIND compares it without selecting it.
 */
const SEARCH = {
  text: TEXT,
  displayConfig: [NAME, PLACE],
  searchFilter: [NAME, NUMBER, PLACE],
  orderConfig: [{ ...NAME, sortOrder: "Ascending" }],
  referenceFilter: [{ ...NAME, operatorValue: "isnotnull", sequence: "1.0000" }],
  accountDetail: CUSTOMER,
};
/**
 * The LEFT JOIN keeps machines without a site, which can still match by name or number. LIKE
 * ignores the case of ASCII letters, so "machine 471" finds the names Machine 471 and Machine 4710
 * to 4719.
 */
const FIND = `SELECT M.Id, M.Name, S.Name AS Site FROM ZAVAZ__Installed_Product__c AS M
  LEFT JOIN ZAVAZ__Site__c AS S ON S.Id = M.ZAVAZ__Site__c
  WHERE M.ZAVAZ__Company__c = '${CUSTOMER}' AND M.Name <> ''
    AND (M.Name LIKE '%${TEXT}%' OR M.ZAVAZ__Serial_Lot_Number__c LIKE '%${TEXT}%' OR S.Name LIKE '%${TEXT}%')
  ORDER BY M.Name`;

/**
 * Question and statement take turns in each round, and the median is taken of their ratios, so a
 * slow spell of the computer weighs on both.
 */
function against(frame: Frame, name: string, question: object, query: string): Promise<number> {
  return median(15, async () => {
    const asked = await frame.evaluate(ask, { name: `ASTERWELL.${name}`, question });
    return asked / (await frame.evaluate(selectPlainly, query));
  });
}

async function fill({ machines, parts, customer }: Record<"machines" | "parts", number> & { customer: string }) {
  const { execQuery } = com.tarvonel.client.offline.sal.model.utils;
  // Starts at 0 and stops at machines - 1, which makes exactly 20,000 rows, from m-0 to m-19999.
  const numbers = `WITH RECURSIVE row(n) AS (SELECT 0 UNION ALL SELECT n + 1 FROM row WHERE n < ${machines - 1})`;
  const links = "ZAVAZ__Company__c, ZAVAZ__Site__c, ZAVAZ__Parent__c, ZAVAZ__Top_Level__c";
  // The first case that fits wins: 5 and 7 both belong to m-0, 1005 gets an empty parent, and 1007
  // belongs to m-1005. The same value serves as parent and as top level, so these trees are one
  // level deep.
  const above = `CASE WHEN n BETWEEN 1 AND ${parts} THEN 'm-0' WHEN n % 5 = 0 THEN '' ELSE 'm-' || (n - n % 5) END`;
  await execQuery({
    query: `INSERT INTO ZAVAZ__Installed_Product__c (Id, Name, LastModifiedDate, ZAVAZ__Status__c, ${links})
      ${numbers} SELECT 'm-' || n, 'Machine ' || n, '2026-01-01 08:00:' || (n % 60), 'Installed',
        '${customer}', 'a0S000000000001EAA', ${above}, ${above} FROM row`,
  });
}

async function ask({ name, question }: { name: string; question: object }): Promise<number> {
  const { EventBus } = com.tarvonel.client.asterwell.impl;
  const start = performance.now();
  // The promise's own resolve function goes along as the responder, so the wait ends when the
  // question is answered. The answer itself is dropped.
  await new Promise((responder) => {
    const bus = EventBus.getInstance();
    bus.triggerEvent(new com.tarvonel.client.lib.api.Event(name, bus, { request: question, responder }));
  });
  return performance.now() - start;
}

async function selectPlainly(query: string): Promise<number> {
  const { execQuery } = com.tarvonel.client.offline.sal.model.utils;
  const start = performance.now();
  await execQuery({ query });
  return performance.now() - start;
}
