/**
 * Ferrodesk: the application with the work orders, which a laptop runs beside a stand-alone explorer. It has its own database.
 * Some names shorten it to FD or QDL. Tablets and phones have no Ferrodesk: there, the explorer runs in the application's
 * window (`host.ts`).
 */
import { KLOR } from "#lib/utils";
import { joined, sql, sqlName } from "#lib/utils/sql";
import type { DataAccess } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice/laptop-requests";
import {
  changeThere,
  isInstalled,
  readThere,
} from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice/other-application";
import type { FieldValues } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";

/** The container's name for it. */
export const FERRODESK = "Ferrodesk";

/** Changes records in Ferrodesk's database. */
export function changeInFerrodesk(changes: readonly DataAccess[]): Promise<void> {
  return changeThere(FERRODESK, changes);
}

/**
 * Reads the Ferrodesk records whose field `filled` has a value. Returns none on a device without Ferrodesk, and fails if
 * Ferrodesk can't be asked.
 */
export function readFromFerrodesk(
  objectName: string,
  names: string[],
  filled: string,
): Promise<Record<string, string>[]> {
  const fields = names.map((name) => ({ name, type: "text" }));
  return readThere(FERRODESK, { objectName, fields, criteria: [{ name: filled, operator: "!=", value: "" }] });
}

/** A record's changes that Ferrodesk hasn't sent yet, or to which it has no answer. */
interface WaitingThere {
  /** The latest values. */
  mine: FieldValues;
  /** All values that the org may have without anybody else's doing. */
  known: FieldValues[];
}

/** Ferrodesk's changes by the ids of the records. Empty if Ferrodesk can't be asked. */
export async function readWaitingInFerrodesk(): Promise<Map<string, WaitingThere>> {
  const asked = sql`SELECT Id FROM ClientSyncConflict WHERE error_type = 'conflict'`;
  // what Ferrodesk saves during a sync is in the second log, and is later
  const logs = ["ClientSyncLog", "ClientSuccSyncLog"].map(
    (log, turn) => sql`SELECT Id, old_values, new_values, Id IN (${asked}) AS asked, ${turn} AS turn
      FROM ${sqlName(log)} WHERE operation = 'update' AND new_values <> ''`,
  );
  const query = String(sql`${joined(logs, " UNION ALL ")} ORDER BY turn`);
  const waiting = new Map<string, WaitingThere>();
  for (const { Id = "", old_values, new_values, asked } of await readThere(FERRODESK, { query }).catch(() => [])) {
    const before = KLOR.toObject<FieldValues>(old_values || "{}");
    const mine = KLOR.toObject<FieldValues>(new_values!);
    // while Ferrodesk asks about others' changes, its own start from these
    const known = asked === "1" ? [mine] : [before, mine];
    const earlier = waiting.get(Id);
    waiting.set(Id, { mine: { ...earlier?.mine, ...mine }, known: [...(earlier?.known ?? []), ...known] });
  }
  return waiting;
}

export async function isFerrodeskThere(): Promise<boolean> {
  try {
    return await isInstalled(FERRODESK);
  } catch {
    return false;
  }
}
