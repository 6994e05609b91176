import { DatetimeUtil } from "#lib/datetimeutils";
import type { Sql } from "#lib/utils/sql";
import { getUserInfo } from "../colleagues.ts";
import { insertInto } from "../statements.ts";
import { type Changes, statementsForNew, writeSyncRecords } from "../sync-data/change-log.ts";
import { currentIdOf } from "../sync-data/open-records.ts";

export interface NewAttachment {
  Id: string;
  recordId: string;
  /** With its extension. */
  name: string;
  /** In the folder for uploads. */
  file: string;
  /** Bytes; empty if the device can't tell. */
  size?: number;
}

/** Attaches a file of the device to a record. The file is logged for upload in the same transaction. */
export async function storeAttachment(attachment: NewAttachment): Promise<void> {
  await writeSyncRecords(changesFor(attachment));
}

/** The same as statements, for callers that store something else in the same transaction. */
export function statementsForAttachment(attachment: NewAttachment): Sql[] {
  return statementsForNew(changesFor(attachment));
}

function changesFor({ Id, recordId, name, file, size }: NewAttachment): Changes {
  return {
    // while the file waits for upload, neither a purge nor a deletion by others removes the record from the device
    insertRecords: [{ Id, parentId: recordId, isAttachment: true }],
    alongside: () => [
      insertInto("SFAttachments", {
        Id,
        parent_id: currentIdOf(recordId),
        created_by_id: getUserInfo().UserId,
        name,
        description: "",
        content_type: "",
        file_path: file,
        content_length: String(size ?? ""),
        last_modified_date: DatetimeUtil.getTimestampWithSaveFormat(),
        downloaded: "true",
      }),
    ],
  };
}
