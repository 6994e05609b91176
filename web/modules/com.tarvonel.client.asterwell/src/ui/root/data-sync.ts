import { foreignIds } from "#modules/com.tarvonel.client.asterwell.offline.model/src/edits/noted-edits";
import { FERRODESK } from "#modules/com.tarvonel.client.asterwell.offline.model/src/ferrodesk";
import { isOpen } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice/other-application";
import type { UnsentReasons } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/awaited-records";
import { APPLICATION_CLOSED } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/notices";
import type { Syncs } from "./syncs.ts";

/** Milliseconds that Ferrodesk has to send its new records. */
const PATIENCE = 30_000;

/** Starts a data sync. If the explorer's changes refer to new records of Ferrodesk, Ferrodesk has to send these first. */
export class DataSync {
  #waiting?: ReturnType<typeof setTimeout>;
  /** Whether the latest sync has started by itself. */
  isAutomatic = false;

  constructor(private readonly syncs: Pick<Syncs, "startSync" | "invokeFDSync">) {}

  /** Starts the sync, or first asks Ferrodesk to send its new records. */
  async start(isAutomatic = false): Promise<void> {
    this.isAutomatic = isAutomatic;
    clearTimeout(this.#waiting);
    this.#waiting = undefined;
    const missing = await foreignIds().catch(() => []); // if the query fails, the sync reports the problem
    // nobody expects a window that opens by itself, so these changes wait until somebody asks for the sync
    const canAsk = missing.length > 0 && (!isAutomatic || (await isOpen(FERRODESK).catch(() => false)));
    if (!canAsk) return this.syncs.startSync("incremental", { isAutomatic });
    this.#waiting = setTimeout(() => this.goOn(), PATIENCE);
    if (await this.syncs.invokeFDSync(missing)) return;
    this.goOn(false, Object.fromEntries(missing.map((id) => [id, APPLICATION_CLOSED])));
  }

  /**
   * Starts the sync that is waiting for Ferrodesk's new records, whether they have been sent or not: changes that refer to
   * missing ones are held back. If the answer comes too late, another sync is started, but only if the answer `brings` new
   * records.
   */
  goOn(brings = false, awaited?: UnsentReasons): void {
    if (this.#waiting === undefined && !brings) return;
    clearTimeout(this.#waiting);
    this.#waiting = undefined;
    this.syncs.startSync("incremental", { isAutomatic: this.isAutomatic, awaited });
  }
}
