import { KLOR } from "#lib/utils";
import { onlyWaits } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/notices";
import type { SyncType } from "../api.ts";
import { type Conflict, getSyncConflicts } from "../utils/conflicts.ts";
import { untilHandsAreFree } from "./free-hands.ts";
import type { SyncService } from "./sync-service.ts";

/** Shows the technician what the server has refused. Its constructor gets the sync manager. */
export interface ErrorManager {
  showErrorUI(): void;
}

declare module "#lib/core" {
  interface Definitions {
    "com.tarvonel.client.sync.errormgmt": { impl: { "class-name": string } };
  }
}

let errorManager: ErrorManager | undefined;
/** The errors that the technician has already been shown, each with the id of its record or file. */
const shown = { records: new Set<string>(), files: new Set<string>() };

/**
 * Shows the technician what the server has refused, unless they have decided about all of it, or are editing something.
 * (Errors of files name a parent, those of records don't.) Some errors are shown only if they are new: those of a sync that
 * follows a save, those of files, which can end at any time, and missing values, which may be missing for days.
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
  // a save during the sync may have a record sent again, and refused for the same reason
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
