import { isLocalId, type LoggedChange } from "./change.ts";

/** The log that the data sync uploads, or the one whose changes wait until a sync has ended, and are replayed then. */
export type Side = "upload" | "client";

export interface Circumstances {
  /** Nothing may disturb its upload. */
  isSyncRunning: boolean;
  /** A sync step moves or rewrites what the logs hold already. */
  isReplay?: boolean;
}

export interface Destination {
  log: Side;
  /** Whether the server may have the record, and has to hear when it is deleted. */
  isKnown: boolean;
}

/** Which log takes a change of a record, by the rows that both have of it. */
export function destinationOf(recordId: string, stored: readonly LoggedChange[], now: Circumstances): Destination {
  const rows = stored.filter(({ Id }) => Id === recordId);
  const uploads = rows.filter((row) => logOf(row) === "upload");
  const hasToBeReplayed = uploads.length < rows.length;
  const hasLostAnswer = uploads.some(({ isSent, operation }) => isSent && operation === "update");
  const hasToQueue = !now.isReplay && (hasToBeReplayed || hasLostAnswer); // what is newer comes behind it
  return {
    log: now.isSyncRunning || hasToQueue ? "client" : "upload",
    // a sync may have seen the deletion already, and have noted it to be told
    isKnown: !isLocalId(recordId) || uploads.some(({ isSent, operation }) => isSent || operation === "delete"),
  };
}

export function logOf({ changeType }: LoggedChange): Side {
  return changeType ? "client" : "upload";
}
