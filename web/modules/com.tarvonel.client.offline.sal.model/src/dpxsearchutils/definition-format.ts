import type { DescribedField } from "../utils.ts";

/** All configured searches with the objects and fields that they search, as the device has put them together. */
export interface SearchDefinition {
  lstSearchInfo: SearchEntry[];
  /** Settings that a server may add, such as "SEARCH_OPERATOR". */
  stringMap: { key: string; value: string }[];
}

export interface SearchEntry {
  searchDef: ConfigurationRow;
  searchDetails: SearchedObject[];
}

export interface SearchedObject {
  objectDetails: ConfigurationRow & {
    /** From the object's describe: the name of its table, and the field that names its records. */
    objectApiName: string;
    objectNameField?: string;
  };
  fields: SearchFieldRow[];
  /** The labels of the fields: `value` of the row whose id is `value1`. */
  fieldsLable: { key: string; value: string; value1: string }[];
  objectLable: string;
}

/** A field that is searched, shown or sorted by, or a condition that always holds. */
export interface SearchFieldRow extends ConfigurationRow {
  fldDescribe: DescribedField;
}

/** Has the package's own fields, which `packageField` reads. */
export interface ConfigurationRow {
  Id: string;
  [column: string]: unknown;
}

declare module "#lib/utils" {
  interface PackageFields {
    /** For a searched object: the search that it belongs to. */
    Module__c: string;
    ProcessID__c: string;
    IsDefault__c: boolean | string | null;
    Target_Object_Name__c: string;
    /** How the conditions of a searched object are joined, such as "(1 OR 2) AND 3". */
    Parent_Object_Criteria__c: string | null;
    /** The searched object that a field belongs to. */
    Expression_Rule__c: string;
    /** The object that owns the field. */
    Object_Name2__c: string | null;
    /** The searched object's lookup that leads to another owner. */
    Lookup_Field_API_Name__c: string | null;
    Display_Type__c: string | null;
    /** "Ascending"; anything else means descending. */
    Sort_Order__c: string | null;
    Operand__c: string | null;
  }
}
