import type { Rows } from "#org/configuration/row";
import { readData } from "#org/data-files";
import type { Switches } from "#org/switches/switches";

/** Each setting has one value or two. The second counts while the switch `secondSettings` is on. */
const settings = readData<Record<string, string | [string, string]>>("configuration/settings");
/** Texts by language, dictionary and tag. */
const texts = readData<Record<string, Record<string, Record<string, string>>>>("configuration/tags");

export function settingOf(name: string, switches: Switches): string {
  const value = switches.settings[name] ?? settings[name] ?? "";
  return typeof value === "string" ? value : value[switches.secondSettings ? 1 : 0];
}

export function settingRows(switches: Switches): Rows<"MobileDeviceSettings"> {
  const names = Object.keys({ ...settings, ...switches.settings });
  return names.map((setting_id) => ({ setting_id, value: settingOf(setting_id, switches) }));
}

/** The texts in this language, or in English if they aren't translated. */
export function textRows(language: string): Rows<"MobileDeviceTags"> {
  const translated = Object.entries({ ...texts["en"], ...texts[language] }).map(([module_id]) => module_id);
  return translated.flatMap((module_id) =>
    Object.entries({ ...texts["en"]![module_id], ...texts[language]?.[module_id] }).map(([tag_id, value]) => ({
      module_id,
      tag_id,
      value,
    })),
  );
}
