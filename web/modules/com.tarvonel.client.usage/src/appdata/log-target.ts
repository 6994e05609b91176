import { AbstractLogTarget, type LogLine, type LogTargetOptions } from "#lib/services";
import { KLOR } from "#lib/utils";
import type { RequestState } from "#modules/com.tarvonel.client.sync/src/api";
import { discreet } from "../discretion.ts";
import { GetAppData } from "./app-data.ts";
import { failureRecords } from "./failure-records.ts";

/** Receives the reports of a sync if the org's server gives no other address. */
const DEFAULT_SERVER = "https://tools.tarvonel.example";

/** In characters. A longer line loses its end, but a longer log loses its beginning, since a sync fails at the end. */
const LONGEST_LINE = 4000;
const LONGEST_LOG = 500_000;

/** The sync manager's event at the end of a sync. */
interface FinalEvent {
  syncType: string;
  allFailures?: RequestState[];
  /** The syncs that the server wants reports of: "always", "error" or "never". */
  usageLogging?: unknown;
  toolsServerURL?: string;
}

/** Collects the log lines of a sync, and has them reported at the end if the server asks for that. */
export class LogTarget extends AbstractLogTarget {
  #lines = "";
  #isCapturing = false;

  constructor(options?: LogTargetOptions) {
    super(options);
    this.registerEvents();
  }

  override log(message: unknown, { timeStamp, source }: LogLine): void {
    if (!this.#isCapturing) return;
    const text = discreet(this.textOf(message).slice(0, LONGEST_LINE));
    this.#lines += `${timeStamp}: ${source} ${text}\n`;
    if (this.#lines.length > LONGEST_LOG) this.#lines = newerHalf(this.#lines);
  }

  getAllLogs(): string {
    return this.#lines;
  }

  clearLogs(): void {
    this.#lines = "";
  }

  captureLogs(): void {
    this.#isCapturing = true;
  }

  skipLogs(): void {
    this.#isCapturing = false;
  }

  registerEvents(): void {
    const manager = KLOR.getClient().getServiceInstance("com.tarvonel.client.syncmanager")!;
    manager.bind("SYNC_STARTED", () => this.captureLogs());
    manager.bind("SYNC_FAILED", ({ data }) => this.#finish(data as FinalEvent, "error"));
    manager.bind("SYNC_COMPLETED", ({ data }) => this.#finish(data as FinalEvent, "success"));
  }

  #finish(event: FinalEvent, logType: "error" | "success"): void {
    const { syncType, allFailures, usageLogging, toolsServerURL } = event;
    const isWanted = usageLogging === "always" || (usageLogging === "error" && logType === "error");
    const logs = this.getAllLogs();
    this.skipLogs();
    this.clearLogs();
    if (!isWanted || !isLaptop()) return;
    new GetAppData().processErrors({
      syncType,
      logs,
      logType,
      exceptions: { errorRecords: failureRecords(allFailures) },
      toolsServerURL: toolsServerURL || DEFAULT_SERVER,
    });
  }
}

function newerHalf(lines: string): string {
  return lines.slice(lines.indexOf("\n", lines.length / 2) + 1);
}

/** Only a laptop's container can keep reports that could not be sent. */
function isLaptop(): boolean {
  return ["laptop", "QDL"].includes(String(KLOR.getClient().getApplicationParameter("client-type")));
}
