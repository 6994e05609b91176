/*
 * Finds the first console app configured to show conflicts and asks the state manager to open its
 * conflict view. It does nothing if pop-ups aren't allowed or no such app is defined.
 */
import { BaseObject } from "#lib/api";
import { KLOR } from "#lib/utils";
import type { SyncService } from "../syncservice/sync-service.ts";
import { translate } from "../syncutils/translate.ts";

/** Opens the list of what the server has refused, unless the technician is editing a record. */
export class SyncErrorManager extends BaseObject {
  constructor(private readonly manager: SyncService) {
    super();
  }

  showErrorUI(): void {
    // If there is no sync implementation yet, this is undefined and counts as not allowed.
    if (!this.manager.getSyncImpl()?.allowsPopUps) return;
    const apps = KLOR.getClient().getDefinitionsFor("com.tarvonel.client.dpxconsole.consoleapp") ?? [];
    const withConflicts = apps.find(({ config }) => config["show-conflicts"]);
    if (!withConflicts) return;
    KLOR.getClient()
      .getServiceInstance("com.tarvonel.client.statemanager")
      ?.pushState({
        app: withConflicts.config.app.id,
        view: "syncconflict",
        windowTitle: translate("TODO", "Sync Conflicts"),
      });
  }
}

KLOR.Package("com.tarvonel.client.sync.impl").Class("SyncErrorManager", SyncErrorManager);
