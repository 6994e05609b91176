/** The data that pricing reads: tables of the catalogue, with the columns that prices depend on. */
import type { Row, TableName } from "#modules/com.tarvonel.client.offline.sal.model/src/tables";

/**
 * `Selected` carries the row type from a selection to the result of `select`. At run time there
 * are just the table and the names of its columns.
 */
export interface Selection<Selected = unknown> {
  table: TableName;
  columns: readonly string[];
  /** Exists only for the compiler. */
  row?: Selected;
}

/**
 * The row type of one selection, taken from its `row`. `NonNullable` removes the `undefined` that
 * the optional member brings along.
 */
export type Selected<Name extends keyof typeof selections> = NonNullable<(typeof selections)[Name]["row"]>;

/**
 * Shared by the labour selections of the whole order and of single lines, so a column added here
 * is read in all four. `as const` keeps the literal names, which `from` needs to check them
 * against the table.
 */
const labourRate = [
  "ZAVAZ__Activity_Type__c",
  "ZAVAZ__Product__c",
  "ZAVAZ__Product_Family__c",
  "ZAVAZ__Product_Line__c",
  "ZAVAZ__Unit__c",
  "ZAVAZ__Regular_Rate__c",
  "ZAVAZ__Activity__c",
  "ZAVAZ__Activity_Product__c",
] as const;
/**
 * `UnitPrice` is one of the decisive columns in read.ts: if the device lacks it, the fallback
 * query fails as well, and no rows are returned instead of rows without a price.
 */
const partsPrice = ["Name", "UnitPrice", "UseStandardPrice", "Product2Id", "Pricebook2Id"] as const;
/**
 * Labour entries name their book in a column of the package, whereas parts entries use
 * `Pricebook2Id`.
 */
const labourPrice = ["Name", "ZAVAZ__Price_Book__c", ...labourRate] as const;
const partsDiscount = [
  "ZAVAZ__Discount_Percentage__c",
  "ZAVAZ__Product__c",
  "ZAVAZ__Product_Family__c",
  "ZAVAZ__Product_Line__c",
] as const;
/**
 * `ZAVAZ__Rate_Type__c` is decisive in read.ts, so expenses aren't read without the column that
 * says how their rate applies.
 */
const expensePrice = ["ZAVAZ__Rate__c", "ZAVAZ__Rate_Type__c", "ZAVAZ__Expense_Type__c"] as const;
/**
 * Put in front of the columns for single lines. Entries of price books belong to a book instead of
 * a contract, so their line selections add `Id` alone.
 */
const ofContract = ["Id", "ZAVAZ__Service_Contract__c"] as const;

/**
 * The names go into the SQL as they stand here, except that `select` puts the org's namespace in
 * place of `ZAVAZ__`. If the device lacks one of the columns, the first query fails and `select`
 * falls back to all columns that exist, plus the decisive ones. A new column that prices can't do
 * without must therefore be added to `DECISIVE` in read.ts, too. One table may appear under
 * several keys with different columns.
 */
