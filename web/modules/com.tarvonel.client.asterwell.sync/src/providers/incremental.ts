import { KLOR } from "#lib/utils";
import { joined, type Sql, sql, sqlName } from "#lib/utils/sql";
import { readCached } from "#modules/com.tarvonel.client.asterwell.offline.model/src/edits/own-cache";
import { markingPending } from "#modules/com.tarvonel.client.asterwell.offline.model/src/edits/own-log";
import { SyncData } from "#modules/com.tarvonel.client.asterwell.offline.model/src/edits/sync-data";
import {
  changeInFerrodesk,
  readFromFerrodesk,
  readWaitingInFerrodesk,
} from "#modules/com.tarvonel.client.asterwell.offline.model/src/ferrodesk";
import { columnOf, type StoredRecord, tableOf } from "#modules/com.tarvonel.client.asterwell.offline.model/src/records";
import { explorerSync, type SyncState } from "#modules/com.tarvonel.client.asterwell.offline.model/src/sync-service";
import { updateOf } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice/other-application";
import { groupsOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/groups";
import { execQuery } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";
import { conditionsFor } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query-literal";
import { selectFrom } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { reasonsFor } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/awaited-records";
import {
  type GivenUpMove,
  notingGivenUp,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/moved-machines";
import { isAllDue } from "../all-due.ts";
import { download, finish } from "../downloads.ts";
import { readServerIds, UNSENT_IDS_OF_EXPLORER } from "../own-tables.ts";
import { tellOfAwaited } from "../upload/awaited-records.ts";
import { sendChanges } from "../upload/changes.ts";
import { tellOfClosedFields } from "../upload/closed-fields.ts";
import { discardRecords, removeDeleted, takeDeletions } from "../upload/deletions.ts";
import { readGivenUp } from "../upload/given-up.ts";
import { bringPartsAlong, readGivenUpMoves } from "../upload/moved-machines.ts";
import { readSentEarlier, sendNewRecords } from "../upload/new-records.ts";
import { sentObjects } from "../upload/waiting-changes.ts";
import { SyncProvider } from "./sync-provider.ts";

/** Sends the technician's changes, and downloads everybody else's. */
export class IncrementalSyncProvider extends SyncProvider {
  protected readonly messages = {
    beforerun: "Syncing",
    success: "Success: Incremental data sync finished successfully",
  };

  #givenUp: GivenUpMove[] = [];

  protected async perform(): Promise<void> {
    const { sync } = this;
    const lastSync = await readLastSync();
    // the org's timestamps are only exact to the second
    sync.lastDataSyncTime = new Date(Date.parse(lastSync) - 1000).toISOString();
    await sync.readDescribes();
    const before = await topmostMachines();
    await SyncData.reviewIncomplete(); // the missing value may have been typed in Ferrodesk
    await discardRecords(sync);
    await sendNewRecords(sync);
    await takeDeletions(sync, lastSync);
    await tellOfClosedFields(sync);
    await sendChanges(sync);
    await tellOfAwaited(sync);
    if (await isAllDue()) sync.lastDataSyncTime = new Date(0).toISOString();
    sync.IBs = [...new Set([...before, ...(await topmostMachines())])];
    const providers = await download(sync, () => this.#restore());
    this.#givenUp = await readGivenUpMoves(sync.givenUp);
    await finish(sync, [...providers, this]);
    const haveFollowed = await bringPartsAlong();
    await this.#showRestored();
    if (sync.givenUp.length > 0) await SyncData.reviewIncomplete(); // the org's version may have the missing value
    if (haveFollowed || sync.givenUp.length > 0) await sendChanges(sync);
    await this.#noteUpdated();
  }

  override cleanup(): Sql[] {
    return [...this.#givenUp.flatMap(notingGivenUp), markingPending()];
  }

  /**
   * Writes the restored records into Ferrodesk, too. It has the technician's version, and its own syncs have skipped the org's.
   * What was typed there and still waits stays, unless it has just been given up.
   */
  async #showRestored(): Promise<void> {
    const { givenUp, takenBack } = this.sync;
    const ids = [...givenUp, ...takenBack].map(({ Id }) => Id);
    if (ids.length === 0) return;
    const waiting = await readWaitingInFerrodesk();
    const isRestored = (Id: string, name: string) =>
      name === "Id" ||
      !(name in (waiting.get(Id)?.mine ?? {})) ||
      givenUp.some((each) => each.Id === Id && name in each.before);
    const restored = sentObjects().map(async (objectName) => {
      const fields = this.sync.describe(objectName).fields.map(({ name }) => sqlName(name));
      const query = sql`SELECT ${fields} FROM ${sqlName(objectName)} WHERE Id IN (${ids})`;
      return (await execQuery<StoredRecord>({ query })).map((record) => {
        const values = Object.entries(record).filter(([name]) => isRestored(record.Id, name));
        return updateOf(objectName, Object.fromEntries(values));
      });
    });
    await changeInFerrodesk((await Promise.all(restored)).flat());
  }

  /**
   * Notes which records now match the org's, so that Ferrodesk may unlock them. This includes records still locked after an
   * earlier run that lost its power, but none with unsent changes.
   */
  async #noteUpdated(): Promise<void> {
    const locked = await readFromFerrodesk("InstallBaseLock", ["Id", "Object_Name"], "Id").catch(() => []);
    const unsent = new Set((await execQuery<{ Id: string }>({ query: UNSENT_IDS_OF_EXPLORER })).map(({ Id }) => Id));
    const { inserted, updated } = this.sync.state;
    for (const objectName of new Set([...Object.keys(inserted), ...sentObjects()])) {
      const held = locked.flatMap(({ Id, Object_Name }) => (Object_Name === objectName && Id ? Id : []));
      updated[objectName] = [...new Set([...(inserted[objectName] ?? []), ...held])].filter((id) => !unsent.has(id));
    }
  }

  /** Sends the requested new records, and those that they refer to. */
  async putInsertRequested(recordIds: readonly string[]): Promise<void> {
    const { state } = this.sync;
    await this.sync.readDescribes();
    state.insertRecordsMap.push(...(await readSentEarlier(recordIds)));
    if (recordIds.length > 0) await sendNewRecords(this.sync, recordIds);
    const unsent = () => recordIds.filter((id) => !state.insertRecordsMap.some(({ localId }) => localId === id));
    state.insertRecordsMap.push(...(await findDiscarded(unsent())));
    state.unsent = await reasonsFor(unsent(), "Message");
    const msg = "Success: Incremental data sync finished successfully for requested records";
    explorerSync().notify({ type: "success", msg });
  }

  /**
   * Fetches the org's version of records if the technician prefers it, or has taken their changes back. Records that are given up
   * and that the org no longer has are removed.
   */
  async #restore(): Promise<void> {
    for (const [objectName, changes] of groupsOf(this.sync.takenBack, (change) => change.objectName)) {
      const ids = changes.map(({ Id }) => Id);
      await this.downloadByIds(objectName, ids);
    }
    const query = selectFrom<string>("ClientSyncConflict", { Action: "SERVER_OVERRIDE" });
    const rows = await execQuery<{ Id: string; ObjectName: string }>({ query });
    for (const [objectName, conflicts] of groupsOf(rows, ({ ObjectName }) => ObjectName)) {
      const ids = conflicts.map(({ Id }) => Id);
      const found = await this.download(objectName, conditionsFor("Id", ids));
      this.sync.givenUp.push(...(await readGivenUp(this.sync, found)));
      const gone = ids.filter((id) => !found.includes(id));
      await removeDeleted(this.sync, objectName, gone);
    }
  }
}

async function readLastSync(): Promise<string> {
  const time = await readCached("LastDataSyncTime");
  if (!time) throw new Error("The device has never got its first data");
  return time;
}

/**
 * Records that are gone from the device and so will never be sent. An empty `remoteId` tells the caller to clear its references
 * to them.
 */
async function findDiscarded(recordIds: readonly string[]): Promise<SyncState["insertRecordsMap"]> {
  const stored = sentObjects().map((name) => {
    return sql`SELECT Id FROM ${sqlName(name)} WHERE Id IN (${recordIds})`;
  });
  const here = await execQuery<{ Id: string }>({ query: joined(stored, " UNION ALL ") });
  const discarded = recordIds.filter((id) => !here.some(({ Id }) => Id === id));
  return discarded.map((localId) => ({ localId, remoteId: "" }));
}

/**
 * The topmost machines, by which the org finds all parts. Edited machines are included, since they may be parts here but not in
 * the org.
 */
function topmostMachines(): Promise<string[]> {
  const [machines, top] = [tableOf("IB"), columnOf("Top_Level__c")];
  return readServerIds(sql`SELECT Id FROM ${machines}
    WHERE COALESCE(${top}, '') = '' OR Id IN (SELECT ${top} FROM ${machines}) OR Id IN (${UNSENT_IDS_OF_EXPLORER})`);
}

KLOR.Package("com.tarvonel.client.asterwell.sync.service.impl").Class(
  "IncrementalSyncProvider",
  IncrementalSyncProvider,
);
