/** What the explorer's screens and syncs ask of its records, and what they get. */
import type { FieldDescribe } from "#modules/com.tarvonel.client.data/src/impl";
import type { SearchOperator } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import type { TransactionDescribe } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations/describes/transaction-describe";
import type { Row } from "#modules/com.tarvonel.client.offline.sal.model/src/tables";
import type {
  ExplorerConfiguration,
  FilterExpression,
  InstalledBaseSearch,
  MappedField,
  RuleCondition,
  RuleHeader,
  SearchField,
} from "./configuration/explorer-configuration.ts";
import type { OrgList } from "./org/org-list.ts";
import type { NodeType, StoredRecord } from "./records.ts";
import type { RecordSearch } from "./search/record-search.ts";
import type { SyncType } from "./sync-service.ts";

/** A text of the screen in the technician's language. */
export type DisplayTag = Pick<Row<"MobileDeviceTags">, "tag_id" | "value">;

/** Values by field names, as they are stored. */
export type Values = Record<string, string | number | null | undefined>;

export type FieldDescribes = Record<string, FieldDescribe>;

/** How the technician has left the screen. */
export interface SavedState {
  /** By a filter's name, whether it is on. */
  filters?: Record<string, boolean>;
}

export interface ProductTemplate {
  sfdcId: string;
  template?: TemplateNode;
  mappings?: { name: string; mappingFields?: MappedField[] }[];
}

export interface TemplateNode {
  product?: { productId?: string; productIcon?: string; newProductValueMap?: string };
  children?: TemplateNode[];
}

/** A machine, and whether it has parts that pass the filters. */
export type Machine = StoredRecord & { hasChild: boolean };

/** What a tree is made of. */
export interface TreeRecords {
  /** Those that are part of no other. */
  ibs: Machine[];
  accounts: StoredRecord[];
  locations: StoredRecord[];
  sublocations: StoredRecord[];
  /** By their ids. */
  templates: Record<string, ProductTemplate>;
  /** Records that lack a value which the org requires. */
  transients: string[];
}

export interface PageLayoutAnswer {
  /** Nothing for an object that the device doesn't know. */
  DescribeResult?: TransactionDescribe;
  dataValidationRules: ValidationRule[];
  describeLayoutResult?: { recordTypeMappings: RecordTypeMapping[] };
}

export interface ValidationRule {
  header: RuleHeader;
  details: RuleCondition[];
}

export interface RecordTypeMapping {
  name: string;
  recordTypeId: string;
  [member: string]: unknown;
}

/** A field of a record's page. */
export type PageFieldInfo = Pick<FieldDescribe, "name" | "label" | "type" | "referenceTo"> & { readOnly: boolean };

export interface SaveQuestion {
  objectName: string;
  meta: PageFieldInfo[];
  record: Values & { Id: string };
  /** The record as it was read: what still equals it isn't written. */
  asRead?: Values;
  dataValidationRules: ValidationRule[];
  requiredFields: Record<string, boolean>;
  /** The technician has seen the warnings. Errors are never passed over. */
  isConfirmed?: boolean;
  /** Saves although the rules object, as long as they objected to the same before the edit. */
  allowsKnown?: boolean;
}

export interface SaveOutcome {
  errors: { message: string }[];
  warnings: { message: string }[];
  isSaved: boolean;
}

/** An ancestor of a machine: 1 is the machine itself. Customer and place are those of the machine one level below. */
export interface Ancestor {
  ids: string;
  level: number;
  account: string | null;
  site: string | null;
}

export interface OnlineFind extends OrgList {
  /** Finds what stands at these places and at all around them. */
  locationIds?: string[];
  syncType?: SyncType;
  /** Otherwise only the org's first answer counts. */
  everyPage?: boolean;
}

export interface FoundOnline {
  /** `availableInDB` marks what the device has already. */
  data: (Values & { availableInDB?: boolean })[];
  hasMoreRecords: boolean;
}

interface FieldNamesQuestion {
  kConfigDict: Pick<SearchField, "objectName" | "fieldName">[];
}

/** What a field is called on the screen. */
export interface FieldName {
  object_api_name: string;
  api_name: string;
  label: string;
}

/** A text is found anywhere, at the beginning, as a whole or at the end. */
export type MatchMode = "contains" | "sw" | "eq" | "ew";

