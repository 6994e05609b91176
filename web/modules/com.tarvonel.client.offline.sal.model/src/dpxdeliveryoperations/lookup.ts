/** What a lookup field asks, and what it gets. */
declare module "#lib/utils" {
  interface PackageFields {
    /** "Result" for a column that is shown. */
    Search_Object_Field_Type__c: string;
  }
}

export interface LookupQuestion {
  /** The object that is searched. */
  ObjectName: string;
  /** The configured search; without it the object's default one. */
  LookupRecordId?: string | null;
  KeyWord?: string | null;
  SearchOperator?: SearchOperator;
  /** "BUBBLE" asks for the fields of one record. */
  callType: "DATA" | "BOTH" | "META" | "BUBBLE";
  /** With "BUBBLE". */
  RecordId?: string;
  /** Only records that hold this value in `LookupQueryField`. */
  LookupContext?: unknown;
  LookupQueryField?: string | null;
  /** Keys of the filters that the technician has switched on; without it those that are on by default. */
  filtersToQuery?: string[] | null;
  /** The id of the stock in the technician's van. */
  userTrunk?: string;
  searchOnlineRecord?: boolean;
  grvtChecked?: boolean;
  /** Source fields of the mapping that a choice sets off. */
  formFillFields?: string[];
  /** The field that looks up. Filters may ask for values of its record; without it they don't apply. */
  field?: LookupField;
}

export type SearchOperator = "contains" | "sw" | "ew" | "eq";

export interface LookupField {
  getDataBinding(): { getRelatedBindingValue(fieldName: string, source: ValueSource): unknown } | undefined;
}

/** The record of the lookup field, which may be a line, or its header. */
export type ValueSource = "CURRENTRECORD" | "CURRENTRECORDHEADER";

export interface LookupAnswer {
  /** One search with one entry of details. */
  namesearchinfo: { namedSearch: { namedSearchHdr: object; namedSearchDetails: { fields: LookupColumn[] }[] }[] };
  data: FoundRecord[];
  /** The server should have been searched, too, and could not be. */
  hasFailedOnline?: boolean;
  /** All filters of the search, whether they applied or not. */
  advFilters: LookupFilter[];
}

/** Its name, sequence and type are fields of the package. */
export interface LookupColumn {
  nameField: null;
  /** In capitals, such as "REFERENCE". */
  dataType: string;
  relationshipName: string;
}

export interface FoundRecord {
  /** A reference gives its id under "Field__key" as a "Reference", and the name as the "Result". */
  FieldMap: { ftype: "Result" | "Reference"; key: string; value: unknown }[];
}

export interface LookupFilter {
  key: string;
  filterName: string;
  filterObject: string;
  /** The field of the filter's object that refers to the found record. */
  lookupField: string;
  /** "true" if the technician may switch it. */
  allowOverride: string | boolean;
  defaultOn: string | boolean;
  filterCriteria: string;
  filterCriteriaFields: [];
}
