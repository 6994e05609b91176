/** The questions of lookup fields, and their answers. */
declare module "#lib/utils" {
  interface PackageFields {
    /** "Result" for a column that is shown. */
    Search_Object_Field_Type__c: string;
  }
}

export interface LookupQuestion {
  /** The object that is searched. */
  ObjectName: string;
  /** The configured search. The object's default search, if this is empty. */
  LookupRecordId?: string | null;
  KeyWord?: string | null;
  SearchOperator?: SearchOperator;
  /** "BUBBLE" asks for the fields of one record. */
  callType: "DATA" | "BOTH" | "META" | "BUBBLE";
  /** Only with "BUBBLE". */
  RecordId?: string;
  /** Finds only records that hold this value in `LookupQueryField`. */
  LookupContext?: unknown;
  LookupQueryField?: string | null;
  /** Keys of the filters that the technician has switched on. If missing, the filters that are on by default apply. */
  filtersToQuery?: string[] | null;
  /** The id of the stock in the technician's van. */
  userTrunk?: string;
  searchOnlineRecord?: boolean;
  /** Whether to search the laptop's other application, too. By default only for what the explorer manages. */
  searchesNeighbour?: boolean;
  grvtChecked?: boolean;
  /** The source fields of the mapping that runs when a record is chosen. */
  formFillFields?: string[];
  /** The lookup field. Filters may ask for values of its record, so without the field, no filter applies. */
  field?: LookupField;
}

export type SearchOperator = "contains" | "sw" | "ew" | "eq";

export interface LookupField {
  getDataBinding(): { getRelatedBindingValue(fieldName: string, source: ValueSource): unknown } | undefined;
  /** Whether the record with that value has no such field. Its value would only seem to be empty. */
  __lacksRelated?(fieldName: string, source: ValueSource): boolean;
}

/** The record that has the lookup field (possibly a line), or its header. */
export type ValueSource = "CURRENTRECORD" | "CURRENTRECORDHEADER";

export interface LookupAnswer {
  /** Always one search, with one entry of details. */
  namesearchinfo: { namedSearch: { namedSearchHdr: object; namedSearchDetails: { fields: LookupColumn[] }[] }[] };
  data: FoundRecord[];
  /** There are as many records as the search may show, so others may be missing. */
  isFull?: boolean;
  /** The server should have been searched too, but that failed. */
  hasFailedOnline?: boolean;
  /**
   * What the office has to change before the device can find anything: a filter that can't be read, or a field that the device
   * doesn't have, by its name.
   */
  mistake?: string;
  /** All filters of the search, whether they applied or not. */
  advFilters: LookupFilter[];
}

/** Also has the package's fields for the column's name, sequence and type. */
export interface LookupColumn {
  nameField: null;
  /** In capitals, such as "REFERENCE". */
  dataType: string;
  relationshipName: string;
}

export interface FoundRecord {
  /** A reference has two entries: its id under "Field__key" as a "Reference", and its name as a "Result". */
  FieldMap: { ftype: "Result" | "Reference"; key: string; value: unknown }[];
}

export interface LookupFilter {
  key: string;
  filterName: string;
  filterObject: string;
  /** The field of the filter's object that refers to the found record. */
  lookupField: string;
  /** "true" if the technician may switch the filter on and off. */
  allowOverride: string | boolean;
  defaultOn: string | boolean;
  filterCriteria: string;
  filterCriteriaFields: [];
}
