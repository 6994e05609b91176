import { KLOR } from "#lib/utils";
import { getConsole } from "../utils/colleagues.ts";
import { Expressions, type OfflineRecord } from "../utils.ts";

export interface Qualification {
  /** False if the process isn't one of this application's. */
  isDPXProcess: boolean;
  isQualified: boolean;
  /** Why the record doesn't qualify. */
  errorMessage?: string;
}

export interface QualificationRequest {
  recordId: string | null;
  /** The record itself, if it has no id. */
  record?: OfflineRecord | null;
  processId: string;
  /** The message if the process has none of its own. */
  defaultMessage(): string;
}

/** Tells the callback whether the process may open on the record. If that can't be found out, it may. */
export function qualify(
  { recordId, record: data, processId, defaultMessage }: QualificationRequest,
  callback: (qualification: Qualification) => void,
): void {
  Expressions.evaluate({ recordId, data, processId, returnMessage: true })
    .done(([verdict]) => {
      const { result: isQualified, message } = verdict as { result: boolean; message?: string };
      if (!isQualified) getConsole()?.getRoot?.()?.hideLoading?.();
      callback({ isDPXProcess: true, isQualified, errorMessage: isQualified ? "" : message || defaultMessage() });
    })
    .fail(() => {
      const logger = KLOR.getLoggingService().getLogger("OFFLINE-SAL-MODEL-PlatformSpecifics");
      logger.error("IGNORING ERROR: Failed to get expressions in GetObjectData");
      callback({ isDPXProcess: true, isQualified: true });
    });
}
