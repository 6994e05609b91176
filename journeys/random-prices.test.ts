// takes a minute or more
import { expect, it, onTestFailed, onTestFinished } from "vitest";
import { Chance } from "#modules/com.tarvonel.client.sync/src/testing/chance";
import { Office } from "#modules/com.tarvonel.client.sync/src/testing/office";
import { startOrg } from "#org/org";
import { signIn, type Visitor } from "#org/testing/visitor";
import type { BillingTechnician } from "./billing-technician.ts";
import { OwnPage } from "./own-page.ts";

/** `VISITS=100 VISIT_SEED=1000` runs many visits, `VISIT_STEPS=1000` long ones. */
const VISITS = Number(process.env["VISITS"] ?? 6);
/**
 * Only an unset variable gets the default. An empty one counts as 0, and then no step is taken.
 */
const STEPS = Number(process.env["VISIT_STEPS"] ?? 30);
/**
 * The first visit takes this seed and each later one the next number. With 1000 and three visits
 * they are 1000, 1001 and 1002, and the number in a failed test's name can be given here to run
 * that visit first.
 */
const SEED = Number(process.env["VISIT_SEED"] ?? 1);

const ORDER = "ZAVAZ__Service_Order__c";
const LINE = "ZAVAZ__Service_Order_Line__c";
const TOTAL = "ZAVAZ__Proforma_Invoice_Amount__c";
/** An order without a contract, one with a contract and one under warranty. */
const ORDERS = ["a0W000000000001EAA", "a0W000000000006EAA", "a0W000000000008EAA"];

/**
 * Only the type is imported here. The code itself is loaded inside each device's page.
 */
type Load = typeof import("./billing-technician.ts");

/** Two devices with the same order. They are kept for all visits, since loading the code takes longer than a visit. */
const devices = new Map<string, { page: OwnPage; code: Load }>();

/**
 * The device is stored only after its code has loaded, so a failed load is tried again by the next
 * visit.
 */
async function loadDevice(name: string): Promise<{ page: OwnPage; code: Load }> {
  const page = new OwnPage();
  const device = { page, code: await page.load(() => import("./billing-technician.ts")) };
  devices.set(name, device);
  return device;
}

it.each(Array.from({ length: VISITS }, (_, visit) => SEED + visit))(
  "has customers sign the sum of the lines, or read that it isn't known yet, after random visit %i",
  async (seed) => {
    const chance = new Chance(seed);
    const diary: string[] = [];
    onTestFailed(() => console.log(diary.join("\n")));
    const org = await startOrg();
    const order = chance.one(ORDERS);
    const office = await Office.open(org);
    const dispatcher = await signIn(org, "dispatch@demo.example");
    await office.change(ORDER, { Id: order, ZAVAZ__Is_Entitlement_Performed__c: true });
    const people: { name: string; page: OwnPage; person: BillingTechnician }[] = [];
    for (const name of ["tablet", "phone"]) {
      const { page, code } = devices.get(name) ?? (await loadDevice(name));
      // The tablet draws from the visit's seed and the phone from the next one, because the list
      // is still empty when the tablet starts.
      const start = () => code.BillingTechnician.start(org, name, order, new Chance(seed + people.length));
      people.push({ name, page, person: await page.run(start) });
    }
    // The technicians stop first, while the org they talk to is still running.
    onTestFinished(async () => {
      for (const { page, person } of people) await page.run(() => person.stop());
      await org.stop();
    });
    const changes = officeWork(office, dispatcher, order, chance);

    for (let step = 0; step < STEPS; step++) {
      if (chance.happens(0.2)) {
        // The change is awaited before its text goes into the diary, so a change that throws
        // leaves no entry.
        diary.push(await chance.one(changes)());
        continue;
      }
      const { name, page, person } = chance.one(people);
      await page.run(async () => {
        // "syncs" has to be a name in the technician's work, like the other deeds.
        const deed = chance.happens(0.3) ? "syncs" : chance.one(Object.keys(person.work));
        diary.push(`${name} ${deed}`);
        await person.work[deed]!();
        const { lines, texts } = await person.readReport();
        diary.push(`    ${lines.join(" + ")}: ${texts.join(" ")}`);
        // Each is undefined when no text of the report starts with that word, which is different
        // from an amount of 0.
        const [total, travel, known] = ["Total", "Travel", "So far"].map((word) => amountAfter(word, texts));
        // Lines that read "follows" count as 0. With 100.00, "follows" and a travel of 20.00 the
        // sum is 120, which "So far" has to show.
        const sum = lines.reduce((sum, price) => sum + amountIn(price), travel ?? 0);
        // A report with neither a total nor a sum so far passes only if the lines and travel add
        // up to nothing. The last diary entry is the message of a failure.
        expect(total ?? known ?? 0, diary.at(-1)).toBeCloseTo(sum);
        // A total may be signed only once every line has its price.
        if (total !== undefined) expect(lines, diary.at(-1)).not.toContain("follows");
        const now = chance.happens(0.3) ? await person.priceNow() : undefined;
        if (now) expect(now.total, diary.at(-1)).toBeCloseTo(now.sum);
        // What the customer reads as the total must also match a fresh calculation.
        if (now && total !== undefined) expect(now.total, diary.at(-1)).toBeCloseTo(total);
      });
    }

    // twice, since each device has to learn what the other one has sent
    for (const { page, person } of [...people, ...people]) await page.run(() => person.syncAll());
    // The empty default keeps the test from throwing here if the query finds no order.
    const [{ [TOTAL]: amount } = {}] = await dispatcher.query<Record<string, unknown>>(
      `SELECT ${TOTAL} FROM ${ORDER} WHERE Id = '${order}'`,
    );
    for (const { name, page, person } of people) {
      const { lines, texts } = await page.run(() => person.readReport());
      const signed = amountAfter("Total", texts);
      // An empty amount at the org arrives as null, while a report without a total gives
      // undefined. Both mean that nothing is known to sign, so they have to count as equal.
      expect(amount ?? undefined, `${name}, all synced: ${lines.join(" + ")}: ${texts.join(" ")}`).toEqual(signed);
    }
  },
);

