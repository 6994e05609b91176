import { isTrue } from "#lib/utils";
import { sql, sqlName } from "#lib/utils/sql";
import { execQuery } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";

/** Settings that decide when and how the device syncs, with their ids on the server. */
const SETTINGS = {
  ENABLE_AGGRESSIVE: "IPAD018_SET019",
  ENABLE_LOCATION: "Enable Location Tracking",
  SCHEDULE_ONECALLSYNC: "Frequency of Master Data",
  SCHEDULE_LOCATION: "Location Tracking Frequency",
  SCHEDULE_CONFIG_SYNC_REMINDER: "Frequency of Application Changes",
  SCHEDULE_PURGE: "PURGE_FREQ",
  ENABLE_GEARLENS: "GRLENS002_SET001",
  ENABLE_FIELD_MERGE: "IPAD018_SET016",
  GET_PRICE_ENABLED: "IPAD018_SET009",
  GET_PRICE_ENBABLED_DURING_AGGRESSIVE_SYNC: "IPAD018_SET022",
  CHECKLIST_ENABLED: "Enable Checklist",
};

export type SyncSetting = keyof typeof SETTINGS;

/** Milliseconds, a truth value, or an empty text if the office has left the setting empty. */
export type SettingValue = number | boolean | "";

/** The cache key for whether the technician may be located: "ALLOW" or "DONTALLOW". */
export const LOCATION_CONSENT = "LOCATION_TRACKING_ENABLED";

const MINUTE = 60_000;

export async function readSyncSettings(): Promise<Record<SyncSetting, SettingValue>> {
  const stored = await readValues("MobileDeviceSettings", "setting_id", Object.values(SETTINGS));
  const values = Object.entries(SETTINGS).map(([name, id]) => [name, convert(stored[id], name)]);
  return Object.fromEntries(values);
}

/** Reads texts by their keys. Leaves out missing ones, and all of them if even the second attempt to read them fails. */
export async function readValues(...wanted: Parameters<typeof readStoredValues>): Promise<Record<string, string>> {
  const read = () => readStoredValues(...wanted);
  return read()
    .catch(read)
    .catch(() => ({}));
}

/** Reads texts by their keys. Fails if they can't be read. */
export async function readStoredValues(
  table: "MobileDeviceSettings" | "ClientCache",
  keyColumn: "setting_id" | "key",
  keys: string[],
): Promise<Record<string, string>> {
  const key = sqlName(keyColumn);
  const query = sql`SELECT ${key} AS name, value FROM ${sqlName(table)} WHERE ${key} IN (${keys})`;
  const rows = await execQuery<{ name: string; value: string }>({ query });
  return Object.fromEntries(rows.map(({ name, value }) => [name, value]));
}

/** Numbers are minutes; only the purge counts in hours. */
function convert(text: string | undefined, name: string): SettingValue {
  if (text === undefined || text === null) return 0;
  const trimmed = String(text).trim();
  if (trimmed === "") return "";
  const number = Number(trimmed);
  if (!Number.isFinite(number)) return isTrue(trimmed);
  return Math.trunc(number) * MINUTE * (name === "SCHEDULE_PURGE" ? 60 : 1);
}
