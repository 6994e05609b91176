/** The page of a configured transaction: as the server describes it, and as the device completes it. */
import type { DisplayFields } from "../utils/data/reading/record-query.ts";

export type ProcessType =
  | "VIEW RECORD"
  | "STANDALONE EDIT"
  | "STANDALONE CREATE"
  | "SOURCE TO TARGET ALL"
  | "SOURCE TO TARGET CHILD"
  | "CHECKLIST"
  | "CHECKLIST LIST"
  | "OUTPUT DOCUMENT";

/** What a page is built from. */
export interface PageLayoutDocument {
  response: {
    dpxProcessType: ProcessType;
    /** First "PROCESSTYPE" with the type, then each component's layout id with the field that points to the header. */
    stringMap: StringMapEntry[];
  };
  page: PageDescription;
  /** The name of the process. */
  processTitle: string;
  lookupDisplayFieldMap?: LookupDisplayFields;
}

export interface StringMapEntry {
  key: string;
  value: string;
  value1?: string | null;
  fieldsToNull?: null;
}

/** Which field of a referenced record is shown, by the name of the reference field. */
export interface LookupDisplayFields {
  head: DisplayFields;
  /** By the layout id of a line section. */
  details: Record<string, DisplayFields>;
}

/** Read the package's records in here with `packageField`. */
export interface PageDescription {
  header: HeaderDescription;
  details: LineSectionDescription[];
  businessRules?: RuleEntry[] | null;
  lstObjectMapInfo?: FieldMapping[];
  processTitle?: string;
}

/** A rule as a process uses it. */
export interface RuleEntry {
  /** The name that rules have for the line section; null for the header. */
  aliasName: string | null;
  /** A whole number: messages are shown in this order. */
  sequence: string | number;
  /** May hold markup, and names of fields between double braces. */
  message: string;
  ruleInfo: {
    /** Read with `packageField`. */
    bizRule: object;
    /** Conditions or formulas. Advanced expressions count them from 1. */
    bizRuleDetails: object[];
  };
}

export interface HeaderDescription {
  hdrLayoutId: string;
  headerLayout: LayoutRecord;
  sections: SectionDescription[];
  pageEvents: EventRecord[];
  buttons: ButtonDescription[];
  /** The section that was shown when the checklist was saved. */
  activeSectionIndex?: number;
}

export interface SectionDescription {
  sectionDetail: LayoutRecord;
  fields: LayoutField[];
}

export interface LayoutField {
  fieldDetail: LayoutRecord;
  fieldEvents?: EventRecord[];
}

export interface ButtonDescription {
  buttonDetail: LayoutRecord;
  buttonEvents: EventRecord[];
}

export interface LineSectionDescription {
  /** The section's layout id, the same as `DetailLayout.Id`. The page data has the section's lines under this name. */
  dtlLayoutId: string;
  DetailLayout: LayoutRecord;
  fields: LayoutField[];
  events?: EventRecord[];
  /** The initial values of new lines. */
  recordTemplate?: Record<string, unknown>;
  linkedProcesses?: LinkedProcess[];
}

/** A process that the technician may open from a line. */
export interface LinkedProcess {
  title: string;
  /** The unique id. */
  processId: string;
  sequence: number;
}

/** Which fields a chosen record fills. */
export interface FieldMapping {
  mapId: string;
  objectMap: { fields: MappedField[] };
}

interface MappedField {
  fieldMapRecord: object;
  /** If the fixed value is an id, the name of that record. */
  referredName?: string;
}

export interface LayoutRecord {
  Id?: string;
  Name?: string;
}

/** An action that runs when something happens on the page. */
export interface EventRecord {
  Id?: string;
}

declare module "#lib/utils" {
  interface PackageFields {
    // pages and their sections
    Object_Name__c: string;
    /** The name of the header or of a line section in rules and formulas. */
    Page_Layout_ID__c: string;
    Name__c: string;
    Title__c: string | null;
    Sequence__c: number;
    No_Of_Columns__c: number | null;
    Use_For_SLA_Clock__c: boolean;
    Enable_Attachments__c: boolean;
    Enable_Troubleshooting__c: boolean;
    Show_Product_History__c: boolean;
    Show_Account_History__c: boolean;
    Hide_Save__c: boolean;
    Hide_Quick_Save__c: boolean;
    Help_URL__c: string | null;
    Page_Help__c: string | null;
    // line sections
    Allow_New_Lines__c: boolean;
    Allow_Delete_Lines__c: boolean;
    Action_On_Zero_Lines__c: "Allow" | "Warn" | "Disallow";
    /** The lookup field through which several lines are added at once. */
    Multi_Add_Search_Field__c: string | null;
    Multi_Add_Search_Object__c: string | null;
    // fields
    Field_API_Name__c: string;
    DataType__c: string;
    Detail_Type__c: string | null;
    Readonly__c: boolean;
    Required__c: boolean;
    Display_Row__c: number | null;
    Display_Column__c: number | null;
    Width__c: number | null;
    // lookup fields
    Related_Object_Name__c: string | null;
    Related_Object_Name_Field__c: string | null;
    Named_Search__c: string | null;
    Named_Search__r: object | null;
    Default_Lookup_Column__c: string | null;
    Lookup_Context__c: string | null;
    Lookup_Query_Field__c: string | null;
    Override_Related_Lookup__c: boolean;
    /** "CURRENT_RECORD" or "PARENT_RECORD". */
    Context_Source_Object__c: string | null;
    /** The field mapping that runs when a record is chosen. */
    Field_Mapping__c: string | null;
    // questions of checklists
    Question__c: string | null;
    QuestionInfoJSON__c: string | null;
    // events and buttons
    Event_Type__c: string;
    Event_Call_Type__c: string;
    Target_Call__c: string;
    Code_Snippet__c: string;
    Show_In_iPad__c: boolean;
    // field mappings
    Source_Field_Name__c: string | null;
    Target_Field_Name__c: string;
    /** A fixed value. */
    Display_Value__c: string | null;
    Preference_2__c: string | null;
    Preference_3__c: string | null;
  }
}
