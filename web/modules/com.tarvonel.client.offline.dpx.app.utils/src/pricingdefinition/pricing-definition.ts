import type { Row } from "#modules/com.tarvonel.client.offline.sal.model/src/tables";
import type { Selected } from "./selections.ts";

/**
 * All that the prices of one work order follow from, as stored snippets read it: a list of entries, each key at most once.
 * In the rows, names that begin with `ZAVAZ__` begin with the org's own namespace.
 */
export type PricingDefinition = PricingEntry[];

/** `Extract<PricingEntry, { key: "SETTINGS" }>` is one of them. */
export type PricingEntry = { [Key in keyof PricingEntries]: { key: Key } & PricingEntries[Key] }[keyof PricingEntries];

/** What stands under each key, in the order of the list. Only those that say "always" are always there. */
export interface PricingEntries {
  /** Always: "WORD005_SET019", where labour prices come from, and "WORD005_SET020", whether entitlement is checked. */
  SETTINGS: Pairs<string | undefined>;
  /** Always: the record types "Estimate" and "Usage/Consumption" with their ids. */
  RECORDTYPEDEFINITION: Pairs<string | undefined>;
  /** The price books of the settings: a record type's id, where there is one, with that of its price book. */
  RECORDTYPEINFO_PARTS: Pairs<string, string | undefined>;
  RECORDTYPEINFO_LABOR: Pairs<string, string | undefined>;

  /** What covers the whole work order: a warranty or a contract, never both. No row where the device lacks it. */
  WARRANTYDEFINITION: Rows<Selected<"warranty">> & EntitledProduct;
  CONTRACT_DEFINITION: Rows<Selected<"contract">> & EntitledProduct;
  /** Of the contract, each only with rows. */
  CONTRACT_PRICINGRULES: Rows<Selected<"pricingRule">>;
  CONTRACT_SPECIALPARTSPRICING: Rows<Selected<"specialPartsPrice">>;
  CONTRACT_PARTSDISCOUNT: Rows<Selected<"partsDiscount">>;
  CONTRACT_SPECIALLABORPRICING: Rows<Selected<"specialLabourPrice">>;
  CONTRACT_EXPENSE: Rows<Selected<"expensePrice">>;
  CONTRACT_TRAVELPOLICY: Rows<Selected<"travelPolicy">>;
  CONTRACT_MILEAGETIERS: Rows<Selected<"mileageTier">>;
  CONTRACT_ZONEPRICING: Rows<Selected<"zonePrice">>;
  CONTRACT_SERVICEOFFERING: Rows<Selected<"serviceOffering">> & Coverage;
  CONTRACT_CUSTOMCOVERAGE: Rows<Selected<"customCoverage">> & Coverage;
  /** As those of the settings. */
  RECORDTYPEINFO_PARTS_CONTRACT: Pairs<string, string | undefined>;
  RECORDTYPEINFO_LABOR_CONTRACT: Pairs<string, string | undefined>;

  /** Always: the products of parts and labour lines. */
  PRODUCT_DEFINITION: Rows<Selected<"product">>;
  /** The conditions of pricing rules and travel policies. */
  RULES: { valueMap: ConditionGroup[] };
  /** Always: what the price books ask for the products and activities of the lines. */
  PARTSPRICING: Rows<Selected<"partsPrice">>;
  LABORPRICING: Rows<Selected<"labourPrice">>;
  /** Always: the work order as it is stored; no row while it isn't. Its fields for numbers may hold them as texts. */
  WORKORDER_DATA: Rows<Row<"ZAVAZ__Service_Order__c">> & { numberFields: string[] };

  /** The lines of serviced products by id: whether a warranty and no contract covers them, and whether a contract does. */
  LINEWARRANTYENTITLED: Pairs<"true" | "false">;
  LINESCONTRACTENTITLED: Pairs<"true" | "false">;
  /** Of the contracts of serviced products. */
  LINEPARTSPRICING: LineRows<Selected<"lineSpecialPartsPrice">>;
  LINEPARTSDISCOUNTPRICING: LineRows<Selected<"linePartsDiscount">>;
  LINELABORPRICING: LineRows<Selected<"lineSpecialLabourPrice">>;
  LINEEXPENSEPRICING: LineRows<Selected<"lineExpensePrice">>;
  LINECONTRACTDEFINITION: LineRows<Selected<"contract">>;
  LINEPARTPRICEBOOK: LineRows<Selected<"linePartsPrice">>;
  LINELABORPRICEBOOK: LineRows<Selected<"lineLabourPrice">>;
  /** The warranties of serviced products. */
  IBWARRANTY: LineRows<Selected<"warranty">>;

  /** Always: the work order's references by field, with the names of the records that they point to. */
  LOOKUP_DEFINITION: Pairs<string>;
  /** Always: the technician's own text of "EVER005_TAG087", where there is one. */
  TAGS: Pairs<string>;
}

interface Rows<Row> {
  data: Row[];
}

interface Pairs<Value, Key = string> {
  valueMap: { key: Key; value: Value }[];
}

interface Coverage {
  /** Whether the work order is within what the contract covers. */
  value: "COVERED" | "";
}

interface EntitledProduct {
  /** The line of the serviced product that was found to be covered; empty where the whole work order was. */
  value: string;
}

interface LineRows<Row> {
  /** Each row with the ids of the work order's lines that it is for. */
  valueMap: { values: string[]; record: Row }[];
}

interface ConditionGroup {
  /** The expression's id. */
  key: string;
  /** How the conditions are joined, like "(1 OR 2) AND 3"; may be empty. */
  value: string;
  data: Selected<"condition">[];
}
