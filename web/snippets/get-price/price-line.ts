import type { Pair } from "#modules/com.tarvonel.client.offline.sal.model/src/targetrecord";
import { numberIn, threeDecimals } from "./amounts.ts";
import type { Definition } from "./definition.ts";
import { processExpenseLine } from "./expenses.ts";
import type { Fields } from "./fields.ts";
import { processLaborLine } from "./labour.ts";
import { countedFields, Line } from "./line.ts";
import type { OrderTravel } from "./order-travel.ts";
import { processPartLine } from "./parts.ts";
import type { Terms } from "./terms.ts";

/** Decides who pays for a line. This is where the versions of this snippet differ. */
export interface Entitlement {
  termsOf(line: Fields): Terms;
  priceTravel(line: Line, travel: OrderTravel): void;
}

interface Order {
  definition: Definition;
  entitlement: Entitlement;
  travel: OrderTravel;
  header: Fields;
}

/** Prices a line, and returns what it adds to the price of its work order. */
export function priceLine(pairs: Pair[], { definition, entitlement, travel, header }: Order): number {
  const names = countedFieldsOf(pairs, definition);
  if (!names) return 0;
  const line = new Line(pairs, names, definition, header, entitlement.termsOf);
  const isByHand = isPricedByHand(line);
  if (isByHand) dropContractDiscount(line);
  line.show("Billing_Information__c", "");
  for (const name of BILLED) line.set(name, null); // an earlier price doesn't outlive the contract that it came from
  if (isByHand) priceByHand(line);
  else if (line.get("Line_Type__c") === "Travel") entitlement.priceTravel(line, travel);
  else processors[String(line.get("Line_Type__c"))]?.(line);
  if (!line.isBillable) writeOff(line);
  return line.price;
}

const BILLED = ["Billable_Quantity__c", "Billable_Line_Price__c"];

const processors: Record<string, (line: Line) => void> = {
  Parts: processPartLine,
  Labor: processLaborLine,
  Expenses: processExpenseLine,
};

function countedFieldsOf(pairs: Pair[], definition: Definition) {
  const recordType = pairs.find(({ key }) => key === "RecordTypeId")?.value;
  if (!recordType) return undefined;
  const type = definition.pairs("RECORDTYPEDEFINITION").findLast(({ value }) => value === recordType);
  return type && countedFields[type.key];
}

function isPricedByHand(line: Line): boolean {
  const field = line.find("Use_Price_From_Pricebook__c");
  return field !== undefined && field.value !== "true" && Number(field.value) !== 1;
}

/** A contract's discount was for the price in the lists, and not for one that the technician has agreed since. */
function dropContractDiscount(line: Line): void {
  const isOfContract = String(line.get("Billing_Information__c")).includes(line.definition.text("TAG016"));
  if (isOfContract) line.set("Discount__c", 0);
}

function priceByHand(line: Line): void {
  const quantity = threeDecimals(line.minutes / 60);
  line.set("Covered__c", 0);
  line.set("Billable_Quantity__c", quantity);
  line.bill(Number(quantity) * numberIn(line.unitPrice), line.get("Discount__c"));
}

/** Keeps the unit price, so that the line can be billed later. */
function writeOff(line: Line): void {
  for (const name of BILLED) {
    if (line.find(name)) line.set(name, "0");
    else line.add(name, { value: 0 });
  }
}
