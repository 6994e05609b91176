import { KLOR } from "#lib/utils";
import { getSyncConflicts } from "../syncutils/conflicts.ts";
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

/** Errors of records have no parent; those of their files have one. Who has decided about all of them isn't disturbed. */
export async function showRecordErrors(manager: SyncService, ofFiles = false): Promise<void> {
  const conflicts = Object.values((await getSyncConflicts()) ?? {});
  const isOpen = conflicts.some((each) => Boolean(each.parent_id) === ofFiles && !each.override_flag);
  if (isOpen) errorManagerFor(manager)?.showErrorUI();
}

function errorManagerFor(manager: SyncService): ErrorManager | undefined {
  const [definition] = KLOR.getClient().getDefinitionsFor("com.tarvonel.client.sync.errormgmt") ?? [];
  if (!definition) manager.logger.error("Unable to load error manager");
  else errorManager ??= KLOR.create<ErrorManager>(definition.config.impl["class-name"], manager);
  return errorManager;
}
