/*
 * Runs `destinationOf` through a table of cases. Each has a record id, the rows that the logs hold
 * about it, the circumstances, and the expected log with "known" or "new".
 */
import { expect, it } from "vitest";
import type { LoggedChange } from "./change.ts";
import { type Circumstances, destinationOf } from "./which-log.ts";

const KNOWN = "a0W000000000001AAA";
const NEW = "a0W_local_1700000000000_1";

const waits = { operation: "update" } as const;
const sent = { operation: "update", isSent: true } as const;
/**
 * Only `changeType` puts a row into the client log. The other rows here lack it and count as
 * uploads.
 */
const toReplay = { operation: "update", changeType: "client" } as const;
/**
 * A sent insert makes the record known, but unlike a sent update it doesn't make later changes
 * queue.
 */
const newAndSent = { operation: "insert", isSent: true } as const;

it.each<[string, string, Partial<LoggedChange>[], Partial<Circumstances>, string]>([
  ["the first change", KNOWN, [], {}, "upload, known"],
  ["one that joins an earlier one", KNOWN, [waits], {}, "upload, known"],
  ["one during a sync", KNOWN, [waits], { isSyncRunning: true }, "client, known"],
  ["one behind an edit that has to be replayed", KNOWN, [waits, toReplay], {}, "client, known"],
  ["one behind an edit whose answer got lost", KNOWN, [sent], {}, "client, known"],
  ["the replay itself", KNOWN, [sent, toReplay], { isReplay: true }, "upload, known"],
  ["a rewritten row that waits", KNOWN, [toReplay], { isReplay: true, isSyncRunning: true }, "client, known"],
  ["one of a new record", NEW, [{ operation: "insert" }], {}, "upload, new"],
  ["one of a new record whose answer got lost", NEW, [newAndSent], {}, "upload, known"],
  ["one of a new record whose deletion a sync has noted", NEW, [{ operation: "delete" }], {}, "upload, known"],
])("%s goes to the right log", (_, Id, rows, now, expected) => {
  // All rows get the tested id, since `destinationOf` ignores those of other records.
  const held = rows.map((row) => ({ Id, modifiedAt: "", ...row }) as LoggedChange);
  const { log, isKnown } = destinationOf(Id, held, { isSyncRunning: false, ...now });
  expect(`${log}, ${isKnown ? "known" : "new"}`).toBe(expected);
});
