/**
 * Configured conditions on records, as a tree. They are written like conditions in the server's queries, with
 * placeholders for values that only the device knows:
 *
 *     Company__c = [KLOR.CURRENTRECORD.Company__c] AND (Status__c != 'Removed' OR CreatedDate >= YESTERDAY)
 */
export type Criteria =
  | { kind: "AND" | "OR"; parts: Criteria[] }
  | { kind: "NOT"; part: Criteria }
  | Comparison
  | Membership
  /** Text that the device can't parse, though the server may. */
  | { kind: "unreadable"; text: string };

export interface Comparison {
  kind: "comparison";
  /**
   * A field of the record or of a related record, such as "Account.Name". It may be inside a function:
   * "CALENDAR_YEAR(CreatedDate)".
   */
  field: string;
  operator: Operator;
  value: Value;
}

export type Operator = "=" | "!=" | "<" | "<=" | ">" | ">=" | "LIKE" | ChoiceOperator;

/** Whether a field with several choices includes one of the given ones. "A;B" means both A and B. */
export type ChoiceOperator = "INCLUDES" | "EXCLUDES";

/** Whether the field's value is among the values of another field, in all records that meet the criteria. */
export interface Membership {
  kind: "membership";
  field: string;
  operator: "IN" | "NOT IN";
  among: { field: string; object: string; criteria?: Criteria };
}

export type Value =
  | Literal
  | Placeholder
  /** A quoted text that contains placeholders. */
  | { kind: "mixed"; parts: (string | Placeholder)[] };

export interface Literal {
  /** A day may be a word such as "TODAY" or "THIS_MONTH", a moment "NOW". */
  kind: "text" | "number" | "boolean" | "day" | "moment";
  /** In a text for LIKE, a backslash escapes "%", "_" and itself. */
  text: string;
}

export interface Placeholder {
  kind: "placeholder";
  /** Such as "KLOR.USERTRUNK". */
  name: string;
}
