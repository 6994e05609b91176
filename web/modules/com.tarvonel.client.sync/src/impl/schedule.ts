/*
 * Keeps a next-due time for four kinds of background work, in memory and in the device's cache.
 * Call load first: until then nothing counts as due. The due getter compares the times with the
 * clock, and reset moves one kind on by its interval setting, writing to both places.
 */
import { Cache } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { readValues, type SettingValue, type SyncSetting } from "./sync-settings.ts";

const SCHEDULED = ["ONECALLSYNC", "CONFIG_SYNC_REMINDER", "PURGE", "LOCATION"] as const;
export type ScheduledType = (typeof SCHEDULED)[number];

/** When each kind of background work is due next. The times outlive the page. */
export class SyncSchedule {
  #times: Partial<Record<string, Date>> = {};

  constructor(private readonly settingValue: (name: SyncSetting) => SettingValue) {}

  async load(): Promise<void> {
    const stored = await readValues("ClientCache", "key", SCHEDULED.map(keyOf));
    this.#times = {};
    for (const type of SCHEDULED) {
      // A kind that has no stored time gives an invalid date here, so it starts afresh from its
      // interval.
      const time = new Date(stored[keyOf(type)] ?? "");
      if (Number.isNaN(time.getTime())) this.reset(type);
      else this.#times[type] = time;
    }
  }

  timeOf(type: string): Date | undefined {
    return this.#times[type];
  }

  get due(): ScheduledType[] {
    const now = new Date();
    // A kind without a time is compared as now < now, which is false.
    return SCHEDULED.filter((type) => (this.#times[type] ?? now) < now);
  }

  /** Without an interval the work is never due. */
  reset(type: ScheduledType): void {
    const interval = Number(this.settingValue(`SCHEDULE_${type}`));
    if (interval > 0) {
      const time = new Date(Date.now() + interval);
      this.#times[type] = time;
      Cache.writeToDBCache(keyOf(type), time.toISOString());
    } else {
      delete this.#times[type];
      Cache.deleteFromDBCache(keyOf(type));
    }
  }

  resetAll(): void {
    for (const type of SCHEDULED) this.reset(type);
  }
}

function keyOf(type: string): string {
  return `SCHEDULED_SYNC_TIME.${type}`;
}
