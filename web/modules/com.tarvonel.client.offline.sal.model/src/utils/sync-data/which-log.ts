import { isLocalId, type LoggedChange } from "./change.ts";

/**
 * "upload" is the log that the data sync sends. The changes in "client" wait for the end of the running sync, and are
 * then replayed.
 */
export type Side = "upload" | "client";

export interface Circumstances {
  /** The upload of a running sync must not be disturbed. */
  isSyncRunning: boolean;
  /** Set by sync steps that move or rewrite changes in the logs. */
  isReplay?: boolean;
}

export interface Destination {
  log: Side;
  /** Whether the server may have the record, and has to be told when it is deleted. */
  isKnown: boolean;
}

/** Decides which log takes a change of a record, by the rows that both have about it. */
export function destinationOf(recordId: string, stored: readonly LoggedChange[], now: Circumstances): Destination {
  const rows = stored.filter(({ Id }) => Id === recordId);
  const uploads = rows.filter((row) => logOf(row) === "upload");
  const hasToBeReplayed = uploads.length < rows.length;
  const hasLostAnswer = uploads.some(({ isSent, operation }) => isSent && operation === "update");
  const hasToQueue = !now.isReplay && (hasToBeReplayed || hasLostAnswer); // later changes queue behind these
  return {
    log: now.isSyncRunning || hasToQueue ? "client" : "upload",
    // a sync may have seen the deletion already, and have logged it for the server
    isKnown: !isLocalId(recordId) || uploads.some(({ isSent, operation }) => isSent || operation === "delete"),
  };
}

export function logOf({ changeType }: LoggedChange): Side {
  return changeType ? "client" : "upload";
}
