import { sql } from "#lib/utils/sql";
import { readRows } from "./related-records.ts";
import type { CalendarSettings, MobileSetting, PriorityColors } from "./requests.ts";

/** The settings with the colours of events, by the priority of the order or case that an event is for. */
const COLOR_SETTINGS: Record<keyof PriorityColors, string> = {
  High: "IPAD006_SET001",
  Medium: "IPAD006_SET002",
  Low: "IPAD006_SET003",
  Other: "IPAD006_SET004",
};

/** Reads settings of the org, in the form in which they are stored. */
export function readSettings(settingIds: readonly string[]): PromiseLike<MobileSetting[]> {
  const query = sql`SELECT * FROM MobileDeviceSettings WHERE setting_id IN (${settingIds})`;
  return readRows<MobileSetting>({ query });
}

export async function readColors(): Promise<PriorityColors> {
  return colorsIn(await readSettings(Object.values(COLOR_SETTINGS)));
}

export async function readCalendarSettings(): Promise<CalendarSettings> {
  const others = {
    daysToGet: "Synchronization To Get Events",
    daysToDelete: "Synchronization To Remove Events",
    sfEventSubjectSetting: "IPAD006_SET005",
    klorEventSubjetSetting: "IPAD006_SET006",
  };
  const settings = await readSettings([...Object.values(COLOR_SETTINGS), ...Object.values(others)]);
  const storedValue = (id: string) => settings.find(({ setting_id }) => setting_id === id)?.value ?? null;
  return {
    colors: colorsIn(settings),
    daysToGet: storedValue(others.daysToGet),
    daysToDelete: storedValue(others.daysToDelete),
    sfEventSubjectSetting: storedValue(others.sfEventSubjectSetting),
    klorEventSubjetSetting: storedValue(others.klorEventSubjetSetting),
  };
}

function colorsIn(settings: readonly MobileSetting[]): PriorityColors {
  const colors = Object.entries(COLOR_SETTINGS).flatMap(([priority, id]) => {
    const setting = settings.find(({ setting_id }) => setting_id === id);
    return setting ? [[priority, setting.value]] : [];
  });
  return Object.fromEntries(colors);
}