export const selections = {
  product: from("Product2", ["Id", "ZAVAZ__Product_Line__c", "ZAVAZ__Product_Type__c", "Family"]),
  partsPrice: from("PricebookEntry", partsPrice),
  labourPrice: from("ZAVAZ__Service_Pricebook_Entry__c", labourPrice),

  entitlement: from("ZAVAZ__Entitlement_History__c", [
    "ZAVAZ__Warranty__c",
    "ZAVAZ__Service_Contract__c",
    "ZAVAZ__Entitled_By_Service__c",
    "ZAVAZ__Entitled_Within_Threshold__c",
    "ZAVAZ__Work_Detail__c",
    "ZAVAZ__Inactive_Date__c",
  ]),
  warranty: from("ZAVAZ__Warranty__c", [
    "Id",
    "ZAVAZ__Travel_Covered__c",
    "ZAVAZ__Time_Covered__c",
    "ZAVAZ__Material_Covered__c",
    "ZAVAZ__Expenses_Covered__c",
  ]),

  contract: from("ZAVAZ__Service_Contract__c", [
    "Id",
    "ZAVAZ__Default_Travel_Price__c",
    "ZAVAZ__Default_Travel_Unit__c",
    "ZAVAZ__Zone__c",
    "ZAVAZ__Service_Pricebook__c",
    "ZAVAZ__Default_Parts_Price_Book__c",
    "ZAVAZ__Minimum_Labor__c",
    "ZAVAZ__Minimum_Travel__c",
    "ZAVAZ__Labor_Rounding_Type__c",
    "ZAVAZ__Travel_Rounding_Type__c",
    "ZAVAZ__Round_Labor_To_Nearest__c",
    "ZAVAZ__Round_Travel_To_Nearest__c",
  ]),
  pricingRule: from("ZAVAZ__Pricing_Rule__c", ["ZAVAZ__Named_Expression__c", "ZAVAZ__Rate_Type__c", "ZAVAZ__Rate__c"]),
  specialPartsPrice: from("ZAVAZ__Parts_Pricing__c", ["ZAVAZ__Product__c", "ZAVAZ__Price_Per_Unit__c"]),
  partsDiscount: from("ZAVAZ__Parts_Discount__c", partsDiscount),
  specialLabourPrice: from("ZAVAZ__Labor_Pricing__c", [...labourRate, "ZAVAZ__Minimum_Labor__c"]),
  expensePrice: from("ZAVAZ__Expense_Pricing__c", expensePrice),
  travelPolicy: from("ZAVAZ__Travel_Policy__c", [
    "ZAVAZ__Named_Expression__c",
    "ZAVAZ__Unit__c",
    "ZAVAZ__Service__c",
    "ZAVAZ__Rate__c",
  ]),
  mileageTier: from("ZAVAZ__Mileage_Tiers__c", [
    "ZAVAZ__Unit__c",
    "ZAVAZ__Rate__c",
    "ZAVAZ__Minimum__c",
    "ZAVAZ__Maximum__c",
  ]),
  zonePrice: from("ZAVAZ__Zone_Pricing__c", ["ZAVAZ__Zone__c", "ZAVAZ__Rate__c", "OwnerId"]),
  serviceOffering: from("ZAVAZ__Service_Contract_Services__c", [
    "ZAVAZ__Travel_Discount_Not_Covered__c",
    "ZAVAZ__Travel_Discount_Covered__c",
    "ZAVAZ__Parts_Discount_Not_Covered__c",
    "ZAVAZ__Parts_Discount_Covered__c",
    "ZAVAZ__Labor_Discount_Not_Covered__c",
    "ZAVAZ__Labor_Discount_Covered__c",
    "ZAVAZ__Expense_Discount_Not_Covered__c",
    "ZAVAZ__Expense_Discount_Covered__c",
  ]),
  customCoverage: from("ZAVAZ__Custom_Coverage__c", [
    "Id",
    "ZAVAZ__Parts_Discount_Not_Covered__c",
    "ZAVAZ__Parts_Discount_Covered__c",
    "ZAVAZ__Product_Type__c",
  ]),

  expression: from("ZAVAZ__Tarvonel_Processes__c", ["ZAVAZ__Advance_Expression__c", "Id"]),
  condition: from("ZAVAZ__Tarvonel_Config_Data__c", [
    "ZAVAZ__Field_Name__c",
    "ZAVAZ__Operator__c",
    "ZAVAZ__Operand__c",
    "ZAVAZ__Sequence__c",
    "ZAVAZ__Expression_Type__c",
    "ZAVAZ__Expression_Rule__c",
  ]),

  // for the contracts of single lines
  linePartsPrice: from("PricebookEntry", ["Id", ...partsPrice]),
  lineLabourPrice: from("ZAVAZ__Service_Pricebook_Entry__c", ["Id", ...labourPrice]),
  lineSpecialPartsPrice: from("ZAVAZ__Parts_Pricing__c", [
    ...ofContract,
    "ZAVAZ__Product__c",
    "ZAVAZ__Price_Per_Unit__c",
  ]),
  linePartsDiscount: from("ZAVAZ__Parts_Discount__c", [...ofContract, ...partsDiscount]),
  lineSpecialLabourPrice: from("ZAVAZ__Labor_Pricing__c", [...ofContract, ...labourRate, "ZAVAZ__Minimum_Labor__c"]),
  lineExpensePrice: from("ZAVAZ__Expense_Pricing__c", [...ofContract, ...expensePrice]),
};

/**
 * Infers the table and the literal column names, so that the compiler rejects a column that the
 * table's row type doesn't have, and the rows read have just the chosen columns in their type.
 */
function from<Table extends TableName, Column extends keyof Row<Table> & string>(
  table: Table,
  columns: readonly Column[],
): Selection<Pick<Row<Table>, Column>> {
  return { table, columns };
}
