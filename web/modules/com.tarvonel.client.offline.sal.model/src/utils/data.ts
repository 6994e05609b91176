/**
 * Reads and writes records of the local database. `data/reading` and `data/writing` do the work, `data/mapping` fills
 * records as the office has configured it, and `data/fields` handles fields that need more than their type says.
 */
import { BaseObject } from "#lib/api";
import { KLOR } from "#lib/utils";
import { inText } from "#lib/utils/sql";
import { executeObjectMapping, getFieldValue } from "./data/mapping/object-mapping.ts";
import { executeSourceUpdateMapping } from "./data/mapping/source-update.ts";
import { getRecord } from "./data/reading/read-record.ts";
import {
  getFromRecordNameTable,
  getRefDisplayValue,
  insertUpdateRecordIntoNameTable,
} from "./data/reading/record-names.ts";
import { buildQuery } from "./data/reading/record-query.ts";
import { getAllReferences } from "./data/reading/references.ts";
import { deleteRecord } from "./data/writing/delete-record.ts";
import { updateExternalLocalRecords } from "./data/writing/external-records.ts";
import { generateId } from "./data/writing/local-ids.ts";
import { getUpdatedValues } from "./data/writing/updated-values.ts";
import { writeRecord } from "./data/writing/write-record.ts";
import type { Change } from "./sync-data/change.ts";
import { writeSyncRecords } from "./sync-data/change-log.ts";

export type { ReferenceValue } from "./data/reading/read-record.ts";
export type { RecordData } from "./data/writing/column-values.ts";
export type { UpdatedValues } from "./data/writing/compare-rows.ts";
export type { Written } from "./data/writing/write-intent.ts";

/** Reads and writes records of the local database. */
export class Data extends BaseObject {
  /**
   * These fields hold the imported functions themselves. Replacing one of them here, for instance
   * in a test, has no effect on modules that import the function directly.
   */
  static readonly writeRecord = writeRecord;
  static readonly __generateId = generateId;
  static readonly getUpdatedValues = getUpdatedValues;
  static readonly deleteRecord = deleteRecord;

  static readonly getRecord = getRecord;
  /**
   * The one field that doesn't pass its function on as it is: callers of `Data` get it wrapped by
   * `inText`, while modules that import `buildQuery` get it bare.
   */
  static readonly buildQuery = inText(buildQuery);
  static readonly getRefDisplayValue = getRefDisplayValue;
  static readonly getFromRecordNameTable = getFromRecordNameTable;
  static readonly insertUpdateRecordIntoNameTable = insertUpdateRecordIntoNameTable;
  static readonly getAllReferences = getAllReferences;

  static readonly executeSourceUpdateMapping = executeSourceUpdateMapping;
  static readonly executeObjectMapping = executeObjectMapping;
  static readonly getFieldValue = getFieldValue;
  static readonly updateExternalLocalRecords = updateExternalLocalRecords;

  /** Logs changes for the next data sync. */
  static writeSyncRecords(
    insertRecords?: Change[] | null,
    updateRecords?: Change[] | null,
    deleteRecords?: Change[] | null,
    callback?: (reason?: unknown) => void,
  ) {
    // Without `Data.` in front, the name means the imported function, so this doesn't call itself.
    // It turns the lists, told apart by position, into named ones. A caller without inserts has to
    // pass null first, as in `writeSyncRecords(null, [change])`, or its updates are logged as
    // inserts.
    return writeSyncRecords({ insertRecords, updateRecords, deleteRecords, callback });
  }
}

// The class is registered under a name that is plain text. Renaming the class or moving its module
// leaves this name as it is, and code that uses it depends on that.
KLOR.Package("com.tarvonel.client.offline.sal.model.utils").Class("Data", Data);
