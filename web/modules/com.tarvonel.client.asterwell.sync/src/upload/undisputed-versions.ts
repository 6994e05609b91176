import type { StoredRecord } from "#modules/com.tarvonel.client.asterwell.offline.model/src/records";
import { caching } from "#modules/com.tarvonel.client.asterwell.offline.model/src/utils/own-cache";
import { toStoredValues } from "#modules/com.tarvonel.client.offline.sal.model/src/sqlschema";
import { execQuery } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";
import { conditionsFor } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query-literal";
import { merge } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/merge";
import { UNSENT_IDS } from "../own-tables.ts";
import type { SyncRun } from "../sync-run.ts";
import { sentObjects, type WaitingChange } from "./waiting-changes.ts";

const SENT_VALUES = "SentValues.";

/**
 * What the org may have from now on. The technician may go on typing before the answer arrives, or it gets lost: then the
 * org's version is neither what he had found nor what he has now.
 */
export function rememberSent(record: StoredRecord, changedAt: string): string {
  return caching(`${SENT_VALUES}${record.Id}.${changedAt}`, JSON.stringify(record));
}

export const forgetSent = `DELETE FROM ClientCache WHERE Key LIKE '${SENT_VALUES}%'
  AND NOT EXISTS (SELECT 1 FROM (${UNSENT_IDS}) AS unsent WHERE Key LIKE '${SENT_VALUES}' || unsent.Id || '%')`;

async function readSent(): Promise<StoredRecord[]> {
  const rows = await execQuery<{ Value: string }>({
    query: `SELECT Value FROM ClientCache WHERE Key LIKE '${SENT_VALUES}%'`,
  });
  return rows.map(({ Value }) => JSON.parse(Value));
}

/**
 * Others change the same records: the office, or the technician himself in the application beside the explorer. Their versions are
 * nothing to argue about, unless they have other values in the very fields that are waiting.
 */
export async function findUndisputedVersions(
  sync: SyncRun,
  waiting: readonly WaitingChange[],
): Promise<Map<string, StoredRecord>> {
  const versions = new Map<string, StoredRecord>();
  if (waiting.length === 0) return versions;
  const sent = await readSent();
  for (const objectName of sentObjects()) {
    const changes = waiting.filter((change) => change.objectName === objectName && change.edits);
    const fields = new Set(changes.flatMap(({ edits }) => Object.keys(edits!.base)));
    const ids = changes.map(({ Id }) => Id);
    for (const condition of conditionsFor("Id", ids)) {
      const query = `SELECT ${["Id", "LastModifiedDate", ...fields]} FROM ${objectName} WHERE ${condition}`;
      for (const version of toStoredValues(objectName, await sync.http.findAllowed<StoredRecord>(query))) {
        const { edits } = changes.find(({ Id }) => Id === version.Id)!;
        const gone = toStoredValues(
          objectName,
          sent.filter(({ Id }) => Id === version.Id),
        ).map((mine) => ({ base: {}, mine, isOnItsWay: true }));
        const { disputed } = merge([...gone, edits!], version);
        if (disputed.length === 0) versions.set(version.Id, version);
      }
    }
  }
  return versions;
}
