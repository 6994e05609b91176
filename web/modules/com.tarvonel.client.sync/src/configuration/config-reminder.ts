import { KLOR } from "#lib/utils";
import { SyncStep } from "../sync-step.ts";
import type { SyncImpl } from "../synchronizer/sync-impl.ts";

/** Reminds the technician of a configuration sync that is due. The server has no part in it. */
export class SyncConfigReminder extends SyncStep {
  protected override perform(): void {
    const console = KLOR.getCurrentApplication() as { getSyncImpl?(): SyncImpl | undefined } | undefined;
    console?.getSyncImpl?.()?.__triggerConfigSyncReminder();
  }

  override async cleanUp(): Promise<void> {}
}

KLOR.Package("com.tarvonel.client.sync.api").Class("SyncConfigReminder", SyncConfigReminder);
