/*
 * Reads the org's settings by their ids and shapes them for the calendar. Both readColors and
 * readCalendarSettings go through readSettings, then let colorsIn turn the rows into a map from
 * priority to stored value.
 */
import { sql } from "#lib/utils/sql";
import { PRIORITIES } from "./priorities.ts";
import { readRows } from "./related-records.ts";
import type { CalendarSettings, MobileSetting, PriorityColors } from "./requests.ts";

const COLOR_SETTINGS = Object.values(PRIORITIES).map(({ setting }) => setting);

/** Reads settings of the org, in the form in which they are stored. */
export function readSettings(settingIds: readonly string[]): PromiseLike<MobileSetting[]> {
  const query = sql`SELECT * FROM MobileDeviceSettings WHERE setting_id IN (${settingIds})`;
  return readRows<MobileSetting>({ query });
}

export async function readColors(): Promise<PriorityColors> {
  return colorsIn(await readSettings(COLOR_SETTINGS));
}

export async function readCalendarSettings(): Promise<CalendarSettings> {
  const others = {
    daysToGet: "Synchronization To Get Events",
    daysToDelete: "Synchronization To Remove Events",
    sfEventSubjectSetting: "IPAD006_SET005",
    klorEventSubjetSetting: "IPAD006_SET006",
  };
  // One query fetches the colors together with the other settings; each value is then picked out
  // by its id, so the order of the rows doesn't matter.
  const settings = await readSettings([...COLOR_SETTINGS, ...Object.values(others)]);
  // A setting without a row becomes null.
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
  // A priority without a stored row gets no key at all, so spreading the result over default
  // colors leaves that default in place.
  const colors = Object.entries(PRIORITIES).flatMap(([priority, { setting }]) => {
    const stored = settings.find(({ setting_id }) => setting_id === setting);
    return stored ? [[priority, stored.value]] : [];
  });
  return Object.fromEntries(colors);
}
