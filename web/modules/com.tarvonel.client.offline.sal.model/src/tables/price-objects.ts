import { boolean, currency, date, double, object, percent, picklist, reference, string } from "./object.ts";

const contract = { ZAVAZ__Service_Contract__c: reference("ZAVAZ__Service_Contract__c") };

const labourRate = {
  ZAVAZ__Activity_Type__c: picklist,
  ZAVAZ__Activity__c: string,
  /** Filled if the rate applies to one product only. */
  ZAVAZ__Activity_Product__c: string,
  ZAVAZ__Product__c: reference("Product2"),
  ZAVAZ__Product_Family__c: string,
  ZAVAZ__Product_Line__c: string,
  /** "Per Hour"; anything else is charged once. */
  ZAVAZ__Unit__c: picklist,
  ZAVAZ__Regular_Rate__c: currency,
};

/** What work costs, and what a warranty or a contract covers of it. If several rows apply, the first one counts. */
export const priceObjects = {
  PricebookEntry: object(
    {
      Pricebook2Id: reference("Pricebook2"),
      Product2Id: reference("Product2"),
      UnitPrice: currency,
      UseStandardPrice: boolean,
      IsActive: boolean,
    },
    { indexes: ["Product2Id"] },
  ),

  ZAVAZ__Service_Pricebook_Entry__c: object({
    ZAVAZ__Price_Book__c: reference("ZAVAZ__Service_Pricebook__c"),
    ...labourRate,
  }),

  /** One active row per work order. */
  ZAVAZ__Entitlement_History__c: object({
    ZAVAZ__Service_Order__c: reference("ZAVAZ__Service_Order__c"),
    ZAVAZ__Work_Detail__c: reference("ZAVAZ__Service_Order_Line__c"),
    /** Takes precedence over the contract. */
    ZAVAZ__Warranty__c: reference("ZAVAZ__Warranty__c"),
    ...contract,
    ZAVAZ__Entitled_By_Service__c: reference("ZAVAZ__Service_Contract_Services__c"),
    ZAVAZ__Entitled_Within_Threshold__c: boolean,
    ZAVAZ__Start_Date__c: date,
    ZAVAZ__End_Date__c: date,
    /** Empty while the row is active. */
    ZAVAZ__Inactive_Date__c: date,
  }),

  ZAVAZ__Warranty__c: object({
    ZAVAZ__Material_Covered__c: percent,
    ZAVAZ__Time_Covered__c: percent,
    ZAVAZ__Expenses_Covered__c: percent,
    ZAVAZ__Travel_Covered__c: percent,
  }),

  ZAVAZ__Service_Contract__c: object({
    ZAVAZ__Default_Parts_Price_Book__c: reference("Pricebook2"),
    ZAVAZ__Service_Pricebook__c: reference("ZAVAZ__Service_Pricebook__c"),
    ZAVAZ__Default_Travel_Price__c: currency,
    ZAVAZ__Default_Travel_Unit__c: picklist,
    ZAVAZ__Zone__c: string,
    ZAVAZ__Labor_Rounding_Type__c: picklist,
    ZAVAZ__Travel_Rounding_Type__c: picklist,
    /** These four in minutes. */
    ZAVAZ__Round_Labor_To_Nearest__c: double,
    ZAVAZ__Round_Travel_To_Nearest__c: double,
    ZAVAZ__Minimum_Labor__c: double,
    ZAVAZ__Minimum_Travel__c: double,
  }),

  ZAVAZ__Service_Contract_Services__c: object({
    ...contract,
    ZAVAZ__Parts_Discount_Covered__c: percent,
    ZAVAZ__Parts_Discount_Not_Covered__c: percent,
    ZAVAZ__Labor_Discount_Covered__c: percent,
    ZAVAZ__Labor_Discount_Not_Covered__c: percent,
    ZAVAZ__Expense_Discount_Covered__c: percent,
    ZAVAZ__Expense_Discount_Not_Covered__c: percent,
    ZAVAZ__Travel_Discount_Covered__c: percent,
    ZAVAZ__Travel_Discount_Not_Covered__c: percent,
  }),

  ZAVAZ__Custom_Coverage__c: object({
    ZAVAZ__Included_Service__c: reference("ZAVAZ__Service_Contract_Services__c"),
    ZAVAZ__Product_Type__c: string,
    ZAVAZ__Parts_Discount_Covered__c: percent,
    ZAVAZ__Parts_Discount_Not_Covered__c: percent,
  }),

  ZAVAZ__Pricing_Rule__c: object({
    ...contract,
    /** The condition, a record of `ZAVAZ__Tarvonel_Processes__c`. */
    ZAVAZ__Named_Expression__c: string,
    ZAVAZ__Rate_Type__c: picklist,
    ZAVAZ__Rate__c: currency,
  }),

  ZAVAZ__Travel_Policy__c: object({
    ...contract,
    ZAVAZ__Named_Expression__c: string,
    ZAVAZ__Unit__c: picklist,
    ZAVAZ__Rate__c: currency,
    ZAVAZ__Service__c: string,
  }),

  ZAVAZ__Mileage_Tiers__c: object({
    ...contract,
    ZAVAZ__Minimum__c: double,
    ZAVAZ__Maximum__c: double,
    ZAVAZ__Unit__c: picklist,
    ZAVAZ__Rate__c: currency,
  }),

  ZAVAZ__Zone_Pricing__c: object({ ...contract, ZAVAZ__Zone__c: string, ZAVAZ__Rate__c: currency }),

  ZAVAZ__Parts_Pricing__c: object({
    ...contract,
    ZAVAZ__Product__c: reference("Product2"),
    ZAVAZ__Price_Per_Unit__c: currency,
    ZAVAZ__Active__c: boolean,
  }),

  ZAVAZ__Parts_Discount__c: object({
    ...contract,
    ZAVAZ__Product__c: reference("Product2"),
    ZAVAZ__Product_Family__c: string,
    ZAVAZ__Product_Line__c: string,
    ZAVAZ__Discount_Percentage__c: percent,
    ZAVAZ__Active__c: boolean,
  }),

  ZAVAZ__Labor_Pricing__c: object({
    ...contract,
    ...labourRate,
    /** Minutes. */
    ZAVAZ__Minimum_Labor__c: double,
  }),

  ZAVAZ__Expense_Pricing__c: object({
    ...contract,
    ZAVAZ__Expense_Type__c: picklist,
    ZAVAZ__Rate_Type__c: picklist,
    ZAVAZ__Rate__c: double,
  }),
};
