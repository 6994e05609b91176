import { KLOR } from "#lib/utils";
import { onlyWaits } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/notices";
import type { SyncType } from "../api.ts";
import { type Conflict, getSyncConflicts } from "../syncutils/conflicts.ts";
import { untilHandsAreFree } from "./free-hands.ts";
import type { SyncService } from "./sync-service.ts";

/** Shows the technician what the server has refused. Made with the sync manager. */
export interface ErrorManager {
  showErrorUI(): void;
}

declare module "#lib/core" {
  interface Definitions {
    "com.tarvonel.client.sync.errormgmt": { impl: { "class-name": string } };
  }
}

let errorManager: ErrorManager | undefined;
/** Records and files with the reasons that the technician has been shown. */
const shown = { records: new Set<string>(), files: new Set<string>() };

/**
 * Errors of records have no parent; those of their files have one. Who has decided about all of them isn't disturbed, nor
 * who is editing. Where each save is followed by a sync, it leads away from the work only to what is new, and so do files,
 * which come to their end at any time, and values that are missing, perhaps for days.
 */
export async function showRecordErrors(
  manager: SyncService,
  type: SyncType,
  kind: keyof typeof shown = "records",
): Promise<void> {
  await untilHandsAreFree();
  const conflicts = Object.values((await getSyncConflicts()) ?? {});
  const ofKind = conflicts.filter((each) => Boolean(each.parent_id) === (kind === "files"));
  const undecided = ofKind.filter(({ override_flag }) => !override_flag);
  const open = undecided.map(errorOf);
  if (!manager.getSyncImpl()?.allowsPopUps) return;
  const isNew = open.some((error) => !shown[kind].has(error));
  // what a save during the sync sends again may be refused for the same reason
  const repeated = ofKind.map(errorOf).filter((error) => shown[kind].has(error));
  shown[kind] = new Set([...open, ...repeated]);
  const isUrgent = type !== "AGGRESSIVE" && kind === "records" && !undecided.every(onlyWaits);
  if (isNew || isUrgent) errorManagerFor(manager)?.showErrorUI();
}

function errorOf({ Id, error_message }: Conflict): string {
  return `${Id} ${error_message}`;
}

function errorManagerFor(manager: SyncService): ErrorManager | undefined {
  const [definition] = KLOR.getClient().getDefinitionsFor("com.tarvonel.client.sync.errormgmt") ?? [];
  if (!definition) manager.logger.error("Unable to load error manager");
  else errorManager ??= KLOR.create<ErrorManager>(definition.config.impl["class-name"], manager);
  return errorManager;
}