export interface InstalledBaseQuestion {
  text?: string;
  searchCondition?: MatchMode;
  displayConfig: SearchField[];
  searchFilter: SearchField[];
  orderConfig: SearchField[];
  referenceFilter: SearchField[];
  /** How the criteria of `referenceFilter` go together. */
  advancedExpression?: string;
  /** The customer whose machines are searched. */
  accountDetail?: string;
}

export interface LookupQuestion {
  objectName: string;
  keyword?: string;
  searchOperator?: SearchOperator;
  callType?: "DATA" | "BOTH" | "META" | "BUBBLE";
  LookupRecordId?: string;
  recordId?: string;
  /** Only the text "true" searches the server too. */
  doQueryOnline?: string;
}

/** Empty when the search is only half configured. */
export interface LookupAnswer {
  namesearchinfo?: object;
  data?: Values[];
  displayCols?: string[];
  advFilters?: object[];
}

export interface SyncConflict {
  Id: string;
  ObjectName: string;
  Type: "conflict" | "error";
  Message: string;
  CreatedDate: string;
  Action: "" | "CLIENT_OVERRIDE" | "SERVER_OVERRIDE" | "CLIENT_DELETE";
  /** Of its entry in the change log, if it has one. */
  Operation?: "insert" | "update" | null;
  LastModifiedDate?: string | null;
  Pending?: string | null;
  /** Nothing when the record is gone. */
  record?: StoredRecord;
}

/** An installed product's attributes as they are, and as they were on earlier days, the latest first. */
export interface AttributeInstance {
  IbAttributesTemplateInstance: StoredRecord[];
  IbAttributesHistory: StoredRecord[];
}

export interface AttributeIds {
  IBAttributeInstanceId?: string;
  IBAttributeHistroryId?: string;
}

declare module "#modules/com.tarvonel.client.mvc/src/api" {
  interface Requests {
    "ASTERWELL.GET_METADATA": { answer: ExplorerConfiguration & { state: SavedState } };
    "ASTERWELL.GET_TRANSLATIONS": { answer: DisplayTag[] };
    "ASTERWELL.SAVE_STATE": { ask: { state: SavedState } };

    "ASTERWELL.FETCH_TOPLEVEL_ACCOUNTS": { answer: StoredRecord[] };
    "ASTERWELL.GET_TOP_LEVEL_IBS": {
      ask: { accountId?: string; filters?: FilterExpression[] };
      answer: TreeRecords;
    };
    "ASTERWELL.GET_MORE_IBS": {
      ask: { parentIBId: string; filters?: FilterExpression[] };
      answer: Machine[];
    };
    "ASTERWELL.GET_LOC_ACC_DETAILS": {
      ask: { locIds: string[]; sublocIds: string[]; accIds: string[] };
      answer: Record<"locations" | "sublocations" | "accounts", Pick<StoredRecord, "Id" | "Name">[]>;
    };
    /** Whether a machine, its customer and a place are on the device. */
    FIND_SELECTED_IB_IN_LOCAL_DB: { ask: { selectedIBId: string; accountId: string }; answer: boolean };
    "ASTERWELL.FIND_SELECTED_IB_IN_LOCAL_DB": { ask: { selectedIBId: string; accountId: string }; answer: boolean };
    /** From the machine up to the topmost. */
    "ASTERWELL.GET_ALL_PARENT_IBS": { ask: { record: { Id: string } }; answer: Ancestor[] };
    /** The machine and all that it is made of, as far as they pass the filters. */
    "ASTERWELL.GET_ALL_CHILD_IBS": { ask: { targetId: string; filters?: FilterExpression[] }; answer: Machine[] };
    "ASTERWELL.GET_LOCATIONS": { ask: { fields?: Record<string, string[]> }; answer: Record<string, StoredRecord[]> };

    "ASTERWELL.GET_PAGELAYOUT": { ask: { objectName: string }; answer: PageLayoutAnswer };
    /** Nothing when the record isn't on the device. */
    "ASTERWELL.GET_PAGEDATA": { ask: { objectName: string; id: string }; answer: StoredRecord | undefined };
    "ASTERWELL.SAVE_RECORD": { ask: SaveQuestion; answer: SaveOutcome };
    "ASTERWELL.SAVE_MULTIPLE_RECORDS": {
      ask: Pick<SaveQuestion, "objectName" | "meta" | "requiredFields"> & { records: SaveQuestion["record"][] };
    };
    "ASTERWELL.UPDATE_RECORD_NAME_TABLE": { ask: { recordId: string; recordName: string } };

