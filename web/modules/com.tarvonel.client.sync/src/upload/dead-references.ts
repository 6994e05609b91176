import { sqlLiteral } from "#lib/utils/sql-literal";
import { isAlsoMadeElsewhere } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/dependent-records";
import { sqlName } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { NEEDED } from "./forget-records.ts";
import type { ReferenceMap } from "./local-references.ts";
import { renamingInValues } from "./remote-ids.ts";
import type { SyncDataEvent } from "./sync-data-event.ts";

/** What refers to a new record that is deleted by now goes without it: the server would refuse it for good. */
export async function emptyDeadReferences(step: SyncDataEvent, references: ReferenceMap): Promise<void> {
  const ids = Object.keys(references);
  const dead: string[] = [];
  for (const prefix of new Set(ids.map((id) => id.slice(0, 3)))) {
    const object = await step._describeObjectByKeyPrefix(prefix);
    if (!object || isAlsoMadeElsewhere(object.name)) continue;
    const own = JSON.stringify(ids.filter((id) => id.startsWith(prefix)));
    const rows = await step._initSQLServiceRequest<{ id: string }>({
      query: `SELECT value AS id FROM json_each(${sqlLiteral(own)})
        WHERE value NOT IN (SELECT Id FROM ${sqlName(object.name)}) AND coalesce(value IN (${NEEDED}), 0) = 0`,
    });
    dead.push(...rows.map(({ id }) => id));
  }
  if (dead.length === 0) return;
  await step._updateUnsyncableRecords(Object.fromEntries(dead.map((id) => [id, ""])), references);
  const queryArray = dead.flatMap((localId) => renamingInValues({ localId, serverId: "" }));
  await step._initSQLServiceRequest({ queryArray, doRollBack: true });
}
