import { boolean, double, int, object, picklist, reference, string, textarea } from "./object.ts";

const life = "config";

/** CRM objects that the configuration consists of, and the files of records. */
export const configurationObjects = {
  /** Also the files of document templates, which have no table of their own. */
  Attachment: object(
    { ParentId: reference(), Description: string, ContentType: string, BodyLength: int },
    { indexes: ["ParentId"] },
  ),

  /** Images of document templates. */
  Document: object(
    { DeveloperName: string, Type: string, Description: textarea, Keywords: textarea, BodyLength: int },
    { life },
  ),

  /** All conditions and settings compare the `Name`. */
  RecordType: object({ SobjectType: string }, { life }),

  User: object({ FirstName: string, LastName: string }, { life }),

  Pricebook2: object({ IsActive: boolean }, { life }),

  ZAVAZ__Service_Pricebook__c: object({ ZAVAZ__Active__c: boolean }, { life }),

  ZAVAZ__Code_Snippet__c: object({ ZAVAZ__Data__c: textarea }, { life }),

  /** Tells which snippet needs which. */
  ZAVAZ__Code_Snippet_Manifest__c: object(
    {
      ZAVAZ__Code_Snippet__c: reference("ZAVAZ__Code_Snippet__c"),
      ZAVAZ__Referenced_Code_Snippet__c: reference("ZAVAZ__Code_Snippet__c"),
    },
    { life },
  ),

  /** Searches with the objects that they search, and the conditions of prices. */
  ZAVAZ__Tarvonel_Processes__c: object(
    {
      /** "SRCH_NAMED_SEARCH" for a search. */
      ZAVAZ__Rule_Type__c: string,
      /** For a searched object: its search. */
      ZAVAZ__Module__c: string,
      ZAVAZ__Name__c: string,
      ZAVAZ__ProcessID__c: string,
      ZAVAZ__Description__c: textarea,
      ZAVAZ__IsDefault__c: boolean,
      ZAVAZ__Target_Object_Name__c: string,
      ZAVAZ__Sequence__c: double,
      /** How the criteria of a searched object are joined, such as "(1 OR 2) AND 3". */
      ZAVAZ__Parent_Object_Criteria__c: textarea,
      ZAVAZ__Advance_Expression__c: textarea,
      ZAVAZ__Record_Type_Name__c: string,
      ZAVAZ__Page_Layout__c: string,
      ZAVAZ__Doc_Template__c: string,
    },
    { life },
  ),

  /** A row for each field and criterion of a search, and for each condition of a price. */
  ZAVAZ__Tarvonel_Config_Data__c: object(
    {
      /** The searched object or the condition that the row belongs to. */
      ZAVAZ__Expression_Rule__c: string,
      ZAVAZ__Sequence__c: double,
      ZAVAZ__Field_Name__c: string,
      /** Only criteria have these two. */
      ZAVAZ__Operator__c: string,
      ZAVAZ__Operand__c: string,
      ZAVAZ__Expression_Type__c: string,
      ZAVAZ__Search_Object_Field_Type__c: picklist,
      /** The object that owns the field. */
      ZAVAZ__Object_Name2__c: string,
      /** The object that a reference points to. */
      ZAVAZ__Object_Name__c: string,
      /** The reference field that leads to the owner, unless that is the searched object itself. */
      ZAVAZ__Lookup_Field_API_Name__c: string,
      ZAVAZ__Display_Type__c: string,
      ZAVAZ__Sort_Order__c: picklist,
    },
    { life },
  ),
};
