/** The types of rules, as the configuration describes them, and of the results of checking them. */
import type { RuleEntry } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations/page-layout";
import type { TransactionRecord } from "#modules/com.tarvonel.client.offline.sal.model/src/impl/page-data";

declare module "#lib/utils" {
  interface PackageFields {
    /** The object whose records the rule checks. */
    Source_Object_Name__c: string;
    /** Such as "1 AND (2 OR NOT 3)". If it is empty, all conditions must be met. */
    Advance_Expression__c: string | null;
    /** "Error" stops a save, any other text warns, and with an empty one nothing is reported. */
    Message_Type__c: string | null;
    /** "Field Update Rule", or something else for a business rule. */
    Rule_Type__c: string | null;
    /** The field that a condition tests, or that a formula fills. */
    Field_Name__c: string | null;
    Operator__c: string;
    Operand__c: string | null;
    Parameter_Type__c: "Value" | "Constant" | "Field Value" | "" | null;
    Expression_Type__c: "Business_Rule" | "Field_Update_Rule" | null;
    Formula__c: string | null;
  }
}

/** The rules of the header or of one line section. */
export interface RuleSet {
  /** The key of the lines in the page's data; empty for the header. */
  key?: string;
  /** The formulas' name for the records. */
  id?: string;
  /** The section's title. */
  name?: string;
  /** Whether such lines are hidden from the technician, so that the page may not have all of them. */
  isHidden?: boolean;
  rules: RuleEntry[];
}

/** The sets for "header", and for each line section by the name that rules have for it. */
export type RuleSets = Record<string, RuleSet>;

/** Types such as "string", "double" or "datetime", by object and field. */
export type FieldTypes = Record<string, Record<string, string>>;

/** The names of record types by object, in the technician's language and in the configuration. */
export type RecordTypeNames = Record<string, { recordTypeId: string; name?: string; fixedName?: string }[] | undefined>;

/** Rules use the configuration's name for a record type. Records may hold its id, or its name in the technician's language. */
export function fixedNameOf(recordType: unknown, types: RecordTypeNames[string]): unknown {
  const known = types?.find(({ recordTypeId, name, fixedName }) =>
    [recordTypeId, name, fixedName].includes(recordType as string),
  );
  return known?.fixedName ?? recordType;
}

/** A transaction, or any record, with the rules for it. */
export interface RulesRequest {
  rules: RuleSets;
  /** The header's values, plain or wrapped, with its lines in `details`. */
  data: TransactionRecord;
  fields: FieldTypes;
  /** The transaction that the data belong to, if any. */
  pageModel?: object | null;
  recordTypeMaps?: RecordTypeNames | null;
  /** Whether the technician can't change a line. An error in it must then not stop the save. */
  isLocked?: (line: TransactionRecord) => boolean;
}

/** A rule that was broken, with the finished message. */
export interface Issue {
  message: string;
  /** The line that breaks the rule, with its section's key. Copied lines have no id before they are saved. */
  line?: { section: string; id?: string; place: number };
  [member: string]: unknown;
}

export interface Verdicts {
  errors: Issue[];
  warnings: Issue[];
}
