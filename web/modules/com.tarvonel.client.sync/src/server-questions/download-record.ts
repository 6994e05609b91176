import { KLOR, type Outcome } from "#lib/utils";
import { sql, sqlName } from "#lib/utils/sql";
import { deleteFrom, update } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import type { ServerReply } from "../api.ts";
import { wholeOwners } from "../download/belonging-records.ts";
import type { SyncRecord } from "../sync-step/described-records.ts";
import { SyncEventCollection } from "../sync-step/sync-event-collection.ts";
import { SyncStep } from "../sync-step.ts";
import { PENDING_IDS } from "../utils/pending-work.ts";
import { RequestBase } from "../utils/request-base.ts";
import { askDevice, askServer } from "../utils/requests.ts";
import { takeLostLines } from "./lost-lines.ts";
import { fetchOwnLines } from "./own-lines.ts";
import type { Question } from "./plugin-methods.ts";
import { questionFor, readServerRecord, type ServerRecord, storeServerRecord } from "./server-record.ts";

const NOT_THERE =
  "This item is either missing, damaged, or you do not have permission to download it. " +
  "Try refreshing the search to make sure you have the latest information";

export interface WantedRecord {
  recordId: string;
  objectName: string;
}

/** Downloaded records of one object, each with the version that the device had before. */
export interface DownloadedRecords {
  name: string;
  records: Record<string, { new: SyncRecord; old?: SyncRecord }>;
}

export interface DownloadQuestion extends Question<WantedRecord> {
  /** Reject it to cancel the download. If the reason is a function, it is told whether everything is as it was before. */
  dodDefer?: Outcome;
}

/** Downloads a record that only the server has. The download can be cancelled, even after it has ended. */
export class DownloadOnDemand extends RequestBase<DownloadedRecords> {
  #isCancelled = false;
  /** The stored records. Set once all of them are stored. */
  #stored?: DownloadedRecords[];

  trigger({ recordId, objectName }: WantedRecord, cancellation?: Outcome) {
    cancellation?.fail((tell?: unknown) => void this._cancelDownload(tell as Told | undefined));
    return this.answerWith(async () => {
      const found = await this.#fetch(recordId, objectName);
      if (!found.parent && !this.#isCancelled) throw NOT_THERE;
      const groups = await this.#withOldRows(found);
      if (this.#isCancelled) return new Promise<never>(() => {}); // nobody is waiting for an answer any more
      const state = {};
      const run = new SyncEventCollection({ dispatchEvent: () => undefined }, { state, sideRun: { pause: () => {} } });
      const step = new SyncStep({}, "DownloadOnDemand", run);
      await storeServerRecord(step, found).catch(() => step._fail());
      if ("FAILED" in state) throw "The record could not be stored";
      await takeLostLines(step, { recordId, objectName }, found);
      this.#stored = groups;
      if (this.#isCancelled) {
        await this.#rollBack();
        return new Promise<never>(() => {});
      }
      return groups[0];
    });
  }

  /**
   * Fetches a record with its lines. If an order or a case has other orders or cases as lines, these bring their own lines,
   * too: without them they would save a sum of zero.
   */
  async #fetch(recordId: string, objectName: string, known = new Set([recordId])): Promise<ServerRecord> {
    const data = { ...questionFor(recordId, objectName), value: this.getClientId() };
    const found = readServerRecord(await askServer<ServerReply>({ methodName: "DataSyncRequest", data }));
    found.lines.push(...(await fetchOwnLines(recordId, objectName)));
    const whole = wholeOwners();
    const owners = whole.includes(objectName) ? found.lines.filter(({ name }) => whole.includes(name)) : [];
    const listed = owners.flatMap(({ name, records }) => records.map(({ Id }) => ({ name, id: String(Id) })));
    const unknown = listed.filter(({ id }) => !known.has(id));
    for (const { id } of unknown) known.add(id);
    const others = await Promise.all(unknown.map(({ name, id }) => this.#fetch(id, name, known)));
    found.lines.unshift(...others.flatMap(({ lines }) => lines));
    found.prices.push(...others.flatMap(({ prices }) => prices));
    return found;
  }

  /** Undoes what has been stored, except records that the technician has worked on since. */
  async _cancelDownload(tell?: Told): Promise<void> {
    this.#isCancelled = true;
    if (!this.#stored) return;
    const success = await this.#rollBack();
    if (typeof tell === "function") tell({ success });
  }

  async #withOldRows({ parent, lines, prices }: ServerRecord): Promise<DownloadedRecords[]> {
    const groups = [parent, ...lines, ...prices].flatMap((group) => group ?? []);
    return Promise.all(
      groups.map(async ({ name, records }) => {
        const ids = records.map(({ Id }) => String(Id));
        const query = sql`SELECT * FROM ${sqlName(name)} WHERE Id IN (${ids})`;
        const rows = await askDevice<SyncRecord[]>({ query });
        const old = new Map(rows.map((row) => [row["Id"], row]));
        return {
          name,
          records: Object.fromEntries(
            records.map((record) => [String(record["Id"]), { new: record, old: old.get(record["Id"]) }]),
          ),
        };
      }),
    );
  }

  async #rollBack(): Promise<boolean> {
    const queryArray = this.#stored!.flatMap(({ name, records }) => {
      const entries = Object.entries(records);
      const added = entries.filter(([, { old }]) => !old).map(([id]) => id);
      const isUntouched = sql`Id NOT IN (${PENDING_IDS})`;
      return [
        deleteFrom<string>(name, { Id: added }, isUntouched),
        ...entries.flatMap(([Id, { old }]) =>
          old ? update<string>(name, old as Record<string, string>, { Id }, isUntouched) : [],
        ),
        deleteFrom<string>("ClientDataOnDemand", { Id: entries.map(([id]) => id) }),
      ];
    });
    this.#stored = undefined;
    return askDevice({ queryArray, doRollBack: true }).then(
      () => true,
      () => false,
    );
  }
}

type Told = (outcome: { success: boolean }) => void;

KLOR.Package("com.tarvonel.client.sync.syncserviceplugin").Class("DownloadOnDemand", DownloadOnDemand);
