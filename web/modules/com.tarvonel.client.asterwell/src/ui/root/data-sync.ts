import { objectOf } from "#modules/com.tarvonel.client.asterwell.offline.model/src/records";
import { execQuery } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";
import {
  APPLICATION_CLOSED,
  type UnsentReasons,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/awaited-records";
import type { Syncs } from "./syncs.ts";

/** How long Ferrodesk has to send its new records. */
const PATIENCE = 30_000;

/** Starts a data sync, once Ferrodesk has sent those of its new records to which the explorer's changes refer. */
export class DataSync {
  #waiting?: ReturnType<typeof setTimeout>;

  constructor(private readonly syncs: Pick<Syncs, "startSync" | "invokeFDSync">) {}

  /** Runs again when Ferrodesk has sent some. */
  async start(): Promise<void> {
    clearTimeout(this.#waiting);
    this.#waiting = undefined;
    const missing = await foreignIds().catch(() => []); // the sync says what is wrong
    if (missing.length === 0) return this.syncs.startSync("incremental");
    this.#waiting = setTimeout(() => this.goOn(), PATIENCE);
    if (await this.syncs.invokeFDSync(missing)) return;
    this.goOn(false, Object.fromEntries(missing.map((id) => [id, APPLICATION_CLOSED])));
  }

  /**
   * Starts the sync that waits for Ferrodesk's new records, with or without them: it holds back what refers to missing ones. An
   * answer may come when the sync has begun without it. Then another one is worth its time if the answer `brings` something.
   */
  goOn(brings = false, awaited?: UnsentReasons): void {
    if (this.#waiting === undefined && !brings) return;
    clearTimeout(this.#waiting);
    this.#waiting = undefined;
    this.syncs.startSync("incremental", { awaited });
  }
}

/** The new records to which the explorer's refer, and which are not the explorer's own. */
async function foreignIds(): Promise<string[]> {
  const tables = ["Product2", ...(["ACCOUNT", "LOCATION", "SUBLOCATION", "IB"] as const).map(objectOf)];
  const own = tables.map((table) => `SELECT Id FROM ${table}`).join(" UNION ALL ");
  const query = `SELECT local_id FROM SyncDependentLog WHERE local_id NOT IN (${own}) ORDER BY rowid`;
  const rows = await execQuery<{ local_id: string }>({ query });
  return rows.map((row) => row.local_id);
}
