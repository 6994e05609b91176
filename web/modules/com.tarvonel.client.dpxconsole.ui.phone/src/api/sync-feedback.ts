/*
 * Supplies the phone's own parts of the sync feedback: the navigation state for the first sync's
 * screen, and a conflict count that goes to the navigation menu's badge.
 */
import { countConflicts, SyncFeedback } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import type { NavigationState } from "#modules/com.tarvonel.client.dpxconsole/src/utils";
import { translate } from "#toolkit/core/texts";
import type { NavigationMenu } from "./navigation-menu.ts";
import type { DPXConsoleRootContainer } from "./root-container.ts";

/** On phones the bar follows only the syncs that the technician has started. */
export class PhoneSyncFeedback extends SyncFeedback<DPXConsoleRootContainer> {
  constructor(
    root: DPXConsoleRootContainer,
    private readonly menu: NavigationMenu,
  ) {
    super(root);
  }

  protected get __firstSync(): NavigationState {
    return { view: "initialsyncprogress", windowTitle: translate("IPAD006_TAG159", "Initial Sync") };
  }

  async showConflicts(): Promise<void> {
    // The badge keeps its old count until the new one has been read, and also if reading fails.
    this.menu.showConflicts(await countConflicts());
  }
}