    /** The records as they are stored, with their new ids. */
    "ASTERWELL.CREATE_RECORDS": { ask: { objectName: string; records: Values[] }; answer: StoredRecord[] };
    /** A node goes with all below it, if the org knows none of them. */
    "ASTERWELL.DELETE_RECORDS": { ask: { node: { id: string; nodeType: NodeType } }; answer: boolean };
    "ASTERWELL.CLONE_RECORD": {
      ask: { targetId: string; objectName: string; cascade: boolean };
      answer: StoredRecord | undefined;
    };
    "ASTERWELL.CLONE_MULTIPLE_RECORDS": { ask: { recordIds: string[]; objectName: string } };
    /** All that hangs on the record moves with it. Answers false where only the office may move it. */
    "ASTERWELL.UPDATE_IB_HIERARCHY": {
      ask: {
        objectName: string;
        record: { Id: string } & Partial<Record<"Site" | "Sub_Location" | "Parent" | "Top_Level", string>>;
      };
      answer: boolean;
    };
    /** Answers false where only the office may change some of the fields. */
    "ASTERWELL.APPLY_FIELD_UPDATE": {
      ask: { targetIds: string[]; mapName: string; cascade: boolean };
      answer: boolean;
    };

    /** The templates that a machine's attributes can begin with, when it has none yet. */
    "ASTERWELL.FIND_TA_TEMPLATE_FOR_SELECTD_IB": {
      ask: { selectedIB: { id: string } };
      answer: AttributeInstance | StoredRecord[];
    };
    "ASTERWELL.SAVE_TA_TEMPLATE_INSTANCE_FOR_SELECTD_IB": {
      ask: { data: Values; selectedIBNode: { id: string } };
      answer: AttributeIds;
    };
    "ASTERWELL.UPDATE_TA_TEMPLATE_FOR_SELECTD_IB": {
      ask: { data: Values & AttributeIds; histroryData: Values[]; selectedIBNode: { id: string } };
      answer: AttributeIds;
    };

    "ASTERWELL.FIND_PRODUCTS": {
      ask: { text?: string; displayFields: string[]; searchFields: string[]; fieldsDescribe: FieldDescribes };
      answer: Values[];
    };
    /** `doQueryQDL` also searches Ferrodesk. */
    "ASTERWELL.GET_RECORDS": { ask: RecordSearch & { doQueryQDL?: boolean }; answer: Values[] };
    "ASTERWELL.GET_LOOKUPCONFIG": { ask: LookupQuestion; answer: LookupAnswer };
    "ASTERWELL.FETCH_VALUES": {
      ask: { kIds: string[]; kConfigDict: SearchField };
      answer: { rField: string; rData: Record<string, Values> };
    };
    "ASTERWELL.GET_IBSEARCHCONFIG": { answer: { searches?: InstalledBaseSearch[] }[] | undefined };
    /** Only the fields that the device knows. */
    "ASTERWELL.FETCH_CUSTOM_FIELD_NAME": { ask: FieldNamesQuestion; answer: FieldName[] };
    "ASTERWELL.FETCH_CUSTOM_FIELD": { ask: FieldNamesQuestion; answer: FieldName[] };
    "ASTERWELL.SEACH_INSTALLBASE": { ask: InstalledBaseQuestion; answer: StoredRecord[] };

    /** Fails when the technician gives up a stalled request. */
    "ASTERWELL.FIND_BY_IB": { ask: OnlineFind; answer: FoundOnline };
    /** The places of Ferrodesk's work orders; nothing when it could not be asked. */
    "ASTERWELL.GET_FD_TOP_LEVEL_IBS": { answer: string[] | undefined };
    "ASTERWELL.GET_FD_ACCOUNTS_LOCATIONS": { answer: { accountIds: string[]; locationIds: string[] } | undefined };
    "ASTERWELL.GET_FD_PRODUCTS": { answer: Values[] | undefined };

    "ASTERWELL.GET_SYNC_CONFLICTS": { answer: SyncConflict[] };
    "ASTERWELL.UPDATE_SYNC_CONFLICTS": { ask: { records: Pick<SyncConflict, "Id" | "Type" | "Action">[] } };
    /** Answers whether the message is on its way. */
    "ASTERWELL.SEND_EXTERNAL_MSG": { ask: { appName: string; message: object }; answer: boolean };
    "ASTERWELL.EXECUTE_API": { ask: { method: string; recordIds: string[] } };
    "ASTERWELL.GET_APP_FOCUS": object;
  }
}
