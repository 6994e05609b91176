import type { StoredRecord } from "#modules/com.tarvonel.client.asterwell.offline.model/src/records";
import { toStoredValues } from "#modules/com.tarvonel.client.offline.sal.model/src/sqlschema";
import { wordsIn } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/compare-rows";
import { conditionsFor } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query-literal";
import type { SyncRun } from "../sync-run.ts";
import { sentObjects, type WaitingChange } from "./waiting-changes.ts";

/**
 * The technician also changes records in the application beside the explorer, or on a phone. These versions of the org are
 * nothing to argue about, unless they have other values in the very fields that are waiting.
 */
export async function findOwnVersions(
  sync: SyncRun,
  waiting: readonly WaitingChange[],
): Promise<Map<string, StoredRecord>> {
  const versions = new Map<string, StoredRecord>();
  if (waiting.length === 0) return versions;
  const { UserId } = await sync.getServerUser();
  for (const objectName of sentObjects()) {
    const changes = waiting.filter((change) => change.objectName === objectName && change.before);
    const fields = new Set(changes.flatMap(({ before }) => Object.keys(before!)));
    const ids = changes.map(({ Id }) => Id);
    for (const condition of conditionsFor("Id", ids)) {
      const query = `SELECT ${["Id", "LastModifiedDate", ...fields]} FROM ${objectName}
        WHERE ${condition} AND LastModifiedById = '${UserId}'`;
      for (const version of toStoredValues(objectName, await sync.http.findAllowed<StoredRecord>(query))) {
        const { before, record } = changes.find(({ Id }) => Id === version.Id)!;
        const isKnown = ([name, value]: [string, unknown]) =>
          [value, record[name]].some((known) => wordsIn(known) === wordsIn(version[name]));
        if (Object.entries(before!).every(isKnown)) versions.set(version.Id, version);
      }
    }
  }
  return versions;
}
