/** Operations for the tools: package "com.tarvonel.client.offline.sal.model.toolspages.operations". */

import { KLOR } from "#lib/utils";
import { sql } from "#lib/utils/sql";
import { type Ask, Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import { READ_TEXT } from "./dpxopdocdeliveryutils/document-drafts.ts";
import { IS_UNBOUND } from "./dpxopdocdeliveryutils/signatures.ts";
import { getConsole } from "./utils/colleagues.ts";
import { DRAFT } from "./utils/draft.ts";
import { execQuery } from "./utils/query.ts";
import { selectFrom } from "./utils/statements.ts";
import { readUnsentInExplorer } from "./utils/sync-data/explorer-copies.ts";
import { UNSENT_IDS_OF_APPLICATION } from "./utils/sync-data/unsent-work.ts";

/** Stores how the technician wants a conflict to be resolved. The next data sync then resolves it. */
export class UpdateConflict extends Operation<"TOOLSPAGES.UPDATE_CONFLICT"> {
  protected override async perform({ action, record }: Ask<"TOOLSPAGES.UPDATE_CONFLICT">): Promise<boolean | null> {
    // a sync may have raised another question about the record while the technician was deciding
    const { local_id, Id, error_type } = record;
    const isMeant = sql`CAST(local_id AS TEXT) = ${String(local_id)} AND Id = ${Id}
      AND error_type IS coalesce(${error_type}, error_type)`;
    try {
      if (await isOnItsWay(Id)) return null; // the server is already getting an earlier decision
      await execQuery({
        query: sql`UPDATE ClientSyncConflict SET override_flag = ${action} WHERE ${isMeant}`,
      });
      // a sync may have removed the conflict in the meantime
      return (await execQuery({ query: sql`SELECT Id FROM ClientSyncConflict WHERE ${isMeant}` })).length > 0 || null;
    } catch {
      return false;
    }
  }
}

async function isOnItsWay(Id: string): Promise<boolean> {
  // without a running sync, nothing is on its way: "sent" is left over from a request that was never answered
  if (!getConsole()?.getSyncImpl?.()?.isSuccessiveSyncEnabled()) return false;
  return (await execQuery({ query: selectFrom("ClientSyncLog", { Id, sent: "true" }) })).length > 0;
}

/** Counts the finished documents that haven't been uploaded yet. */
export class GetOutputDocsCount extends Operation<"TOOLSPAGES.GET_OUTPUT_DOCS_COUNT"> {
  protected override async perform(): Promise<number> {
    const query = KLOR.getClient().isLaptop()
      ? sql`SELECT Id FROM SFAttachments WHERE Id LIKE 'local\\_%' ESCAPE '\\'`
      : sql`SELECT Id FROM QuillsheetHTML`;
    try {
      return (await execQuery({ query })).length;
    } catch {
      return 0;
    }
  }
}

/**
 * Selects unsent work that isn't among the logged changes: documents that have been signed or finished but that the
 * server doesn't have yet, and unsaved input. A document that was only open when the device went off doesn't count.
 */
const OTHER_WORK = sql`SELECT record_id FROM QuillsheetHTML
  UNION SELECT record_id FROM QuillsheetSignature WHERE ${IS_UNBOUND}
  UNION SELECT key FROM ClientCache WHERE key LIKE ${`${DRAFT}%`}
    AND key NOT LIKE ${`${DRAFT}${READ_TEXT}%`}`;

/** Counts the records with work that the server doesn't have yet. */
export class CountUnsentRecords extends Operation<"TOOLSPAGES.COUNT_UNSENT_RECORDS"> {
  protected override async perform(): Promise<number | null> {
    try {
      return (await execQuery({ query: sql`${UNSENT_IDS_OF_APPLICATION} UNION ${OTHER_WORK}` })).length;
    } catch {
      return null;
    }
  }
}

/** The objects of the records that a laptop's explorer has changed and not sent yet, one for each record. */
export class GetObjectsUnsentInExplorer extends Operation<"TOOLSPAGES.GET_OBJECTS_UNSENT_IN_EXPLORER"> {
  protected override async perform(): Promise<string[]> {
    return readUnsentInExplorer();
  }
}

/** Whether the technician's profile shows the key that other programs need to read the data. Only on laptops. */
export class AllowApiAccess extends Operation<"TOOLSPAGES.ALLOW_API_ACCESS"> {
  protected override async perform(): Promise<unknown> {
    if (!KLOR.getClient().isLaptop()) return false;
    const query = sql`SELECT value AS api_key FROM MobileDeviceSettings WHERE setting_id = 'Allow API Access'`;
    try {
      const [setting] = await execQuery<{ api_key: unknown }>({ query });
      return setting ? setting.api_key : false;
    } catch {
      return false;
    }
  }
}

const operations = KLOR.Package("com.tarvonel.client.offline.sal.model.toolspages.operations");
operations.Class("UpdateConflict", UpdateConflict);
operations.Class("GetOutputDocsCount", GetOutputDocsCount);
operations.Class("CountUnsentRecords", CountUnsentRecords);
operations.Class("GetObjectsUnsentInExplorer", GetObjectsUnsentInExplorer);
operations.Class("AllowApiAccess", AllowApiAccess);
