/*
 * Reads rows of a local table and makes a set of records of them, whose reference fields can then
 * show names instead of ids. Loading the module also replaces the base class's createRecord, so
 * that it makes each record with OfflineRecord.ofRow, which keeps the row as it was read.
 */
import type { Sql } from "#lib/utils/sql";
import { RecordSet as BaseRecordSet } from "#modules/com.tarvonel.client.data/src/impl";
import { getAllReferences } from "../data/reading/references.ts";
import type { StoredRow } from "../data/writing/compare-rows.ts";
import { execQuery, logger, type Query } from "../query.ts";
import { OfflineRecord } from "./record.ts";

export interface RecordSetRequest {
  query: Sql;
  queryParams?: Query["queryParams"];
  tableName: string;
  onSuccess(records: RecordSet): void;
  onError?: Query["onError"];
}

BaseRecordSet.createRecord = (row, tableName) => OfflineRecord.ofRow(row as StoredRow, tableName);

/** Records of one local table, in the order of their rows. */
export class RecordSet extends BaseRecordSet<OfflineRecord> {
  static getRecordSet({ query, queryParams, tableName, onSuccess, onError }: RecordSetRequest): void {
    // The outcome of the query is dropped here, so a caller hears of a failure only through
    // onError.
    execQuery({
      query,
      queryParams,
      onSuccess: ({ data }) => onSuccess(new RecordSet(data!.data, tableName)),
      onError,
    });
  }

  /** Loads the names that the reference fields of all records show. */
  override resolveReferences(success: () => void): void {
    const [first] = this.toArray();
    if (!first) return void success();
    // A failure is only logged, and success is called after it too.
    getAllReferences({ data: this.toArray() })
      .done(() => {
        for (const record of this.toArray()) record.unwrapReferences();
      })
      .fail((reason) => logger().error(`The references of a list stay ids: ${reason}`))
      .always(() => success());
  }
}
