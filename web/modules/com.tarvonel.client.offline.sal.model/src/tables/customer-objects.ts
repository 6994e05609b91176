import { boolean, datetime, double, email, object, phone, picklist, reference, string, textarea } from "./object.ts";

/** Technical attributes of an installed product, as JSON. */
const attributes = {
  ZAVAZ__SM_Installed_Product_Id__c: reference("ZAVAZ__Installed_Product__c"),
  ZAVAZ__SM_Instance_Template_Id__c: string,
  ZAVAZ__SM_Attr_Payload__c: textarea,
  ZAVAZ__SM_Attr_Type__c: string,
};

/** Customers, their contacts, and the machines at their locations. */
export const customerObjects = {
  Account: object({ Phone: phone }),

  Contact: object({
    FirstName: string,
    LastName: string,
    Title: string,
    AccountId: reference("Account"),
    Email: email,
    Phone: phone,
    MobilePhone: phone,
    HomePhone: phone,
    OtherPhone: phone,
    AssistantPhone: phone,
  }),

  /** The technicians. */
  ZAVAZ__Service_Group_Members__c: object({
    ZAVAZ__Street__c: string,
    ZAVAZ__City__c: string,
    ZAVAZ__State__c: string,
    ZAVAZ__Country__c: string,
    ZAVAZ__Zip__c: string,
    ZAVAZ__Latitude__c: double,
    ZAVAZ__Longitude__c: double,
  }),

  Product2: object({
    Family: picklist,
    ZAVAZ__Product_Line__c: picklist,
    ZAVAZ__Product_Type__c: picklist,
    ZAVAZ__Replacement_Available__c: boolean,
  }),

  ZAVAZ__Installed_Product__c: object(
    {
      ZAVAZ__Company__c: reference("Account"),
      ZAVAZ__Site__c: reference("ZAVAZ__Site__c"),
      ZAVAZ__Sub_Location__c: reference("ZAVAZ__Sub_Location__c"),
      ZAVAZ__Parent__c: reference("ZAVAZ__Installed_Product__c"),
      /** The top of its tree; empty on the top itself. */
      ZAVAZ__Top_Level__c: reference("ZAVAZ__Installed_Product__c"),
      ZAVAZ__Product__c: reference("Product2"),
      ZAVAZ__Product_Name__c: string,
      ZAVAZ__Serial_Lot_Number__c: string,
      ZAVAZ__IsSwapped__c: boolean,
      ZAVAZ__GearlensTemplate__c: string,
    },
    { indexes: ["ZAVAZ__Parent__c", "ZAVAZ__Top_Level__c"] },
  ),

  ZAVAZ__Site__c: object({
    ZAVAZ__Account__c: reference("Account"),
    ZAVAZ__Parent__c: reference("ZAVAZ__Site__c"),
  }),

  ZAVAZ__Sub_Location__c: object({
    ZAVAZ__Location__c: reference("ZAVAZ__Site__c"),
    ZAVAZ__Parent__c: reference("ZAVAZ__Sub_Location__c"),
    ZAVAZ__Account__c: reference("Account"),
  }),

  ZAVAZ__SM_Attributes_Template__c: object({
    ZAVAZ__SM_Template_Json__c: textarea,
    ZAVAZ__SM_Attr_Type_Template__c: string,
  }),

  /**
   * Tells which template a product gets. One for the product itself comes first, then one for its line, then one for its
   * family.
   */
  ZAVAZ__SM_Product_Attributes__c: object({
    ZAVAZ__SM_Attribute_Template_Id__c: reference("ZAVAZ__SM_Attributes_Template__c"),
    ZAVAZ__SM_Product__c: reference("Product2"),
    ZAVAZ__SM_Product_Line__c: string,
    ZAVAZ__SM_Product_Family__c: string,
  }),

  /** The values as they are now. */
  ZAVAZ__SM_IB_Attributes_Template_Instance__c: object(attributes),

  /** The values of one day. */
  ZAVAZ__SM_IB_Attributes_History__c: object({
    ...attributes,
    ZAVAZ__SM_Captured_By__c: reference("User"),
    ZAVAZ__SM_Captured_On__c: datetime,
  }),
};
