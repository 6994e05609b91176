/** The requests that the explorer's screens and syncs make for its records, and the answers. */
import type { Sql } from "#lib/utils/sql";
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
import type { Http } from "./org/http.ts";
import type { OrgList } from "./org/org-list.ts";
import type { NodeType, StoredRecord } from "./records.ts";
import type { RecordSearch } from "./search/record-search.ts";
import type { SyncType } from "./sync-service.ts";

/** A text of the screen in the technician's language. */
export type DisplayTag = Pick<Row<"MobileDeviceTags">, "tag_id" | "value">;

/** A record's values as they are stored, by field name. */
export type Values = Record<string, string | number | null | undefined>;

export type FieldDescribes = Record<string, FieldDescribe>;

/** How the technician left the screen. */
export interface SavedState {
  /** Whether each filter is on, by its name. */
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

/** The records that make up a tree. */
export interface TreeRecords {
  /** Machines that are part of no other. */
  ibs: Machine[];
  accounts: StoredRecord[];
  locations: StoredRecord[];
  sublocations: StoredRecord[];
  /** Templates by id. */
  templates: Record<string, ProductTemplate>;
  /** Ids of records that lack a value required by the org. */
  transients: string[];
}

export interface PageLayoutAnswer {
  /** Undefined if the device doesn't know the object. */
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
  /** The record as the page read it. Unchanged values aren't written. */
  asRead?: Values;
  dataValidationRules?: ValidationRule[] | null;
  requiredFields?: Record<string, boolean>;
  /** The technician has seen the warnings and wants to save anyway. Errors still prevent that. */
  isConfirmed?: boolean;
  /** Saves despite errors that the record already had before the edit. */
  allowsKnown?: boolean;
  /** Statements that run in the transaction that saves the record. */
  alongside?(): Sql[];
}

export interface SaveOutcome {
  errors: { message: string }[];
  warnings: { message: string }[];
  isSaved: boolean;
}

/** An ancestor of a machine. The machine itself has level 1. `account` and `site` are those of the machine one level below. */
export interface Ancestor {
  ids: string;
  level: number;
  account: string | null;
  site: string | null;
}

export interface OnlineFind extends OrgList {
  /** Finds machines at these places and at all places around them. */
  locationIds?: string[];
  syncType?: SyncType;
  /** Without this, only the first page of the org's results is returned. */
  everyPage?: boolean;
}

export interface FoundOnline {
  /** `availableInDB` marks records that the device already has. */
  data: (Values & { availableInDB?: boolean })[];
  hasMoreRecords: boolean;
}

interface FieldNamesQuestion {
  kConfigDict: Pick<SearchField, "objectName" | "fieldName">[];
}

/** A field's label on the screen. */
export interface FieldName {
  object_api_name: string;
  api_name: string;
  label: string;
}

/** Whether the text is found anywhere in a value, at its beginning, as the whole value, or at its end. */
export type MatchMode = "contains" | "sw" | "eq" | "ew";

export interface InstalledBaseQuestion {
  text?: string;
  /** In any letter case. */
  searchCondition?: MatchMode | "Contains";
  displayConfig?: SearchField[] | null;
  searchFilter?: SearchField[] | null;
  orderConfig?: SearchField[] | null;
  referenceFilter?: SearchField[] | null;
  /** How the criteria of `referenceFilter` are combined. */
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
  /** Ferrodesk is searched as well, but only if this is the text "true". */
  doQueryQDL?: string;
  /** The same for the server. */
  doQueryOnline?: string;
}

/** Empty if the search isn't fully configured. */
export interface LookupAnswer {
  namesearchinfo?: object;
  data?: Values[];
  displayCols?: string[];
  advFilters?: object[];
}

/** A record to delete. */
export interface DoomedRecord {
  id: string;
  objectName: string;
}

export interface SyncConflict {
  Id: string;
  ObjectName: string;
  Type: "conflict" | "error";
  Message: string;
  CreatedDate: string;
  Action: "" | "CLIENT_OVERRIDE" | "SERVER_OVERRIDE" | "CLIENT_DELETE";
  /** The operation in the record's entry in the change log, if there is one. */
  Operation?: "insert" | "update" | null;
  LastModifiedDate?: string | null;
  Pending?: string | null;
  /** Undefined if the record is gone. */
  record?: StoredRecord;
  /** The org's values of the fields about which the technician has to decide. */
  disputed?: Values;
}

/** A machine's current attributes, and their history with the latest entry first. */
export interface AttributeInstance {
  IbAttributesTemplateInstance: StoredRecord[];
  IbAttributesHistory: StoredRecord[];
}

export interface AttributeIds {
  IBAttributeInstanceId?: string;
  IBAttributeHistroryId?: string;
}

/** A sync that has started by itself passes its own way to the org, so that nobody is asked if the org doesn't answer. */
export interface PartOfSync {
  http?: Http;
}

declare module "#modules/com.tarvonel.client.mvc/src/api" {
  interface Requests {
    "ASTERWELL.GET_METADATA": { answer: ExplorerConfiguration & { state: SavedState } };
    "ASTERWELL.GET_TRANSLATIONS": { answer: DisplayTag[] };
    "ASTERWELL.SAVE_STATE": { ask: { state: SavedState } };

