/*
 * Prices 200 lines of a work order inside the tablet's page and reports the time as a multiple of
 * what the statements behind it take. The price list is filled once beforehand, and only the
 * pricing is repeated. The two steps meet in the product ids, `01tBench0` and up, which the first
 * one inserts and the second one puts on its lines. Both functions are sent to the page as source
 * text, so they can't use this module's constants or imports and get the number of lines as an
 * argument.
 */
import type { Measurement } from "./bench.ts";
import { againstItsStatements, onTablet } from "./device.ts";

const LINES = 200;

/** Prices a large work order with the org's own snippet, compared with the database's own time for the statements behind it. */
export function measurePrices(): Promise<Measurement[]> {
  return onTablet(async (page) => {
    await page.evaluate(fillPriceList, LINES);
    const ratio = await againstItsStatements(40, () => page.evaluate(price, LINES));
    return [{ name: `${LINES} lines priced against their statements alone`, ratio, goal: 6 }];
  });
}

/** Adds a price for each product on the lines, and as many that nobody needs. */
async function fillPriceList(lines: number): Promise<void> {
  const { execQuery } = com.tarvonel.client.offline.sal.model.utils;
  const [book] = await execQuery<{ Id: string }>({ query: "SELECT Id FROM Pricebook2 WHERE Name = 'Standard Parts'" });
  // For 200 lines this makes 400 products with one price each, so 800 statements in a single call.
  // Lines use products 0 to 199. Prices start at 1, because a price of 0 would fail the check at
  // the end of `price`.
  const queryArray = Array.from({ length: lines * 2 }, (_, index) => [
    `INSERT INTO Product2 (Id, Name, Family) VALUES ('01tBench${index}', 'Part ${index}', 'Seals')`,
    `INSERT INTO PricebookEntry (Id, Product2Id, Pricebook2Id, UnitPrice, IsActive)
      VALUES ('01uBench${index}', '01tBench${index}', '${book!.Id}', ${index + 1}, 'true')`,
  ]).flat();
  await execQuery({ queryArray, doRollBack: true });
}

/** Runs in the page: prices the order as the button does, and returns how long that took. */
async function price(lines: number): Promise<number> {
  const { execQuery } = com.tarvonel.client.offline.sal.model.utils;
  const [order] = await execQuery<{ Id: string }>({
    query: "SELECT Id FROM ZAVAZ__Service_Order__c WHERE Name = 'WO-00006'",
  });
  const [usage] = await execQuery<{ Id: string }>({
    query: "SELECT Id FROM RecordType WHERE Name = 'Usage/Consumption'",
  });
  const [snippet] = await execQuery<{ text: string }>({
    query: "SELECT ZAVAZ__Data__c AS text FROM ZAVAZ__Code_Snippet__c WHERE Name = 'Get price'",
  });
  // Turns an object into the list of pairs that the snippet works on: { a: 1 } becomes [{ key:
  // "a", value: 1, value1: 1 }].
  const pairs = (values: object) => Object.entries(values).map(([key, value]) => ({ key, value, value1: value }));
  // Every fourth line is labor, so 50 of 200, and the others are parts. The billable price starts
  // empty, so that a value found there later can only come from the pricing.
  const records = Array.from({ length: lines }, (_, index) => ({
    targetRecordAsKeyValue: pairs({
      RecordTypeId: usage!.Id,
      ZAVAZ__Line_Type__c: index % 4 === 0 ? "Labor" : "Parts",
      ZAVAZ__Product__c: `01tBench${index}`,
      ZAVAZ__Activity_Type__c: "Repair",
      ZAVAZ__Actual_Quantity2__c: 2,
      ZAVAZ__Actual_Price2__c: "",
      ZAVAZ__Is_Billable__c: "true",
      ZAVAZ__Use_Price_From_Pricebook__c: "true",
      ZAVAZ__Discount__c: "",
      ZAVAZ__Covered__c: "",
      ZAVAZ__Billable_Quantity__c: "",
      ZAVAZ__Billable_Line_Price__c: "",
      ZAVAZ__Billing_Information__c: "",
    }),
  }));
  const header = pairs({ ZAVAZ__Is_Entitlement_Performed__c: "true", ZAVAZ__Proforma_Invoice_Amount__c: "" });
  const context = {
    headerRecord: { records: [{ targetRecordId: order!.Id, targetRecordAsKeyValue: header }] },
    detailRecords: [{ records }],
  };

  // The lookups and the building of the context are done by now and don't count.
  const start = performance.now();
  // The evaluation hands its result to a callback, which the promise makes awaitable. The stored
  // text has its line breaks as character references, which must become real ones before it runs.
  const priced = await new Promise<typeof context>((resolve) =>
    $EXPR.KLOREvalExpression(snippet!.text.replaceAll("&#10;", "\n"), context, (answer) =>
      resolve(answer as typeof context),
    ),
  );
  const time = performance.now() - start;
  const prices = priced.detailRecords[0]!.records.map(({ targetRecordAsKeyValue: fields }) =>
    Number(fields.find(({ key }) => key === "ZAVAZ__Billable_Line_Price__c")?.value),
  );
  // A line that was skipped fails here, whether its price is still empty (Number gives 0) or its
  // field is gone (NaN). Otherwise a run that priced nothing would look fast.
  if (!prices.every((each) => each > 0)) throw new Error(`Not all lines were priced: ${prices}`);
  return time;
}
