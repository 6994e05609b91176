import type { EventDispatcher } from "#lib/api";
import { DatetimeUtil } from "#lib/datetimeutils";
import { escapeMarkup } from "#lib/utils";
import { request } from "#modules/com.tarvonel.client.mvc/src/api";
import { Cache } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/cache";
import { translate, WITHOUT_TAG } from "#toolkit/core/texts";

export type RunKind = "DATA" | "CONFIG" | "PURGE";
export type Outcome = "success" | "failure" | "offline" | "canceled" | "unknown";

export interface LastRun {
  /** The time of the run, or a dash if none is known. */
  time: string;
  outcome: Outcome;
  /** The result, as markup. */
  status: string;
}

const OUTCOMES: [outcome: Outcome, tag: string, text: string][] = [
  ["success", "IPAD018_TAG060", "Success"],
  ["failure", "IPAD018_TAG061", "Failed"],
  ["offline", WITHOUT_TAG, "No Connectivity"],
  ["canceled", WITHOUT_TAG, "Canceled"],
];

/**
 * The time and result of the last sync of that kind. The first sync counts as well, since it also loads data and configuration.
 */
export async function lastRunOf(bus: EventDispatcher, kind: RunKind): Promise<LastRun> {
  const kinds = kind === "PURGE" ? [kind] : [kind, "INITIAL"];
  const runs = await Promise.all(kinds.map((syncType) => request(bus, "SYNC.GET_SYNC_STATUS", { syncType })));
  const [latest] = runs.toSorted((one, other) => timeOf(other.statusTime) - timeOf(one.statusTime));
  const { statusTime, statusToUpdate } = latest!;
  return { time: statusTime instanceof Date ? writeMoment(statusTime) : "-", ...outcomeOf(statusToUpdate) };
}

/** Notes how a run has ended that the sync manager doesn't report. */
export function storeOutcome(syncType: string, status: string): void {
  void Cache.writeToDBCache(`SYNC_STATUS.${syncType}`, status);
  void Cache.writeToDBCache(`LAST_SYNC_TIME.${syncType}`, DatetimeUtil.getTimestampWithSaveFormat());
}

/** The time on the technician's clock, which may differ from the device's. */
function writeMoment(moment: Date): string {
  return DatetimeUtil.humanizeRelativeDate(DatetimeUtil.convertToTimezone(moment.toISOString()), 1);
}

function timeOf(time: unknown): number {
  return time instanceof Date ? time.getTime() : 0;
}

/** The outcome was stored in the language used at that time, or in English by the first sync. */
function outcomeOf(stored: unknown): Pick<LastRun, "outcome" | "status"> {
  const written = String(stored ?? "").trim();
  const known = OUTCOMES.find(([, tag, text]) => written === text || written === translate(tag, text));
  if (!known) return { outcome: "unknown", status: escapeMarkup(written) || "-" };
  const [outcome, tag, text] = known;
  return { outcome, status: translate(tag, text) };
}
