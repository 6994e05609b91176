import { KLOR } from "#lib/utils";
import { SyncDataEvent } from "./sync-data-event.ts";
import type { ActionKind } from "./web-service-actions.ts";

/** Calls the web services of one kind, in runs that take their steps one by one. */
function stepFor(kind: ActionKind): typeof SyncDataEvent {
  return class extends SyncDataEvent {
    protected override async perform(): Promise<void> {
      await this._triggerWebserviceActions([kind]);
    }
  };
}

const api = KLOR.Package("com.tarvonel.client.sync.api");
for (const kind of ["AfterInsert", "BeforeUpdate", "AfterUpdate"] as const) {
  api.Class(`${kind}WebserviceActions`, stepFor(kind));
}
