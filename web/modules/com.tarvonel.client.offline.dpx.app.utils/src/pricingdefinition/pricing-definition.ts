import type { Row } from "#modules/com.tarvonel.client.offline.sal.model/src/tables";
import type { Selected } from "./selections.ts";

/**
 * Everything that the prices of one work order depend on, in the form that stored snippets read: a list of entries, with each
 * key at most once. In the rows, names that begin with `ZAVAZ__` begin with the org's own namespace.
 */
export type PricingDefinition = PricingEntry[];

/** For example, `Extract<PricingEntry, { key: "SETTINGS" }>` is one kind of entry. */
export type PricingEntry = { [Key in keyof PricingEntries]: { key: Key } & PricingEntries[Key] }[keyof PricingEntries];

/** The contents of each key, in the order of the list. Only entries marked "always" are always present. */
export interface PricingEntries {
  /** Always: "WORD005_SET019", where labour prices come from, and "WORD005_SET020", whether entitlement is checked. */
  SETTINGS: Pairs<string | undefined>;
  /** Always: the record types "Estimate" and "Usage/Consumption" with their ids. */
  RECORDTYPEDEFINITION: Pairs<string | undefined>;
  /** The price books of the settings: the id of a record type, if there is one, with the id of its price book. */
  RECORDTYPEINFO_PARTS: Pairs<string, string | undefined>;
  RECORDTYPEINFO_LABOR: Pairs<string, string | undefined>;

  /** The warranty or the contract of the whole work order, never both. Without a row if it isn't on the device. */
  WARRANTYDEFINITION: Rows<Selected<"warranty">> & EntitledProduct;
  CONTRACT_DEFINITION: Rows<Selected<"contract">> & EntitledProduct;
  /** The terms of the contract. Each of these entries exists only if it has rows. */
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
  /** The price books of the contract, in the form of those of the settings. */
  RECORDTYPEINFO_PARTS_CONTRACT: Pairs<string, string | undefined>;
  RECORDTYPEINFO_LABOR_CONTRACT: Pairs<string, string | undefined>;

  /** Always: the products of parts and labour lines. */
  PRODUCT_DEFINITION: Rows<Selected<"product">>;
  /** The conditions of pricing rules and travel policies. */
  RULES: { valueMap: ConditionGroup[] };
  /** Always: the prices in the price books for the products and activities of the lines. */
  PARTSPRICING: Rows<Selected<"partsPrice">>;
  LABORPRICING: Rows<Selected<"labourPrice">>;
  /** Always: the stored work order, or no row if it isn't stored yet. Its number fields may hold texts. */
  WORKORDER_DATA: Rows<Row<"ZAVAZ__Service_Order__c">> & { numberFields: string[] };

  /** By id of a serviced product's line: whether it is covered by a warranty and no contract, and whether by a contract. */
  LINEWARRANTYENTITLED: Pairs<"true" | "false">;
  LINESCONTRACTENTITLED: Pairs<"true" | "false">;
  /** The prices of the contracts of serviced products. */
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
  /** Always: the technician's own text of "EVER005_TAG087", if there is one. */
  TAGS: Pairs<string>;
}

interface Rows<Row> {
  data: Row[];
}

interface Pairs<Value, Key = string> {
  valueMap: { key: Key; value: Value }[];
}

interface Coverage {
  /** Whether the contract covers the work order. */
  value: "COVERED" | "";
}

interface EntitledProduct {
  /** The line of the serviced product that was found to be covered; empty if the whole work order was. */
  value: string;
}

interface LineRows<Row> {
  /** Each row, with the ids of the work order's lines that it applies to. */
  valueMap: { values: string[]; record: Row }[];
}

interface ConditionGroup {
  /** The expression's id. */
  key: string;
  /** The way in which the conditions are joined, such as "(1 OR 2) AND 3"; may be empty. */
  value: string;
  data: Selected<"condition">[];
}
