import type { SyncType } from "../api.ts";

const DATA = ["INCREMENTAL", "INCREMENTAL_AGGRESSIVE", "ONECALLSYNC", "AGGRESSIVE"];
const CONFIGURATION = ["PREINITIAL", "INITIAL", "CONFIG"];

export const isDataSync = (type?: string): boolean => DATA.includes(type ?? "");
export const isConfigSync = (type?: string): boolean => CONFIGURATION.includes(type ?? "");
export const isInitialSync = (type?: string): boolean => type === "INITIAL";
export const isDataPurge = (type?: string): boolean => type === "PURGE";

/** The name under which the times and outcomes of runs are stored: all data syncs share one. */
export function storedType(type?: SyncType): string | undefined {
  return isDataSync(type) ? "DATA" : type;
}
