import { KLOR } from "#lib/utils";
import { delegate } from "#lib/utils/delegate";
import { host } from "#modules/com.tarvonel.client.asterwell.offline.model/src/host";
import type { SyncStatus, SyncType } from "#modules/com.tarvonel.client.asterwell.offline.model/src/sync-service";
import { type Component, Container, type Defaults, define, type Item } from "#toolkit/toolkit";
import type { Application } from "../../app/application.ts";
import type { Root as Metamodel } from "../../metamodel/root.ts";
import { Conflict } from "../conflict/conflict.ts";
import { FindAndGet } from "../findandget/find-and-get.ts";
import { Home } from "../home/home.ts";
import { IBSearch } from "../ibSearch/ib-search.ts";
import { Progress, type ProgressFocus } from "../progress/progress.ts";
import { application, type ScreenOptions } from "../screen.ts";
import { Syncs } from "./syncs.ts";

/** The reason for showing the home screen. */
export interface HomeFocus {
  type: "initialize" | "sync_complete";
  /** The last message of the sync. */
  params?: SyncStatus;
}

/** The sync to start when the technician has chosen machines. "ib" fetches further machines. */
export interface FindAndGetFocus {
  syncType: Extract<SyncType, "initial" | "reset" | "ib">;
}

/** Shows one screen of the explorer at a time, and remembers the way back. */
export class Root extends Container<ScreenOptions> {
  static override readonly options: Defaults<Root> = {
    ...Container.options,
    layout: { type: "card", animation: "fade" },
    cls: "explorer-root",
  };

  readonly meta!: Metamodel;
  readonly home = Home.create({ meta: this.__settings.meta, root: this });
  readonly ibSearch = IBSearch.create({ meta: this.__settings.meta });

  /** These three are missing inside the application, which syncs for both. */
  readonly #isAlone = !application().isAppEmbedded();
  readonly findandget = this.#isAlone ? FindAndGet.create({ meta: this.__settings.meta }) : undefined;
  readonly progress = this.#isAlone ? Progress.create({ meta: this.__settings.meta }) : undefined;
  readonly conflict = this.#isAlone ? new Conflict() : undefined;
  readonly __syncs = new Syncs(this);

  readonly navigationStack: Component[] = [];
  /** Whether the data on the device belongs to another technician. An initial sync replaces it. */
  #isOthers = false;

  override initialize(): void {
    super.initialize();
    this.add([this.home, this.findandget, this.progress, this.ibSearch].filter((card) => card !== undefined));
    KLOR.getClient().bind("IB_SEARCH_ACTION_CALL", this.#handleSearch, this);
  }

  get currentView(): Component {
    return this.getActiveItem() ?? this.home;
  }

  handleHome(focus?: HomeFocus): void {
    if (focus?.params?.type === "complete") this.#isOthers = false;
    if (this.#isOthers) {
      this.setActiveItem(this.findandget!); // shown as it was left, since `handleFocus` would start another search
      return;
    }
    this.setActiveItem(this.home);
    this.home.handleFocus(focus);
  }

  handleProgress(focus: ProgressFocus): void {
    this.setActiveItem(this.progress!);
    this.progress!.handleFocus(focus);
  }

  handleFindAndGet(focus?: FindAndGetFocus | null): void {
    this.#goTo(this.findandget!);
    this.findandget!.handleFocus(focus);
  }

  /** Hides the previous technician's records from the one who has signed in. */
  handleChangeOfUser(): void {
    this.#isOthers = true;
    this.handleFindAndGet({ syncType: "initial" });
  }

  #handleSearch(): void {
    this.#goTo(this.ibSearch);
    this.ibSearch.handleFocus();
  }

  #goTo(card: Component): void {
    if (this.currentView !== card) this.navigationStack.push(this.currentView);
    this.setActiveItem(card);
  }

  /** The application's window around the explorer has its own back button, which is only shown on the home screen. */
  override setActiveItem(card: Item | number | string): Component | false {
    const shown = super.setActiveItem(card);
    host()
      ?.KLOR.toolkit.byId("grvComBackbtn")
      ?.setHidden(this.currentView !== this.home);
    return shown;
  }

  /** A sync with a progress screen replaces the records that the other screens show, so nobody may edit them meanwhile. */
  get canNavigateBack(): boolean {
    return !this.#isOthers && this.currentView !== this.progress;
  }

  handleNavigateBack(): void {
    if (this.canNavigateBack) this.setActiveItem(this.navigationStack.pop() ?? this.home);
  }

  showSyncConflicts(): void {
    this.conflict!.show();
  }

  selectTreeNode(recordId: string): Promise<boolean> {
    return this.home.selectTreeNode(recordId);
  }

  handleConfigSync(): void {
    this.__syncs.startSync("config");
  }

  handleIncrementalSync(): void {
    this.__syncs.handleIncrementalSync();
  }

  handleInsertRecordsSync(recordIds: string[]): void {
    this.__syncs.startSync("insert_local_records", { recordIds });
  }

  handlePurgeSync(): void {
    void this.__syncs.handlePurgeSync();
  }

  handleResetApplication(): void {
    void this.__syncs.handleResetApplication();
  }

  /** Starts Ferrodesk. Its window opens in front of this one, so this is only done when the technician asks for it. */
  invokeFD(): void {
    this.invokeFDWithResponse({ action: "START" });
  }

  invokeFDSync(recordIds: string[] = []): void {
    this.__syncs.invokeFDSync(recordIds);
  }

  invokeFDWithResponse(message: object): void {
    this.__syncs.invokeFDWithResponse(message);
  }
}

delegate<Root, Application>(
  Root,
  ["blockUI", "unblockUI", "showDataLoading", "hideDataLoading", "showQuickMessage"],
  application,
);

define("com.tarvonel.client.asterwell.root.Root", "asterwell.root", Root);
