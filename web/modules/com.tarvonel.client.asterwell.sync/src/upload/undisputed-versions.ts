import type { StoredRecord } from "#modules/com.tarvonel.client.asterwell.offline.model/src/records";
import { toStoredValues } from "#modules/com.tarvonel.client.offline.sal.model/src/sqlschema";
import { conditionsFor } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query-literal";
import { merge } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/merge";
import type { SyncRun } from "../sync-run.ts";
import { readSent } from "./sent-values.ts";
import { sentObjects, type WaitingChange } from "./waiting-changes.ts";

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
        const gone = (sent.get(version.Id) ?? []).map((mine) => ({ base: {}, mine, isOnItsWay: true }));
        const { disputed } = merge([...gone, edits!], version);
        if (disputed.length === 0) versions.set(version.Id, version);
      }
    }
  }
  return versions;
}
