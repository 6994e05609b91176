import type { AbstractApplication } from "#lib/api";
import { Cache } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { onlyWaits } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/notices";
import { translate, translateWords } from "#toolkit/core/texts";
import type { SyncService } from "../sync-manager/sync-service.ts";
import type { Conflict } from "../utils/conflicts.ts";
import { isConfigurationOld } from "./configuration-age.ts";
import { mayPurgeNow, mayUpdateConfiguration, PURGE_PROMPT, tellOfRunningSync } from "./purge-prompt.ts";
import { SCHEDULED, type ScheduledType, type SyncSchedule } from "./schedule.ts";
import type { ScheduleInfo, SyncImpl } from "./sync-impl.ts";

/** The part of the console that reminders use. */
export interface Console extends AbstractApplication {
  showMessage?(message: { type: "INFO"; title: string; text: string; buttons: string[]; itemId: string }): void;
  checkForMessageId?(itemId: string): boolean;
  /** Its buttons show how much is waiting for the technician. */
  getRoot?(): { showConflicts?(): void } | undefined;
}

const INTERVAL = 60_000;

/** Starts background work when it is due, and reminds the technician of work that needs a minute of their time. */
export class BackgroundSyncs {
  #nextPass?: ReturnType<typeof setTimeout>;

  constructor(
    private readonly synchronizer: SyncImpl,
    private readonly schedule: SyncSchedule,
    private readonly console: Console,
  ) {}

  /**
   * Starts all work that is due, now and every minute. A data sync isn't started while the technician has to decide about
   * conflicts.
   */
  run(): void {
    clearTimeout(this.#nextPass);
    this.#nextPass = setTimeout(() => this.run(), INTERVAL);
    this.#manager.getConflicts(async (conflicts) => {
      const isOpen = (row: Conflict) => !row.parent_id && !row.override_flag && !onlyWaits(row);
      const isUndecided = Object.values(conflicts ?? {}).some(isOpen);
      for (const type of SCHEDULED) {
        if (type !== "ONECALLSYNC" || !isUndecided) await this.synchronizer.triggerScheduledBackgroundSync(type);
      }
    });
  }

  /**
   * Starts one kind of work if it is due. During a run of another kind, only the position is reported: everything else
   * stays due until that run has ended. Resolves when a sync has begun, so that other due work notices it.
   */
  async start(type: ScheduledType): Promise<void> {
    const { schedule, synchronizer } = this;
    if (!schedule.isDue(type)) return;
    if (type === "LOCATION") {
      this.#manager.startLocationSync();
      void synchronizer.resetScheduledSyncTime({ syncType: type });
      return;
    }
    const isUnderWay = type === "PURGE" ? synchronizer.isDataPurgeRunning() : synchronizer.isDataSyncRunning();
    if (synchronizer.isSyncRunning() && !isUnderWay) return;
    const scheduleInfo = { syncType: type, scheduledTime: schedule.timeOf(type) };
    void synchronizer.resetScheduledSyncTime({ syncType: type });
    if (type === "CONFIG_SYNC_REMINDER") this.remindOfConfiguration();
    else if (type === "PURGE") void this.#offerPurge(scheduleInfo);
    else if (!isUnderWay) await synchronizer.performSync(type, scheduleInfo);
  }

  remindOfConfiguration(): void {
    this.#remember("IS_CONFIG_SYNC_DUE");
    const itemId = "configReminderWindow";
    if (!this.synchronizer.allowsPopUps || this.synchronizer.isPopUpDisplayed(itemId)) return;
    this.console.showMessage?.({
      type: "INFO",
      title: translate("IPAD018_TAG032", "Configuration sync is due"),
      text: translateWords(
        "Tarvonel needs to sync forms, rules and other configuration items. If you choose to sync later, this action can be found in Tools.",
      ),
      buttons: ["OK"],
      itemId,
    });
  }

  get #manager(): SyncService {
    return this.synchronizer.getSyncManager();
  }

  /**
   * Deletes old data if the technician has time for that now. The configuration decides what is old, so it has to be up to
   * date.
   */
  async #offerPurge(scheduleInfo: ScheduleInfo): Promise<void> {
    const { synchronizer } = this;
    if (!synchronizer.allowsPopUps) return this.#remember("IS_DATA_PURGE_DUE");
    if (synchronizer.isDataPurgeRunning() || synchronizer.isPopUpDisplayed(PURGE_PROMPT)) return;
    const isOld = await isConfigurationOld(this.#manager);
    if (isOld === undefined) return; // asked again when it is due next
    // the server may have taken long to answer
    if (!synchronizer.allowsPopUps || !(await mayPurgeNow())) {
      if (isOld) this.#remember("IS_CONFIG_SYNC_DUE");
      this.#remember("IS_DATA_PURGE_DUE");
    } else if (synchronizer.isDataSyncRunning()) {
      await tellOfRunningSync();
      this.#remember("IS_DATA_PURGE_DUE");
    } else if (!isOld) {
      this.#remember("IS_DATA_PURGE_DUE"); // only a purge that comes to its end changes that
      await synchronizer.performBoxed("PURGE", scheduleInfo);
    } else if (await mayUpdateConfiguration()) {
      await synchronizer.performBoxed("CONFIG");
    } else {
      this.#remember("IS_CONFIG_SYNC_DUE");
    }
  }

  #remember(due: "IS_CONFIG_SYNC_DUE" | "IS_DATA_PURGE_DUE"): void {
    Cache.writeToDBCache(due, "true", () => this.synchronizer.updateBadgeToolsNavIcon());
  }
}
