import { BaseObject } from "#lib/api";
import { KLOR } from "#lib/utils";
import { translate } from "#toolkit/core/texts";

const VIEW = "syncconflict";

/** Opens the list of what the server has refused. */
export class SyncErrorManager extends BaseObject {
  showErrorUI(): void {
    const apps = KLOR.getClient().getDefinitionsFor("com.tarvonel.client.dpxconsole.consoleapp") ?? [];
    const withConflicts = apps.find(({ config }) => config["show-conflicts"]);
    if (!withConflicts) return;
    const states = KLOR.getClient().getServiceInstance("com.tarvonel.client.statemanager");
    // an open list follows every sync by itself, and a technician who is deciding about a conflict isn't disturbed
    if (states?.getState()?.view?.startsWith(VIEW)) return;
    states?.pushState({
      app: withConflicts.config.app.id,
      view: VIEW,
      windowTitle: translate("IPAD006_TAG209", "Sync Conflicts"),
    });
  }
}

KLOR.Package("com.tarvonel.client.sync.impl").Class("SyncErrorManager", SyncErrorManager);
