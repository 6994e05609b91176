import type { EventDispatcher } from "#lib/api";
import { DatetimeUtil } from "#lib/datetimeutils";
import { escapeMarkup } from "#lib/utils";
import { request } from "#modules/com.tarvonel.client.mvc/src/api";
import { translate, WITHOUT_TAG } from "#toolkit/core/texts";

export type RunKind = "DATA" | "CONFIG" | "PURGE";
export type Outcome = "success" | "failure" | "offline" | "canceled" | "unknown";

export interface LastRun {
  /** When it was; a dash where none is known. */
  time: string;
  outcome: Outcome;
  /** How it ended, as markup. */
  status: string;
}

const OUTCOMES: [outcome: Outcome, tag: string, text: string][] = [
  ["success", "IPAD018_TAG060", "Success"],
  ["failure", "IPAD018_TAG061", "Failed"],
  ["offline", WITHOUT_TAG, "No Connectivity"],
  ["canceled", WITHOUT_TAG, "Canceled"],
];

/** When a sync of that kind ran last, and how it ended. The first sync brings data and configuration too. */
export async function lastRunOf(bus: EventDispatcher, kind: RunKind): Promise<LastRun> {
  const kinds = kind === "PURGE" ? [kind] : [kind, "INITIAL"];
  const runs = await Promise.all(kinds.map((syncType) => request(bus, "SYNC.GET_SYNC_STATUS", { syncType })));
  const [latest] = runs.toSorted((one, other) => timeOf(other.statusTime) - timeOf(one.statusTime));
  const { statusTime, statusToUpdate } = latest!;
  return { time: statusTime instanceof Date ? writeMoment(statusTime) : "-", ...outcomeOf(statusToUpdate) };
}

/** By the technician's clock, which the device's may differ from. */
function writeMoment(moment: Date): string {
  return DatetimeUtil.humanizeRelativeDate(DatetimeUtil.convertToTimezone(moment.toISOString()), 1);
}

function timeOf(time: unknown): number {
  return time instanceof Date ? time.getTime() : 0;
}

/** The outcome was stored in the language of that moment, or in English by the first sync. */
function outcomeOf(stored: unknown): Pick<LastRun, "outcome" | "status"> {
  const written = String(stored ?? "").trim();
  const known = OUTCOMES.find(([, tag, text]) => written === text || written === translate(tag, text));
  if (!known) return { outcome: "unknown", status: escapeMarkup(written) || "-" };
  const [outcome, tag, text] = known;
  return { outcome, status: translate(tag, text) };
}
