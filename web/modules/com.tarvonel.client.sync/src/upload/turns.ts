/** Follows a record through the upload. If the server objects, the record goes once more at most. */
import { isInUse } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/refusal-in";
import type { ServerReply } from "../api.ts";
import { idsIn, partsOf } from "../sync-step/service-data.ts";

/** How far a record is in a run of the upload. One that hasn't gone up yet has no turn. */
export type Turn =
  | "sent" // and if the server says nothing of it, it waits for the next sync
  | "taken" // what was typed since may go in another pass
  | "again" // somebody else was just saving it, or there is nothing to decide: it goes once more
  | "sent again"
  | "repeated" // its first answer got lost: the server may object to nothing but what it has taken then
  | "awaits files" // the office may want its photos first
  | "next sync" // others still have it in hand
  | "over"; // the technician decides

export type Turns = Readonly<Record<string, Turn>>;

const MAY_GO: (Turn | undefined)[] = [undefined, "taken", "again"];

export function mayGo(turn: Turn | undefined): boolean {
  return MAY_GO.includes(turn);
}

export function whenSent(turn: Turn | undefined): Turn {
  return turn === "again" ? "sent again" : "sent";
}

/** If nobody has to decide about an objection, `needless` says how the record goes on. */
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

interface Objections {
  CONFLICT?: unknown;
  ERROR?: unknown;
}

/**
 * Reads an answer about uploaded records: `taken` are those that it lists. If it gives a reason without naming a record,
 * that counts for all records that it leaves out, except those that the server has taken before. Otherwise they would wait
 * for ever, and nobody would know.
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
