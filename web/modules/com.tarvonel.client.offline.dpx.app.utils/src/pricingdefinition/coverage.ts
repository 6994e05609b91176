/*
 * Finds what covers a work order as a whole and turns it into entries for the pricing definition.
 * The entitlement is chosen first, since it decides between a warranty, which ends the search, and
 * a contract, whose terms and price books are then read. Besides the entries, the result carries
 * the ids of price books and expressions, from which the caller reads prices and conditions. A
 * missing entitlement or contract gives empty lists rather than an error.
 */
import { packageField, setPackageField } from "#lib/utils";
import { sql } from "#lib/utils/sql";
import { withKnownConditions } from "./conditions.ts";
import type { PriceBooks } from "./price-books.ts";
import type { PricedOrder } from "./priced-order.ts";
import type { PricingEntry } from "./pricing-definition.ts";
import type { BookTable } from "./profile.ts";
import { inForce, orgName, orgSql, read, select } from "./read.ts";
import { type Selected, type Selection, selections } from "./selections.ts";

declare module "#lib/utils" {
  interface PackageFields {
    Default_Parts_Price_Book__c: string | null;
    Default_Travel_Price__c: number | null;
    Service_Pricebook__c: string | null;
    /**
     * Null means that the rule has no condition, but undefined means that the field is hidden.
     * `withKnownConditions` depends on this difference.
     */
    Named_Expression__c: string | null;
    Warranty__c: string | null;
    Service_Contract__c: string | null;
    Entitled_By_Service__c: string | null;
    /**
     * A text, not a boolean: it is compared with "true", so its mere presence doesn't count as
     * covered.
     */
    Entitled_Within_Threshold__c: string | null;
    Work_Detail__c: string | null;
    Inactive_Date__c: string | null;
  }
}

/** The contract or warranty of a whole work order, and the price books of its contract, at most one each. */
export interface Coverage extends PriceBooks {
  entries: PricingEntry[];
  /** Ids of the conditions that the contract's rules name. */
  expressions: string[];
}

/**
 * Its arrays are shared by each result that is built from it, so callers must copy them instead of
 * adding to them.
 */
const NOTHING: Coverage = { entries: [], parts: [], labour: [], expressions: [] };

export async function findCoverage(order: PricedOrder): Promise<Coverage> {
  const entitlement = entitlementOf(
    await select(selections.entitlement, orgSql`ZAVAZ__Service_Order__c IN (${order.ids})`),
  );
  // A warranty takes precedence: if the entitlement names a contract too, that contract is not
  // read, and no price books or expressions are returned.
  const warranty = packageField(entitlement, "Warranty__c");
  const coveredProduct = packageField(entitlement, "Work_Detail__c") ?? "";
  if (warranty) {
    const data = await select(selections.warranty, sql`Id = ${warranty}`);
    return { ...NOTHING, entries: [{ key: "WARRANTYDEFINITION", data, value: coveredProduct }] };
  }
  const contractId = packageField(entitlement, "Service_Contract__c");
  if (!entitlement || !contractId) return NOTHING;
  // The contract is read twice, with and without the order's currency. The first read decides
  // whether there is a contract at all, the second only whether its own amounts can be used.
  const [data, inCurrency, terms] = await Promise.all([
    select(selections.contract, sql`Id = ${contractId}`),
    select(selections.contract, sql`Id = ${contractId}`, order.currency),
    readTerms(contractId, entitlement, order.currency),
  ]);
  const definition: PricingEntry = { key: "CONTRACT_DEFINITION", data, value: coveredProduct };
  const [contract] = data;
  // The entry stays in the list without a row, and the terms that were read alongside are dropped,
  // so no conditions are looked up for them.
  if (!contract) return { ...NOTHING, entries: [definition] };
  // The row was found, but not in the order's currency, so its travel price would be an amount in
  // the wrong one. This changes the same row that `definition` already holds, which is how the
  // entry gets the null.
  if (inCurrency.length === 0) setPackageField(contract, "Default_Travel_Price__c", null);
  return { entries: [definition, ...terms.entries], ...(await findBooks(contract)), expressions: terms.expressions };
}

