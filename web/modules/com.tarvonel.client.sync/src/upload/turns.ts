/** Follows a record through the upload. If the server objects, the record is sent at most once more. */
import { isInUse } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/refusal-in";
import type { ServerReply } from "../api.ts";
import { idsIn, partsOf } from "../sync-step/service-data.ts";

/** How far a record has got in a run of the upload. It has no turn until it has gone up. */
export type Turn =
  | "sent" // if the server says nothing about it, it waits for the next sync
  | "taken" // later input may go in another pass
  | "again" // somebody else was just saving it, or there is nothing to decide: it goes once more
  | "insisting" // the server has objected without having news: it goes once more, now with the technician's last word
  | "sent again"
  | "repeated" // the first answer got lost: the server may object only to what it took at that time
  | "awaits files" // the office may want its photos first
  | "next sync" // others are still saving it
  | "over"; // the technician decides

export type Turns = Readonly<Record<string, Turn>>;

const MAY_GO: (Turn | undefined)[] = [undefined, "taken", "again", "insisting"];

export function mayGo(turn: Turn | undefined): boolean {
  return MAY_GO.includes(turn);
}

export function goesAgain(turn: Turn | undefined): boolean {
  return turn === "again" || turn === "insisting";
}

export function whenSent(turn: Turn | undefined): Turn {
  return goesAgain(turn) ? "sent again" : "sent";
}

/** If nobody has to decide about an objection, `needless` says what happens to the record next. */
export function whenAnswered(turn: Turn | undefined, { kind, reason }: Verdict, needless?: Turn): Turn {
  if (kind === "taken") return "taken";
  if (turn !== "sent again") return needless ?? (isInUse(reason) ? "again" : "over");
  return needless === "next sync" || isInUse(reason) ? "next sync" : "over";
}

/** What the server's answer says about a record. */
export interface Verdict {
  kind: "taken" | "disputed" | "refused";
  /** In the server's words. */
  reason: string;
}

export type Verdicts = ReadonlyMap<string, Verdict>;

export interface Objections {
  CONFLICT?: unknown;
  ERROR?: unknown;
}

/**
 * Reads an answer about uploaded records. `taken` are those that it lists. If the answer gives a reason without naming a
 * record, that counts for all records that it leaves out, except those that the server has taken before. Otherwise they would
 * wait for ever, and nobody would know.
 */
export function readVerdicts(
  { success, message }: Pick<ServerReply, "success" | "message">,
  { CONFLICT, ERROR }: Objections,
  { sent, taken, turns = {} }: { sent: readonly string[]; taken: readonly string[]; turns?: Turns },
): Verdicts {
  const objections = [...reasonsIn("disputed", CONFLICT), ...reasonsIn("refused", ERROR)];
  if (success === false) objections.push({ kind: "refused", reason: message || "Unexpected Error", ids: [] });
  const named = objections.map(({ ids, ...verdict }) => ({ ...verdict, ids: ids.filter((id) => sent.includes(id)) }));
  const mentioned = new Set([...taken, ...named.flatMap(({ ids }) => ids)]);
  const leftOut = sent.filter((id) => !mentioned.has(id) && turns[id] !== "taken");
  const verdicts = new Map<string, Verdict>(taken.map((id) => [id, { kind: "taken", reason: "" }]));
  for (const { kind, reason, ids } of named) {
    for (const id of ids.length > 0 ? ids : leftOut) verdicts.set(id, { kind, reason });
  }
  return verdicts;
}

function reasonsIn(kind: Verdict["kind"], objections: unknown): (Verdict & { ids: string[] })[] {
  return partsOf(objections)
    .flatMap(Object.entries)
    .map(([reason, ids]) => ({ kind, reason, ids: idsIn(ids) }));
}
