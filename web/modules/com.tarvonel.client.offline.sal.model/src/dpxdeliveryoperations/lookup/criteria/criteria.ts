/**
 * Configured conditions on records, as a tree. They are written as in the server's queries, with a few words of the
 * product's own, which stand for values that only the device knows:
 *
 *     Company__c = [KLOR.CURRENTRECORD.Company__c] AND (Status__c != 'Removed' OR CreatedDate >= YESTERDAY)
 */
export type Criteria =
  | { kind: "AND" | "OR"; parts: Criteria[] }
  | { kind: "NOT"; part: Criteria }
  | Comparison
  | Membership
  /** Text that the device can't read, but the server may. */
  | { kind: "unreadable"; text: string };

export interface Comparison {
  kind: "comparison";
  /** A field of the record, or of one that it refers to: "Account.Name", also in "CALENDAR_YEAR(CreatedDate)". */
  field: string;
  operator: Operator;
  value: Value;
}

export type Operator = "=" | "!=" | "<" | "<=" | ">" | ">=" | "LIKE" | ChoiceOperator;

/** Whether a field with several choices has one of the given ones; "A;B" means both A and B. */
export type ChoiceOperator = "INCLUDES" | "EXCLUDES";

/** Whether the field holds what another one holds in any record that meets the criteria. */
export interface Membership {
  kind: "membership";
  field: string;
  operator: "IN" | "NOT IN";
  among: { field: string; object: string; criteria?: Criteria };
}

export type Value =
  | Literal
  | Placeholder
  /** A quoted text in which placeholders stand. */
  | { kind: "mixed"; parts: (string | Placeholder)[] };

export interface Literal {
  /** A day may be a word such as "TODAY" or "THIS_MONTH", a moment "NOW". */
  kind: "text" | "number" | "boolean" | "day" | "moment";
  /** In a text that is compared by LIKE, a backslash protects "%", "_" and itself. */
  text: string;
}

export interface Placeholder {
  kind: "placeholder";
  /** Such as "KLOR.USERTRUNK". */
  name: string;
}
