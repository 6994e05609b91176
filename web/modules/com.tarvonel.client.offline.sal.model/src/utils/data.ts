import { BaseObject } from "#lib/api";
import { KLOR } from "#lib/utils";
import { deleteRecord } from "./data/delete-record.ts";
import { updateExternalLocalRecords } from "./data/external-records.ts";
import { generateId } from "./data/local-ids.ts";
import { executeObjectMapping, getFieldValue } from "./data/object-mapping.ts";
import { getRecord } from "./data/read-record.ts";
import { buildQuery } from "./data/reading-statement.ts";
import { getFromRecordNameTable, getRefDisplayValue, insertUpdateRecordIntoNameTable } from "./data/record-names.ts";
import { getAllReferences } from "./data/references.ts";
import { executeSourceUpdateMapping } from "./data/source-update.ts";
import { getUpdatedValues } from "./data/updated-values.ts";
import { writeRecord } from "./data/write-record.ts";
import type { Change } from "./sync-data/change.ts";
import { writeSyncRecords } from "./sync-data/change-log.ts";

export type { RecordData } from "./data/column-values.ts";
export type { UpdatedValues } from "./data/compare-rows.ts";
export type { ReferenceValue } from "./data/read-record.ts";
export type { Written } from "./data/write-intent.ts";

/** Reads and writes records of the local database. */
export class Data extends BaseObject {
  static readonly writeRecord = writeRecord;
  static readonly __generateId = generateId;
  static readonly getUpdatedValues = getUpdatedValues;
  static readonly deleteRecord = deleteRecord;

  static readonly getRecord = getRecord;
  static readonly buildQuery = buildQuery;
  static readonly getRefDisplayValue = getRefDisplayValue;
  static readonly getFromRecordNameTable = getFromRecordNameTable;
  static readonly insertUpdateRecordIntoNameTable = insertUpdateRecordIntoNameTable;
  static readonly getAllReferences = getAllReferences;

  static readonly executeSourceUpdateMapping = executeSourceUpdateMapping;
  static readonly executeObjectMapping = executeObjectMapping;
  static readonly getFieldValue = getFieldValue;
  static readonly updateExternalLocalRecords = updateExternalLocalRecords;

  /** Writes changes down for the next data sync. */
  static writeSyncRecords(
    insertRecords?: Change[] | null,
    updateRecords?: Change[] | null,
    deleteRecords?: Change[] | null,
    callback?: (reason?: unknown) => void,
  ) {
    return writeSyncRecords({ insertRecords, updateRecords, deleteRecords, callback });
  }
}

KLOR.Package("com.tarvonel.client.offline.sal.model.utils").Class("Data", Data);
