import type { FastifyRequest } from "fastify";
import { Crm } from "#org/crm/crm";
import type { Store } from "#org/crm/demonstration";
import { fullId } from "#org/crm/ids";
import { Refusal } from "#org/refusal";
import type { Runs } from "#org/service/runs";
import type { Sessions } from "#org/sign-in/sessions";
import type { Switches } from "#org/switches/switches";

export const ORG_ID = fullId("00D#1");
/** The group of all mobile technicians. */
export const PROFILE_ID = fullId("a2P#90");

/** What all services of one org share. */
export interface State extends Store {
  sessions: Sessions;
  runs: Runs;
  switches: Switches;
}

/** The org as the person sees it who sends a request. Nobody else gets an answer. */
export function crmFor(request: FastifyRequest, { records, sessions }: State, device?: string): Crm {
  const user = records.find(sessions.userOf(tokenOf(request)) ?? "");
  if (!user) throw new Refusal(401, "SESSION_EXPIRED", "Session expired");
  return new Crm(records, user, device);
}

export function tokenOf({ headers }: FastifyRequest): string {
  return /^(?:OAuth|Bearer) (.+)$/.exec(headers.authorization ?? "")?.[1] ?? "";
}
