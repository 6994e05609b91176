import {
  boolean,
  currency,
  date,
  datetime,
  double,
  int,
  object,
  objectWithoutName,
  percent,
  picklist,
  reference,
  string,
  textarea,
} from "./object.ts";

/** Deadlines by which a customer must be helped, and the times at which that was done. */
const serviceLevel = {
  /** Filled if there are such deadlines. */
  ZAVAZ__SLA_Terms__c: string,
  ZAVAZ__Resolution_Customer_By__c: datetime,
  ZAVAZ__Resolution_Internal_By__c: datetime,
  ZAVAZ__Restoration_Customer_By__c: datetime,
  ZAVAZ__Restoration_Internal_By__c: datetime,
  ZAVAZ__Actual_Resolution__c: datetime,
  ZAVAZ__Actual_Restoration__c: datetime,
  ZAVAZ__SLA_Clock_Paused__c: boolean,
  ZAVAZ__SLA_Clock_Pause_Time__c: datetime,
};

/** What the technician is sent to do, and when. */
export const workObjects = {
  ZAVAZ__Service_Order__c: object({
    RecordTypeId: reference("RecordType"),
    ZAVAZ__Company__c: reference("Account"),
    ZAVAZ__Contact__c: reference("Contact"),
    ZAVAZ__Product__c: reference("Product2"),
    ZAVAZ__Component__c: reference("ZAVAZ__Installed_Product__c"),
    ZAVAZ__Site__c: reference("ZAVAZ__Site__c"),
    ZAVAZ__Order_Status__c: picklist,
    ZAVAZ__Order_Type__c: picklist,
    ZAVAZ__Priority__c: picklist,
    ZAVAZ__Purpose_of_Visit__c: picklist,
    ZAVAZ__Problem_Description__c: textarea,
    ZAVAZ__Scheduled_Date_Time__c: datetime,
    ZAVAZ__Street__c: textarea,
    ZAVAZ__City__c: string,
    ZAVAZ__State__c: string,
    ZAVAZ__Zip__c: string,
    ZAVAZ__Country__c: string,
    ZAVAZ__Latitude__c: double,
    ZAVAZ__Longitude__c: double,
    ...serviceLevel,
    /** Without it nothing is priced. */
    ZAVAZ__Is_Entitlement_Performed__c: boolean,
    /** From here on: written by pricing. */
    ZAVAZ__Proforma_Invoice_Amount__c: currency,
    ZAVAZ__Travel_Rate__c: currency,
    ZAVAZ__Travel_Unit__c: string,
    ZAVAZ__Rate_Pricing_Rule__c: currency,
    ZAVAZ__Rate_Type_Pricing_Rule__c: string,
  }),

  /** Parts, labour, expenses and travel of a work order, and the products that it serves. */
  ZAVAZ__Service_Order_Line__c: object(
    {
      ZAVAZ__Service_Order__c: reference("ZAVAZ__Service_Order__c"),
      /** "Estimate", "Usage/Consumption" or "Products Serviced" */
      RecordTypeId: reference("RecordType"),
      ZAVAZ__Line_Type__c: picklist,
      ZAVAZ__Activity_Type__c: picklist,
      ZAVAZ__Expense_Type__c: picklist,
      ZAVAZ__Product__c: reference("Product2"),
      ZAVAZ__Component__c: reference("ZAVAZ__Installed_Product__c"),
      /** The "Products Serviced" line to which this line belongs. */
      ZAVAZ__Work_Detail__c: reference("ZAVAZ__Service_Order_Line__c"),
      ZAVAZ__Product_Warranty__c: reference("ZAVAZ__Warranty__c"),
      ZAVAZ__Service_Maintenance_Contract__c: reference("ZAVAZ__Service_Contract__c"),
      ZAVAZ__Start_Date_and_Time__c: datetime,
      ZAVAZ__End_Date_and_Time__c: datetime,
      ZAVAZ__Estimated_Quantity2__c: double,
      ZAVAZ__Actual_Quantity2__c: double,
      ZAVAZ__Estimated_Price2__c: currency,
      ZAVAZ__Actual_Price2__c: currency,
      ZAVAZ__Use_Price_From_Pricebook__c: boolean,
      ZAVAZ__Is_Billable__c: boolean,
      ZAVAZ__Discount__c: percent,
      /** From here on: written by pricing. */
      ZAVAZ__Covered__c: percent,
      ZAVAZ__Billable_Quantity__c: double,
      ZAVAZ__Billable_Line_Price__c: currency,
      ZAVAZ__Billing_Information__c: textarea,
      ZAVAZ__Applied_Rate_Type__c: string,
    },
    { indexes: ["ZAVAZ__Service_Order__c"] },
  ),

  Event: objectWithoutName(
    {
      Subject: string,
      Description: textarea,
      Location: string,
      StartDateTime: datetime,
      EndDateTime: datetime,
      ActivityDateTime: datetime,
      ActivityDate: date,
      DurationInMinutes: int,
      IsAllDayEvent: boolean,
      /** "true" on the head of a series, which is never shown. */
      IsRecurrence: boolean,
      RecurrenceInterval: int,
      RecurrenceDayOfWeekMask: int,
      RecurrenceDayOfMonth: int,
      ReminderDateTime: datetime,
      WhatId: reference("Case", "ZAVAZ__Service_Order__c"),
      WhoId: reference("Contact"),
      ZAVAZ__Driving_Time__c: double,
    },
    { indexes: ["WhatId"] },
  ),

  /** The package's own event; `Name` is its subject. */
  ZAVAZ__KLOR_Event__c: object({
    ZAVAZ__Description__c: textarea,
    ZAVAZ__Location__c: string,
    ZAVAZ__StartDateTime__c: datetime,
    ZAVAZ__EndDateTime__c: datetime,
    ZAVAZ__ActivityDateTime__c: datetime,
    ZAVAZ__ActivityDate__c: date,
    ZAVAZ__DurationInMinutes__c: double,
    ZAVAZ__WhatId__c: string,
    ZAVAZ__WhoId__c: string,
    ZAVAZ__Technician__c: reference("ZAVAZ__Service_Group_Members__c"),
    ZAVAZ__IsAllDayEvent__c: boolean,
    ZAVAZ__Driving_Time__c: double,
  }),

  Task: objectWithoutName({
    Subject: string,
    ActivityDate: date,
    Priority: picklist,
  }),

  Case: objectWithoutName({
    CaseNumber: string,
    AccountId: reference("Account"),
    Priority: picklist,
    ...serviceLevel,
  }),

  ZAVAZ__Checklist__c: object(
    {
      /** The record that the answers belong to. */
      ZAVAZ__What_Id__c: string,
      ZAVAZ__ChecklistProcessID__c: string,
      ZAVAZ__Status__c: picklist,
      ZAVAZ__Completed_By__c: reference("User"),
      ZAVAZ__Completed_On__c: datetime,
      /** The page layout at the time of answering. */
      ZAVAZ__ChecklistMetaJSON__c: textarea,
      /** The answers by question. */
      ZAVAZ__ChecklistJSON__c: textarea,
    },
    { indexes: ["ZAVAZ__What_Id__c"] },
  ),
};
