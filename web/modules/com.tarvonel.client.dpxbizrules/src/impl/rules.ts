/** Rules as the configuration describes them, and what comes of checking them. */
import type { TransactionRecord } from "#modules/com.tarvonel.client.offline.sal.model/src/impl/page-data";

declare module "#lib/utils" {
  interface PackageFields {
    /** The object whose records a rule is about. */
    Source_Object_Name__c: string;
    /** "1 AND (2 OR NOT 3)"; empty for all conditions. */
    Advance_Expression__c: string | null;
    /** "Error" stops a save, another text warns, an empty one says nothing. */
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

/** A rule in the place where a process uses it. */
export interface RuleEntry {
  /** The line section by its name in rules; null for the header. */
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

/** The rules of the header or of one line section. */
export interface RuleSet {
  /** Under which the page data keep the lines; empty for the header. */
  key?: string;
  /** By which formulas name the records. */
  id?: string;
  /** What the technician calls the section. */
  name?: string;
  /** The technician may not see such lines: whatever the page has of them says nothing. */
  isHidden?: boolean;
  rules: RuleEntry[];
}

/** By "header", and by the name of each line section in rules. */
export type RuleSets = Record<string, RuleSet>;

/** By object and field: "string", "double", "datetime" and so on. */
export type FieldTypes = Record<string, Record<string, string>>;

/** By object: what record types are called, in the technician's language and in the configuration. */
export type RecordTypeNames = Record<string, { recordTypeId: string; name?: string; fixedName?: string }[] | undefined>;

/** Rules call a record type what the configuration calls it, records also by its id or in the technician's language. */
export function fixedNameOf(recordType: unknown, types: RecordTypeNames[string]): unknown {
  const known = types?.find(({ recordTypeId, name, fixedName }) =>
    [recordTypeId, name, fixedName].includes(recordType as string),
  );
  return known?.fixedName ?? recordType;
}

/** A transaction, or any record, and the rules that it has to keep. */
export interface RulesRequest {
  rules: RuleSets;
  /** The header's values, plain or wrapped, with its lines in `details`. */
  data: TransactionRecord;
  fields: FieldTypes;
  /** The transaction that the data belong to, if they belong to one. */
  pageModel?: object | null;
  recordTypeMaps?: RecordTypeNames | null;
  /** Whether nobody can correct a line here: what is wrong with it must not stop everything else. */
  isLocked?: (line: TransactionRecord) => boolean;
}

/** A rule that was broken, with the finished message. */
export interface Issue {
  message: string;
  /** The line that breaks it, by its section's key. Copied lines have no id before they are saved. */
  line?: { section: string; id?: string; place: number };
  [member: string]: unknown;
}

export interface Verdicts {
  errors: Issue[];
  warnings: Issue[];
}
