import { readData } from "#org/data/files";
import type { State } from "#org/state";

const settings = readData<Record<string, string | [string, string]>>("configuration/settings");

/** A setting of the mobile client. */
export function settingOf(name: string, { switches }: State): string {
  return allSettings(switches.secondSettings)[name] ?? "";
}

export function allSettings(second: boolean): Record<string, string> {
  return Object.fromEntries(
    Object.entries(settings).map(([name, value]) => [name, typeof value === "string" ? value : value[second ? 1 : 0]]),
  );
}
