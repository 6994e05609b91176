import type { Deferred } from "#lib/utils";
import type { Model } from "#toolkit/toolkit";

/** The state of the download of a record that only the server has. */
export type DownloadStatus = "" | "downloading" | "downloaded" | "error" | "offline";

/** The row of a found record, in this module's lists or in those of others. */
export interface RecordRow extends Model {
  /** If this is rejected, the running download is cancelled. */
  dodDefer?: Deferred;
}

export function textOf(row: Model, field: string): string {
  return String(row.get(field) ?? "");
}

export function stateOf(row: Model) {
  return {
    recordId: textOf(row, "Id"),
    /** Whether only the server has the record. */
    isOnline: textOf(row, "online") === "true",
    status: textOf(row, "dodstatus") as DownloadStatus,
  };
}
