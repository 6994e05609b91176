import { News } from "#lib/api";
import { Deferred, escapeMarkup, KLOR } from "#lib/utils";
import type { DPXSearchDetailMetaModel } from "#modules/com.tarvonel.client.dpxsearchdelivery/src/engine";
import { request } from "#modules/com.tarvonel.client.mvc/src/api";
import { translateSearchWords } from "#toolkit/core/texts";
import { type RecordRow, stateOf } from "./row-state.ts";

const FEW = 3;
/** The rows of all pages that are being downloaded, by record id. */
const running = new Map<string, RecordRow>();

/** The row of a record that is being downloaded, even if another search has been made since. */
export function findComing(recordId = ""): RecordRow | undefined {
  return running.get(recordId);
}

export function countDownloads(): number {
  return running.size;
}

/** How many downloads may run at once. */
export function mostDownloads(): number {
  return Number(KLOR.getClient().getApplicationParameter("dpx-search-max-parallel-download-count")) || FEW;
}

/** Downloads a record to the device, unless the technician cancels that. */
export async function downloadRecord(row: RecordRow, { targetObjectName }: DPXSearchDetailMetaModel): Promise<void> {
  const { recordId } = stateOf(row);
  if (!recordId) {
    KLOR.getLoggingService().getLogger("dpxsearch-ui").error("Record Id is not found for the Current Record ");
    return;
  }
  const most = mostDownloads();
  if (running.size >= most) {
    const text = translateSearchWords("You can download maximum of {{most}} record(s) at a time.");
    KLOR.Msg.toast({ text: KLOR.string.substitute(text, { most }), duration: 2000 });
    tellStatus("cancel", row);
    return;
  }
  const dodDefer = new Deferred();
  running.set(recordId, row);
  row.dodDefer = dodDefer;
  row.set("dodstatus", "downloading");
  tellStatus("downloading", row);
  const data = { recordId, objectName: targetObjectName };
  const ask = { data, dodDefer: dodDefer.promise() };
  try {
    await request(KLOR.getCurrentApplication()!, "DPXSEARCHDELIVERY.DOWNLOAD_RECORD_ON_DEMAND", ask);
    end(row, dodDefer, "downloaded");
  } catch (fault) {
    if (end(row, dodDefer, "error")) KLOR.Msg.toast({ text: escapeMarkup(reasonOf(fault)) });
  }
}

/** Cancels the download. Parts that have already been stored are removed. */
export function cancelDownloadRecord(row: RecordRow): void {
  const { dodDefer } = row;
  if (dodDefer && end(row, dodDefer, "")) dodDefer.reject();
}

/** Does nothing if the download has already ended. */
function end(row: RecordRow, dodDefer: Deferred, status: "downloaded" | "error" | ""): boolean {
  if (row.dodDefer !== dodDefer) return false;
  running.delete(stateOf(row).recordId);
  row.dodDefer = undefined;
  row.set({ dodstatus: status, online: status === "downloaded" ? "" : "true" });
  tellStatus(status || "cancel", row);
  return true;
}

export function tellStatus(status: "downloading" | "downloaded" | "error" | "cancel", record: RecordRow): void {
  KLOR.getCurrentApplication()?.triggerEvent(
    new News("DPXSEARCH.DOWNLOAD_STATUS_CHANGED", undefined, { status, record }),
  );
}

/** Finds the reason, which servers, proxies and the device each wrap in their own way. */
export function reasonOf(fault: unknown): string {
  const { error: given } = (fault ?? {}) as { error?: { error?: unknown } };
  const error = read(given?.error ?? given);
  if (typeof error !== "object") return String(error ?? "Error Downloading");
  const { StatusCode, ResponseBody, message } = error as Record<string, unknown>;
  if (String(StatusCode) === "0") return "System is not connected to the internet";
  const [first] = [read(ResponseBody)].flat() as (undefined | { message?: unknown })[];
  return String(first?.message || ResponseBody || message || JSON.stringify(error));
}

/** Objects may arrive as JSON text. */
function read(value: unknown): unknown {
  return typeof value === "string" && /^\s*[{[]/.test(value) ? KLOR.toObject(value) : (value ?? undefined);
}
