import type { Outcome } from "#lib/utils";
import { Cache } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { BEGINNING } from "../sync-step/sync-times.ts";
import { readValues, type SettingValue, type SyncSetting } from "./sync-settings.ts";

export const SCHEDULED = ["ONECALLSYNC", "CONFIG_SYNC_REMINDER", "PURGE", "LOCATION"] as const;
export type ScheduledType = (typeof SCHEDULED)[number];

/** What offices may replace. */
interface Synchronizer {
  getSyncSettingValue(name: SyncSetting): SettingValue;
  resetScheduledSyncTime(wanted: { syncType: ScheduledType }): unknown;
}

/** When each kind of background work is due next. The times outlive the page. */
export class SyncSchedule {
  #times: Partial<Record<string, Date>> = {};

  constructor(private readonly synchronizer: Synchronizer) {}

  async load(): Promise<void> {
    const stored = await readValues("ClientCache", "key", SCHEDULED.map(keyOf));
    this.#times = {};
    for (const type of SCHEDULED) {
      const time = new Date(stored[keyOf(type)] ?? "");
      if (Number.isNaN(time.getTime())) this.synchronizer.resetScheduledSyncTime({ syncType: type });
      else this.#times[type] = time;
    }
  }

  timeOf(type: string): Date | undefined {
    return this.#times[type];
  }

  isDue(type: ScheduledType): boolean {
    const now = Date.now();
    const wait = Number(this.#times[type] ?? now) - now;
    const interval = this.#intervalOf(type);
    // a time further ahead than the interval was set while the device's clock was wrong
    return wait < 0 || (interval > 0 && wait > interval);
  }

  /** Sets when the work is due next. Without an interval it is never due. Resolves when the time is stored. */
  reset(type: ScheduledType, isDueNow = false): Outcome<void> {
    const interval = this.#intervalOf(type);
    if (interval > 0) {
      const time = new Date(Date.now() + (isDueNow ? 0 : interval));
      this.#times[type] = time;
      return Cache.writeToDBCache(keyOf(type), time.toISOString());
    }
    delete this.#times[type];
    return Cache.deleteFromDBCache(keyOf(type));
  }

  async resetAll(): Promise<void> {
    for (const syncType of SCHEDULED) this.synchronizer.resetScheduledSyncTime({ syncType });
    // price lists that the configuration has just brought are empty until the next data sync
    if ((await Cache.readFromDBCache("LAST_SYNC_TIME_PRICE")) === BEGINNING) this.reset("ONECALLSYNC", true);
  }

  /** Returns 0 for a setting that isn't a number, or that is too large for a date. */
  #intervalOf(type: ScheduledType): number {
    const interval = this.synchronizer.getSyncSettingValue(`SCHEDULE_${type}`);
    if (typeof interval !== "number") return 0;
    return Number.isNaN(new Date(Date.now() + interval).getTime()) ? 0 : interval;
  }
}

function keyOf(type: string): string {
  return `SCHEDULED_SYNC_TIME.${type}`;
}
