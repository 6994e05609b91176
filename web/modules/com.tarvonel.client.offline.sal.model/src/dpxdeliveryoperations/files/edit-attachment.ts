/*
 * Writes the new name and description twice: to the file's record, whose change is then logged for
 * the sync, and to the SFAttachments row that the lists read. The record comes first, and without
 * it nothing is changed.
 */
import { KLOR, withFallback } from "#lib/utils";
import { type Ask, Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import { getConsole } from "../../utils/colleagues.ts";
import { getRecord } from "../../utils/data/reading/read-record.ts";
import { update } from "../../utils/statements.ts";
import { writeSyncRecords } from "../../utils/sync-data/change-log.ts";
import { allIdsOf } from "../../utils/sync-data/open-records.ts";
import { logger } from "../logger.ts";
import { execQuery } from "../query.ts";

/** Changes the name and description of a file that the server has. Returns whether that succeeded. */
export class EditAttachment extends Operation<"DPXDELIVERY.EDIT_ATTACHMENT"> {
  protected override async perform({ data }: Ask<"DPXDELIVERY.EDIT_ATTACHMENT">): Promise<boolean> {
    const { Id, name, description } = data;
    // A failed read counts as a missing record, so both are logged and answered with false.
    const record = await withFallback(getRecord({ Id }), () => undefined);
    if (!record) {
      logger().error(`Cannot update name and description on attachment record. Record not found for: ${Id}`);
      return false;
    }
    const synchronizer = getConsole()?.getSyncImpl?.();
    synchronizer?.onSaveStarted();
    record.setValue("Name", name);
    record.setValue("Description", description);
    const { isInsert, change } = await record.writeRecord();
    // The change is filed under insertRecords or updateRecords, as writeRecord reports it. If it
    // reports no change, the object stays empty.
    const changes = change ? { [isInsert ? "insertRecords" : "updateRecords"]: [change] } : {};
    await withFallback(writeSyncRecords(changes), () => {}); // the change isn't lost: it is logged later
    try {
      // The row may still have the id from before a sync, so all ids of the file are tried.
      await execQuery({ query: update("SFAttachments", { name, description }, { Id: allIdsOf(Id) }) });
    } catch {
      logger().error(`Failed to update SFAttachments for record: ${Id}`);
      return false;
    }
    synchronizer?.onSaveCompleted();
    return true;
  }

  /**
   * Reached by errors that perform doesn't catch, such as a failed writeRecord.
   */
  protected override recover(): boolean {
    return false;
  }
}

KLOR.Package("com.tarvonel.client.offline.sal.model.dpxdelivery.operations").Class("EditAttachment", EditAttachment);
