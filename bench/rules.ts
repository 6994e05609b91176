/*
 * Builds a synthetic order and five rules inside the tablet page, times the validator on them, and
 * divides that time by what the imported save returns in the same page. Playwright sends
 * checkRules to the page as source text, so it can't reach this module's constants; the line count
 * arrives as its argument. The median of the ratios is what gets reported.
 */
import type { Measurement } from "./bench.ts";
import { onTablet } from "./device.ts";
import { median } from "./median.ts";
import { save } from "./records.ts";

const LINES = 500;
const SAVED = 20;

/** Checks the rules of a large work order, which must not take longer than reading the records of a small one. */
export function measureRules(): Promise<Measurement[]> {
  return onTablet(async (page) => {
    // The check is awaited before save starts, so the two never compete for the page. A check of
    // 30 ms against a save of 60 ms gives 0.5.
    const run = async () => (await page.evaluate(checkRules, LINES)) / (await page.evaluate(save, SAVED));
    return [
      { name: `${LINES} lines checked by 5 rules, against ${SAVED} saved`, ratio: await median(5, run), goal: 1 },
    ];
  });
}

/** Runs in the page, and returns how long it took. */
function checkRules(count: number): number {
  const LINE = "ZAVAZ__Service_Order_Line__c";
  // The data below meets none of these: quantities end at 99, start and end are the same moment,
  // that moment is now, and the type is Parts. The last condition stays unmet while the clock is
  // before 2030.
  const conditions = [
    ["Actual_Quantity2", "gt", "100", "Value"],
    ["End_Date_and_Time", "lt", "ZAVAZ__Start_Date_and_Time__c", "Field Value"],
    ["Start_Date_and_Time", "lt", "Yesterday", "Constant"],
    ["Line_Type", "eq", "Travel", "Value"],
    ["Date_Requested", "gt", "2030-01-01", "Value"],
  ];
  const rules = conditions.map(([field, operator, operand, kind], index) => ({
    aliasName: "PARTS",
    sequence: index,
    message: `Rule ${index}`,
    ruleInfo: {
      bizRule: { ZAVAZ__Source_Object_Name__c: LINE, ZAVAZ__Message_Type__c: "Error" },
      bizRuleDetails: [
        {
          ZAVAZ__Field_Name__c: `ZAVAZ__${field}__c`,
          ZAVAZ__Operator__c: operator,
          ZAVAZ__Operand__c: operand,
          ZAVAZ__Parameter_Type__c: kind,
        },
      ],
    },
  }));
  const now = new Date().toISOString();
  const lines = Array.from({ length: count }, (_, index) => ({
    Id: String(index),
    ZAVAZ__Actual_Quantity2__c: String(index % 100),
    ZAVAZ__Start_Date_and_Time__c: now,
    ZAVAZ__End_Date_and_Time__c: now,
    ZAVAZ__Line_Type__c: "Parts",
    ZAVAZ__Date_Requested__c: now.slice(0, 10),
  }));
  const fields = {
    [LINE]: {
      ZAVAZ__Actual_Quantity2__c: "double",
      ZAVAZ__Start_Date_and_Time__c: "datetime",
      ZAVAZ__End_Date_and_Time__c: "datetime",
      ZAVAZ__Line_Type__c: "picklist",
      ZAVAZ__Date_Requested__c: "date",
    },
  };
  const validator = KLOR.create("com.tarvonel.client.dpxbizrules.impl.BusinessRuleValidator");
  // The key a1 ties the rules to the lines: both sides have to use the same one.
  const request = { rules: { PARTS: { key: "a1", rules } }, data: { details: { a1: { lines } } }, fields };

  // Building the data and creating the validator stay outside the measured time.
  const start = performance.now();
  const { errors } = validator.evaluateBusinessRules(request);
  if (errors.length > 0) throw new Error(`Not all lines were checked: ${errors[0]!.message}`);
  return performance.now() - start;
}
