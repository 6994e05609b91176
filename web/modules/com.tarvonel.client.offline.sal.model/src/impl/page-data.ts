/** The data of an open transaction, as operations return them and as screens read them. */
import type { DataRecord, WrappedValue } from "#modules/com.tarvonel.client.data/src/impl";

export interface PageData {
  pageDataSet: PageDataSet;
  detailDataSet?: DetailDataSet | DetailDataSet[];
  response?: { stringMap: { key: string; value: string }[] };
  klorConstants?: { key: string; value: string | null; value1?: null; fieldsToNull?: null }[];
  /** Why the data could not be loaded. */
  error?: unknown;
  /** False if the process isn't meant for the record. Operations of other modules may find that out only now. */
  isQualified?: boolean;
  /** The header with its lines, put together from the above. */
  dpxData?: TransactionRecord;
}

/** A record, and the values whose shown text differs from the stored value. */
export interface PageDataSet {
  sobjectinfo: DataRecord | Record<string, unknown>;
  bubbleInfo?: Bubble | Bubble[];
  /** The record that this one is made from. */
  sourceRecordID?: string;
}

/** The lines of a section. */
export interface DetailDataSet {
  /** The id of the section's layout. */
  aliasName: string;
  pageDataSet?: PageDataSet | PageDataSet[];
}

export interface Bubble {
  fieldapiname: string;
  fieldvalue?: {
    key?: unknown;
    value?: unknown;
    /** The shown text, if an event has filled the field; `value` is then the stored one. */
    value1?: unknown;
    isNameSyncData?: boolean;
    hasViewDPX?: boolean;
  };
}

/** A header or a line, its values plain or wrapped, by field name. */
export interface TransactionRecord {
  Id?: string;
  attributes?: { type?: string; url?: string; [attribute: string]: unknown };
  /** The lines by section. Only the header has them. */
  details?: Record<string, { lines: TransactionRecord[] }>;
  /** The record that this one is made from. Saves read the first name, save requests and screens the second. */
  sourceRecordId?: string;
  sourceRecordID?: string;
  /**
   * Set for a line that the technician hasn't confirmed yet. "begun" marks one that has come back after an
   * interruption, with what was typed into it.
   */
  __new?: true | "begun";
  RecordTypeId?: WrappedValue | string | null;
  [field: string]: unknown;
}

/**
 * The `url` in the attributes of records that were put together on the device. The server's records have their address there,
 * and an office's code snippet may expect a text.
 */
export const WITHOUT_ADDRESS = "TODO";

export function listOf<Item>(items: Item | Item[] | null | undefined): Item[] {
  return items ? ([items].flat() as Item[]) : [];
}
