import { KLOR, withFallback } from "#lib/utils";
import { syncManager, View } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import { openRecord } from "#modules/com.tarvonel.client.dpxsearchdelivery/src/screens";
import { explainFolding } from "#modules/com.tarvonel.client.dpxsearchdelivery.ui.largemodern/src/tutorial";
import { request } from "#modules/com.tarvonel.client.mvc/src/api";
import type { RecentRecords } from "#modules/com.tarvonel.client.offline.sal.model/src/recentsoperations";
import { translateSearchWords } from "#toolkit/core/texts";
import { define, type Item } from "#toolkit/toolkit";
import { rememberStates, type TabName, takeTutorial } from "./memory.ts";
import { RecentsTab } from "./recents-tab.ts";

const TABS: readonly TabName[] = ["all", "created"];

/** The records that the technician has opened, edited and created recently, and a list of the created ones alone. */
export class RecentsContainer extends View {
  readonly #logger = KLOR.getLoggingService().getLogger("Recents-UI");
  activeTab: TabName = "all";
  #tabs?: Record<TabName, RecentsTab>;
  /** Counts the reads, so that a slow one doesn't replace the result of a later one. */
  #turn = 0;
  /** Whether another screen has been shown since the tables were read. */
  #isOutdated = false;
  /** The settings from which the title bar creates its buttons, each time the screen comes back. */
  readonly #buttons = {
    xtype: "klor.buttonset",
    itemId: "recentsTabButtons",
    pressedIndices: [0],
    items: [
      { itemId: "allTabButton", text: translateSearchWords("All"), handler: () => this.__showTab("all") },
      {
        itemId: "createdTabButton",
        text: translateSearchWords("Created"),
        handler: () => this.__showTab("created"),
      },
    ],
  };

  override initialize(): void {
    super.initialize();
    this.bind(syncManager(), "SYNC_COMPLETED", () => this.#refreshAfterSync());
    this.#logger.info(`BIND Refresh ::for View Id: ${this.getId()}`);
  }

  protected override updateOptions(): void {
    this.setViewInfo({ backText: "", hideContextMenu: true, centerItem: this.#buttons });
  }

  override async ready(): Promise<void> {
    this.removeAll(true);
    this.#tabs = {
      all: this.#createTab("all", translateSearchWords("No Recently Created, Viewed, Edited Items found")),
      created: this.#createTab("created", translateSearchWords("No Recently Created Items found")),
    };
    this.add(Object.values(this.#tabs) as unknown as Item[]);
    await this.#reload();
    if (this.isDestroyed || this.isHidden()) return;
    const [first, second] = this.#tabs.all.__grids;
    if (first && second && takeTutorial()) explainFolding(first);
  }

  #createTab(name: TabName, emptyText: string): RecentsTab {
    const listeners = { open: (recordId: string) => void openRecord(recordId) };
    return RecentsTab.create({ name, emptyText, hidden: name !== this.activeTab, listeners });
  }

  __showTab(name: TabName): void {
    this.activeTab = name;
    this.#buttons.pressedIndices = [TABS.indexOf(name)];
    for (const tab of Object.values(this.#tabs ?? {})) tab.setHidden(tab.name !== name);
  }

  async #reload(): Promise<void> {
    const turn = ++this.#turn;
    const nothing = (): RecentRecords => ({ allRecords: {}, createdRecords: {} });
    const { allRecords, createdRecords } = await withFallback(
      request(this.__application, "RECENTS.GET_RECENTS", {}),
      nothing,
    );
    if (this.isDestroyed || turn !== this.#turn) return;
    this.#tabs!.all.__showObjects(allRecords);
    this.#tabs!.created.__showObjects(createdRecords);
  }

  /** Reads the tables again after the technician comes back: records opened from here are first in the list. */
  override onShow(): void {
    if (this.#isOutdated && this.#tabs) {
      void this.#reload();
      this.#logger.info("Refreshed RecentsContainer View ");
    }
    this.#isOutdated = false;
    this.#logger.info("RecentsContainer View showing");
  }

  override onHide(): void {
    this.#isOutdated = true;
    this.#rememberStates();
    this.#logger.info("RecentsContainer View hiding");
  }

  #rememberStates(): void {
    if (this.#tabs) rememberStates({ all: this.#tabs.all.__states, created: this.#tabs.created.__states });
  }

  /** The sync may have given records names and other ids. A hidden screen reads the tables again when it is shown. */
  #refreshAfterSync(): void {
    const type = syncManager().getSyncType();
    if (!this.#tabs || this.isHidden() || (type !== "ONECALLSYNC" && type !== "AGGRESSIVE")) return;
    this.#rememberStates(); // tables that the technician is reading stay open
    void this.#reload();
    this.#logger.info(`Refreshing RecentsContainer View ID:${this.getId()}`);
  }

  override destroy(): void {
    if (!this.isDestroyed) {
      if (!this.isHidden()) this.#rememberStates();
      this.#logger.info(`UNBIND Refresh ::for View Id: ${this.getId()}`);
    }
    super.destroy();
  }
}

define("com.tarvonel.client.recents.ui.largemodern.api.RecentsContainer", "recents.recentscontainer", RecentsContainer);
