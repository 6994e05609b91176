import { DatetimeUtil } from "#lib/datetimeutils";
import type { Sql } from "#lib/utils/sql-literal";
import { getUserInfo } from "../colleagues.ts";
import { insertInto } from "../statements.ts";
import { type Changes, statementsForNew, writeSyncRecords } from "../sync-data/change-log.ts";
import { currentIdOf } from "../sync-data/open-records.ts";

export interface NewAttachment {
  Id: string;
  recordId: string;
  /** With its ending. */
  name: string;
  /** In the folder for uploads. */
  file: string;
  /** Bytes; nothing where the device can't tell. */
  size?: number;
}

/** Gives a file of the device to a record: it is either there with its upload, or not at all. */
export async function storeAttachment(attachment: NewAttachment): Promise<void> {
  await writeSyncRecords(changesFor(attachment));
}

/** The same for whoever stores something else along with it. */
export function statementsForAttachment(attachment: NewAttachment): Sql[] {
  return statementsForNew(changesFor(attachment));
}

function changesFor({ Id, recordId, name, file, size }: NewAttachment): Changes {
  return {
    // the record is neither purged nor deleted for somebody else while a file for it waits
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
