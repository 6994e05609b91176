import { DatetimeUtil } from "#lib/datetimeutils";
import { KLOR } from "#lib/utils";
import { sql } from "#lib/utils/sql";
import { Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import { execQuery } from "../utils/query.ts";

export interface SyncStatus {
  /** When the last sync of this type ran. A blank if none has run, and "-" if that can't be read. */
  statusTime: Date | string;
  statusToUpdate: string;
}

declare module "#modules/com.tarvonel.client.mvc/src/api" {
  interface Requests {
    "SYNC.GET_SYNC_STATUS": { ask: { syncType: string }; answer: SyncStatus };
  }
}

/** Returns when the last sync of a type ran, and how it ended. */
export class GetSyncStatus extends Operation<"SYNC.GET_SYNC_STATUS"> {
  protected override async perform({ syncType }: { syncType: string }): Promise<SyncStatus> {
    const [timeKey, statusKey] = [`LAST_SYNC_TIME.${syncType}`, `SYNC_STATUS.${syncType}`] as const;
    const query = sql`SELECT key, value FROM ClientCache
      WHERE key IN (${[timeKey, statusKey]}) AND value IS NOT NULL`;
    try {
      const rows = await execQuery<{ key: string; value: string }>({ query });
      const stored = new Map(rows.map(({ key, value }) => [key, value]));
      const time = stored.get(timeKey);
      return { statusTime: time ? DatetimeUtil.parseGMTDate(time) : " ", statusToUpdate: stored.get(statusKey) ?? " " };
    } catch {
      return { statusTime: "-", statusToUpdate: "-" };
    }
  }
}

KLOR.Package("com.tarvonel.client.offline.sal.model.sync.operations").Class("GetSyncStatus", GetSyncStatus);
