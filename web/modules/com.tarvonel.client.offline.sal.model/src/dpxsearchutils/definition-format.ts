import type { DescribedField } from "../utils.ts";

/** All configured searches, with the objects and fields that they search, as the device puts them together. */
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
    /** Comes from the object's describe, like the next member: the name of the object, and its name field. */
    objectApiName: string;
    objectNameField?: string;
  };
  fields: SearchFieldRow[];
  /** The labels of the fields. `value` is the label of the field whose row has the id `value1`. */
  fieldsLable: { key: string; value: string; value1: string }[];
  objectLable: string;
}

/** A field that is searched, shown or sorted by, or a fixed condition. */
export interface SearchFieldRow extends ConfigurationRow {
  fldDescribe: DescribedField;
}

/** Also has the package's own fields. Read them with `packageField`. */
export interface ConfigurationRow {
  Id: string;
  [column: string]: unknown;
}

declare module "#lib/utils" {
  interface PackageFields {
    /** For a searched object, the search that it belongs to. */
    Module__c: string;
    ProcessID__c: string;
    IsDefault__c: boolean | string | null;
    Target_Object_Name__c: string;
    /** How the conditions of a searched object are joined, such as "(1 OR 2) AND 3". */
    Parent_Object_Criteria__c: string | null;
    /** The searched object that a field belongs to. */
    Expression_Rule__c: string;
    /** The object that has the field. */
    Object_Name2__c: string | null;
    /** If another object has the field, the searched object's lookup that refers to it. */
    Lookup_Field_API_Name__c: string | null;
    Display_Type__c: string | null;
    /** "Ascending"; anything else means descending. */
    Sort_Order__c: string | null;
    Operand__c: string | null;
  }
}
