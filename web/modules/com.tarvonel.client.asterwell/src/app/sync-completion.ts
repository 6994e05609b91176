/** What a stand-alone explorer's screens do when a sync ends. */
import type { Event } from "#lib/api";
import { withFallback } from "#lib/utils";
import { ask } from "#modules/com.tarvonel.client.asterwell.offline.model/src/event-bus";
import type { SyncConflict } from "#modules/com.tarvonel.client.asterwell.offline.model/src/requests";
import {
  explorerSync,
  type SyncState,
  type SyncStatus,
} from "#modules/com.tarvonel.client.asterwell.offline.model/src/sync-service";
import type { Application } from "./application.ts";
import { isFilled } from "./first-screen.ts";

export function followSyncs(application: Application): void {
  const questions = new Questions(application);
  explorerSync().bind("SYNC.STATUS", ({ data }: Event<SyncStatus>) => void follow(application, data!, questions));
}

/** After a sync that the technician hasn't asked for, they only see questions that are new. */
class Questions {
  #known = new Set<string>();

  constructor(private readonly application: Application) {}

  async show(conflicts: readonly SyncConflict[], isAutomatic = false): Promise<void> {
    const found = conflicts.map(({ Id, Message }) => `${Id} ${Message}`);
    // The message is part of the key, so a known record with a different message is news again. If
    // "a1 Locked" is known, an automatic sync that finds only "a1 Locked" shows nothing, but "a1
    // Missing field" opens the screen.
    const isNews = found.some((each) => !this.#known.has(each));
    // Replaced and not extended, so a conflict that was gone for one sync counts as new when it
    // returns.
    this.#known = new Set(found);
    if (isNews || (found.length > 0 && !isAutomatic))
      await this.application.getRootContainer().conflict!.showAfterWork();
  }
}

async function follow(application: Application, status: SyncStatus, questions: Questions): Promise<void> {
  const { type, syncType, state, isAutomatic } = status;
  if (type !== "complete" && type !== "canceled") return;
  const root = application.getRootContainer();
  if (syncType !== "incremental" && syncType !== "insert_local_records") {
    // Without a finished initial sync there is no tree to go home to, so the technician returns to
    // the sync screen.
    if (type === "canceled" && !(await isFilled())) root.setActiveItem(root.findandget!);
    else root.handleHome({ type: "sync_complete", params: status });
    return;
  }
  application.hideDataLoading();
  // Without a state there is nothing to look up, and a failed read counts as no conflicts, so that
  // Ferrodesk still gets its answer below.
  const conflicts = state ? await withFallback(ask("ASTERWELL.GET_SYNC_CONFLICTS"), () => []) : [];
  if (syncType === "insert_local_records") root.invokeFDWithResponse(answerFor(state, conflicts));
  else if (state) {
    const recordIds = Object.values(state.updated).flat();
    withFallback(ask("ASTERWELL.EXECUTE_API", { method: "CLEARLOCKS", recordIds }), () => undefined);
  }
  // Comes last, so that neither the answer to Ferrodesk nor the release of the locks waits for the
  // technician.
  if (state) await questions.show(conflicts, isAutomatic);
}

/** The answer to Ferrodesk's request to send some new records: their ids in the org, or why they have none. */
function answerFor(state: SyncState | undefined, conflicts: readonly SyncConflict[]): object {
  const insertRecordsMap = Object.fromEntries(
    (state?.insertRecordsMap ?? []).map(({ localId, remoteId }) => [localId, remoteId]),
  );
  // Conflicts of records outside this sync are passed over, since they don't explain why it
  // failed.
  const refused = conflicts.find(({ Id }) => state?.conflicted.includes(Id));
  const message = state ? refused?.Message : "The sync was canceled";
  // Only undefined means success. An empty message still makes an error, and the receiver has to
  // find its own words for it.
  const error = message === undefined ? {} : { error: { type: "SYNC_FAILED", message } };
  const data = { insertRecordsMap, unsent: state?.unsent, ...error };
  return { action: "SYNC", operation: "INSERT_LOCAL_RECORDS", type: "RESPONSE", data };
}