/** The first entitlement of the whole work order, or else of one of its products. */
function entitlementOf(found: Selected<"entitlement">[]): Selected<"entitlement"> | undefined {
  const ofOrder = found.filter((each) => !packageField(each, "Work_Detail__c"));
  // For entitlements A, B and C of the whole order, A is returned if the end date field is
  // readable, even if it is null, and C if the field is undefined. A single entitlement is
  // returned either way, and an empty list gives undefined.
  const [first, ...others] = ofOrder.length > 0 ? ofOrder : found;
  // if the office hides which entitlements have ended, the last one counts
  return packageField(first, "Inactive_Date__c") === undefined ? (others.at(-1) ?? first) : first;
}

/** The terms of a contract that concern prices. */
async function readTerms(
  contract: string,
  entitlement: Selected<"entitlement">,
  currency: string | undefined,
): Promise<Pick<Coverage, "entries" | "expressions">> {
  // Null if the entitlement names no service. A comparison with null matches no row in SQL, so
  // both entries that depend on the offering are then left out.
  const offering = packageField(entitlement, "Entitled_By_Service__c") ?? null;
  const ofContract = <Row extends object>(selection: Selection<Row>) =>
    select(selection, orgSql`ZAVAZ__Service_Contract__c = ${contract}`, currency);
  // The names must stay in the order of the queries. Rules and travel policies pass through
  // `withKnownConditions` before anything else uses them, so a list that it empties yields neither
  // an entry nor expressions.
  const [rules, parts, discounts, labour, expenses, travel, tiers, zones, offerings, custom] = await Promise.all([
    ofContract(selections.pricingRule).then(withKnownConditions),
    ofContract(selections.specialPartsPrice),
    ofContract(selections.partsDiscount),
    ofContract(selections.specialLabourPrice),
    ofContract(selections.expensePrice),
    ofContract(selections.travelPolicy).then(withKnownConditions),
    ofContract(selections.mileageTier),
    ofContract(selections.zonePrice),
    select(selections.serviceOffering, sql`Id = ${offering}`, currency),
    select(selections.customCoverage, orgSql`ZAVAZ__Included_Service__c = ${offering}`),
  ]);
  const value = offering && packageField(entitlement, "Entitled_Within_Threshold__c") === "true" ? "COVERED" : "";
  const terms: Extract<PricingEntry, { data: unknown[] }>[] = [
    { key: "CONTRACT_PRICINGRULES", data: rules },
    { key: "CONTRACT_SPECIALPARTSPRICING", data: parts },
    { key: "CONTRACT_PARTSDISCOUNT", data: discounts },
    { key: "CONTRACT_SPECIALLABORPRICING", data: labour },
    { key: "CONTRACT_EXPENSE", data: expenses },
    { key: "CONTRACT_TRAVELPOLICY", data: travel },
    { key: "CONTRACT_MILEAGETIERS", data: tiers },
    { key: "CONTRACT_ZONEPRICING", data: zones },
    { key: "CONTRACT_SERVICEOFFERING", data: offerings, value },
    { key: "CONTRACT_CUSTOMCOVERAGE", data: custom, value },
  ];
  // Rules without an expression add nothing: the names "a", null and "" give just ["a"].
  // Duplicates may remain, since `readConditions` removes them.
  return {
    entries: terms.filter(({ data }) => data.length > 0),
    expressions: [...travel, ...rules].flatMap((rule) => packageField(rule, "Named_Expression__c") || []),
  };
}

/** The price books that a contract names, at most one each. */
export async function findBooks(contract: Selected<"contract">): Promise<PriceBooks> {
  const [parts, labour] = await Promise.all([
    findBook("Pricebook2", packageField(contract, "Default_Parts_Price_Book__c")),
    findBook("ZAVAZ__Service_Pricebook__c", packageField(contract, "Service_Pricebook__c")),
  ]);
  return { parts, labour };
}

/** The id of the price book that a contract names. The contract may give its id, the short form of that, or its name. */
async function findBook(table: BookTable, idOrName: string | null | undefined): Promise<string[]> {
  if (!idOrName) return [];
  const isNamed = sql`${idOrName} IN (Id, substr(Id, 1, 15), Name)`;
  const from = orgName(table);
  // At most one row, which keeps the promise of one book for each kind. A name that no book in
  // force has gives an empty list, and then no contract prices are read.
  const found = await read<{ Id: string }>(
    inForce(table, (isInForce) => sql`SELECT Id FROM ${from} WHERE ${isInForce} AND ${isNamed} LIMIT 1`),
  );
  return found.map(({ Id }) => Id);
}
