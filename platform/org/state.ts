import type { FastifyRequest } from "fastify";
import { Crm } from "#org/crm/crm";
import type { Records } from "#org/crm/records";
import { Refusal } from "#org/refusal";
import type { Sessions } from "#org/sign-in/sessions";
import type { Switches } from "#org/switches/switches";

/** What all services of one org share. */
export interface State {
  records: Records;
  /** What the files among the records contain, by their ids. */
  contents: Map<string, Buffer>;
  sessions: Sessions;
  switches: Switches;
}

/** The org as the person sees it who sends a request. Nobody else gets an answer. */
export function crmFor({ headers }: FastifyRequest, { records, sessions }: State, device?: string): Crm {
  const [, token = ""] = /^(?:OAuth|Bearer) (.+)$/.exec(headers.authorization ?? "") ?? [];
  const user = records.find(sessions.userOf(token) ?? "");
  if (!user) throw new Refusal(401, "SESSION_EXPIRED", "Session expired");
  return new Crm(records, user, device);
}