    "ASTERWELL.FETCH_TOPLEVEL_ACCOUNTS": { answer: StoredRecord[] };
    "ASTERWELL.GET_TOP_LEVEL_IBS": {
      ask: {
        accountId?: string;
        filters?: FilterExpression[];
        /** The fields to read of each machine, besides its id and name. By default, these are all. */
        fields?: readonly string[];
      };
      answer: TreeRecords;
    };
    "ASTERWELL.GET_MORE_IBS": {
      /** `fields` as for the machines at the top. */
      ask: { parentIBId: string; filters?: FilterExpression[]; page?: number; fields?: readonly string[] };
      answer: Machine[];
    };
    "ASTERWELL.GET_LOC_ACC_DETAILS": {
      ask: { locIds: string[]; sublocIds: string[]; accIds: string[] };
      answer: Record<"locations" | "sublocations" | "accounts", Pick<StoredRecord, "Id" | "Name">[]>;
    };
    /** Whether the device has a machine, its customer and a place. */
    FIND_SELECTED_IB_IN_LOCAL_DB: { ask: { selectedIBId: string; accountId: string }; answer: boolean };
    "ASTERWELL.FIND_SELECTED_IB_IN_LOCAL_DB": { ask: { selectedIBId: string; accountId: string }; answer: boolean };
    /** From the machine up to the topmost one. */
    "ASTERWELL.GET_ALL_PARENT_IBS": { ask: { record: { Id: string } }; answer: Ancestor[] };
    /** The machine and all of its parts that pass the filters. */
    "ASTERWELL.GET_ALL_CHILD_IBS": { ask: { targetId: string; filters?: FilterExpression[] }; answer: Machine[] };
    "ASTERWELL.GET_LOCATIONS": { ask: { fields?: Record<string, string[]> }; answer: Record<string, StoredRecord[]> };

    "ASTERWELL.GET_PAGELAYOUT": { ask: { objectName: string }; answer: PageLayoutAnswer };
    /** Undefined if the record isn't on the device. */
    "ASTERWELL.GET_PAGEDATA": { ask: { objectName: string; id: string }; answer: StoredRecord | undefined };
    "ASTERWELL.SAVE_RECORD": { ask: SaveQuestion; answer: SaveOutcome };
    "ASTERWELL.SAVE_MULTIPLE_RECORDS": {
      ask: Pick<SaveQuestion, "objectName" | "meta" | "requiredFields"> & { records: SaveQuestion["record"][] };
    };
    "ASTERWELL.UPDATE_RECORD_NAME_TABLE": { ask: { recordId: string; recordName: string } };

