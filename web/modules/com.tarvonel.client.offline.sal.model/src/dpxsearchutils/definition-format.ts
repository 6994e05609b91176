import type { DescribedField } from "../utils.ts";

/** Every configured search with what it looks through, as the device has put it together. */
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
    /** As the describe calls it: the name of its table, and the field that names its records. */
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
    /** Of a searched object: the search that it belongs to. */
    Module__c: string;
    ProcessID__c: string;
    IsDefault__c: boolean | string | null;
    Target_Object_Name__c: string;
    /** "(1 OR 2) AND 3" over the conditions of a searched object. */
    Parent_Object_Criteria__c: string | null;
    /** The searched object that a field belongs to. */
    Expression_Rule__c: string;
    /** The object that owns the field. */
    Object_Name2__c: string | null;
    /** The searched object's lookup that leads to another owner. */
    Lookup_Field_API_Name__c: string | null;
    Display_Type__c: string | null;
    /** "Ascending"; anything else descends. */
    Sort_Order__c: string | null;
    Operand__c: string | null;
  }
}
