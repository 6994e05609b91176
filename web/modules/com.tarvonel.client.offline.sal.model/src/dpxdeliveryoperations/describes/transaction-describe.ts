/** The describe of an object as transaction pages need it: each choice knows when it is available. */
import type { DescribedField, ObjectDescribe, RecordTypeInfo } from "../../utils.ts";

export interface TransactionDescribe extends ObjectDescribe {
  labelPlural: string;
  fields: TransactionField[];
  recordTypeMapping: RecordType[];
}

export interface TransactionField extends DescribedField {
  length?: number;
  precision?: number;
  scale?: number;
  nillable?: boolean;
  updateable?: boolean;
  dependentPicklist?: boolean;
  /** The field on whose value the choices depend. */
  controllerName?: string | null;
  /** Check boxes have "false" and "true". */
  picklistValues: Choice[];
}

/** A value of a picklist. */
export interface Choice {
  label: string;
  value: string;
  validFor?: string | null;
  /** Only choices of a controlling field have this. It lists the choices that each dependent field then has. */
  dependendPicklist?: { fieldAPIName: string; value: Positions }[];
}

/** Positions in the list of all choices, such as "0;2;3". */
export type Positions = string;

export interface RecordType extends RecordTypeInfo {
  /** The choices that a record of this type has. `picklistValues` has exactly one entry. */
  picklistsForRecordType?: { picklistName: string; picklistValues: { value: Positions }[] }[];
}