    /** The records as they are stored, with their new ids. */
    "ASTERWELL.CREATE_RECORDS": { ask: { objectName: string; records: Values[] }; answer: StoredRecord[] };
    /**
     * Deletes a node of the tree with everything below it, if the org knows none of these records; or the records that a sync has to
     * remove.
     */
    "ASTERWELL.DELETE_RECORDS": {
      ask: { node: { id: string; nodeType: NodeType } } | { records: DoomedRecord[] };
      answer: boolean;
    };
    "ASTERWELL.CLONE_RECORD": {
      ask: { targetId: string; objectName: string; cascade: boolean };
      answer: StoredRecord | undefined;
    };
    "ASTERWELL.CLONE_MULTIPLE_RECORDS": { ask: { recordIds: string[]; objectName: string } };
    /** Everything below the record moves with it. The answer is false if only the office may move it. */
    "ASTERWELL.UPDATE_IB_HIERARCHY": {
      ask: {
        objectName: string;
        /** Places by field name, or by a short name such as "Site". What is missing counts as empty. */
        record: { Id: string } & Values;
      };
      answer: boolean;
    };
    /** The answer is false if only the office may change some of the fields. */
    "ASTERWELL.APPLY_FIELD_UPDATE": {
      ask: { targetIds: string[]; mapName: string; cascade: boolean };
      answer: boolean;
    };

    /** The templates that a machine's attributes can start from, if it has none yet. */
    "ASTERWELL.FIND_TA_TEMPLATE_FOR_SELECTD_IB": {
      ask: { selectedIB: { id: string } };
      answer: AttributeInstance | StoredRecord[];
    };
    "ASTERWELL.SAVE_TA_TEMPLATE_INSTANCE_FOR_SELECTD_IB": {
      ask: { data: Values; selectedIBNode: { id: string } };
      answer: AttributeIds;
    };
    "ASTERWELL.UPDATE_TA_TEMPLATE_FOR_SELECTD_IB": {
      ask: {
        data: Values & AttributeIds;
        /** The attributes as the technician saw them, if somebody else has changed the same values since. */
        asRead?: Values;
        histroryData?: Values[] | null;
        selectedIBNode: { id: string };
      };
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

    /** Fails if the technician gives up a stalled request. */
    "ASTERWELL.FIND_BY_IB": { ask: OnlineFind; answer: FoundOnline };
    /** The places of Ferrodesk's work orders. Undefined if Ferrodesk couldn't be asked. */
    "ASTERWELL.GET_FD_TOP_LEVEL_IBS": { ask: PartOfSync | undefined; answer: string[] | undefined };
    "ASTERWELL.GET_FD_ACCOUNTS_LOCATIONS": {
      ask: PartOfSync | undefined;
      answer: { accountIds: string[]; locationIds: string[] } | undefined;
    };
    "ASTERWELL.GET_FD_PRODUCTS": { answer: Values[] | undefined };

    "ASTERWELL.GET_SYNC_CONFLICTS": { answer: SyncConflict[] };
    /**
     * False if a sync has since brought a question that these decisions don't answer. What is known of the conflict as it was shown
     * keeps a decision from being taken for the answer to another one.
     */
    "ASTERWELL.UPDATE_SYNC_CONFLICTS": {
      ask: {
        records: (Pick<SyncConflict, "Id"> &
          Partial<Pick<SyncConflict, "Action" | "Message" | "Type" | "CreatedDate" | "disputed">>)[];
      };
      answer: boolean;
    };
    /** Whether the message was sent. */
    "ASTERWELL.SEND_EXTERNAL_MSG": { ask: { appName: string; message: object }; answer: boolean };
    "ASTERWELL.EXECUTE_API": { ask: { method: string; recordIds: string[] } };
    "ASTERWELL.GET_APP_FOCUS": object;
  }
}