/** 1234.5 for "about 1,234.50", and nothing for "follows" and "free of charge" */
function amountIn(text: string): number {
  // Every comma goes, as parseFloat would stop at the first one and read 1,234.50 as 1. It ignores
  // a currency after the number, and words without a number give NaN, which becomes 0.
  return Number.parseFloat(text.replace(/about |,/g, "")) || 0;
}

/** 1234.5 for "Total: 1,234.50 EUR" */
function amountAfter(word: string, texts: string[]): number | undefined {
  const text = texts.find((text) => text.startsWith(`${word}: `));
  // Skips the word, the colon and the space, which are 7 characters for "Total".
  return text === undefined ? undefined : amountIn(text.slice(word.length + 2));
}

/** What the office does to the lines of an order. Each change returns what it was. */
function officeWork(office: Office, dispatcher: Visitor, order: string, chance: Chance): (() => Promise<string>)[] {
  // Asked anew for each change, since lines come and go during the visit.
  const lines = () => dispatcher.query<{ Id: string }>(`SELECT Id FROM ${LINE} WHERE ${ORDER} = '${order}'`);
  const product = () => chance.one(["01t000000000002AAA", "01t000000000003AAA", "01t000000000004AAA"]);
  // The value is a function so that each call draws another one. An order without lines is left
  // alone, though the diary gets the same text.
  const change = (field: string, value: () => unknown) => async () => {
    const found = await lines();
    if (found.length > 0) await office.change(LINE, { Id: chance.one(found).Id, [`ZAVAZ__${field}__c`]: value() });
    return `the office changes a line's ${field}`;
  };
  return [
    change("Actual_Quantity2", () => chance.one([1, 3, 4.5])),
    change("Actual_Price2", () => chance.one([20, 50])),
    change("Discount", () => chance.one([0, 50])),
    change("Product", product),
    change("End_Date_and_Time", () => `2027-01-04T1${chance.one([3, 5])}:00:00.000Z`),
    change("Is_Billable", () => chance.happens(0.5)),
    async () => {
      const found = await lines();
      const RecordTypeId = chance.one(["012000000000012AAA", "012000000000014AAA"]);
      if (found.length > 0) await office.change(LINE, { Id: chance.one(found).Id, RecordTypeId });
      return "the office uses a line, or orders it";
    },
    async () => {
      await office.add(LINE, {
        [ORDER]: order,
        RecordTypeId: chance.one(["012000000000012AAA", undefined]),
        ZAVAZ__Line_Type__c: "Parts",
        ZAVAZ__Product__c: product(),
        ZAVAZ__Actual_Quantity2__c: 1,
        ZAVAZ__Is_Billable__c: true,
        ZAVAZ__Use_Price_From_Pricebook__c: true,
      });
      return "the office adds a part";
    },
    async () => {
      const found = await lines();
      // With three lines one may go, with two none, so this change leaves at least two for the
      // others to work on.
      if (found.length > 2) await office.delete(LINE, chance.one(found).Id);
      return "the office takes a line away";
    },
  ];
}
