import type { FastifyRequest } from "fastify";
import { Crm } from "#org/crm/crm";
import { fillWithDemonstration, type Store } from "#org/crm/demonstration";
import { fullId } from "#org/crm/ids";
import { Records } from "#org/crm/records";
import { Refusal } from "#org/refusal";
import { Runs } from "#org/service/runs";
import { InsertBook } from "#org/service/uploads/insert-book";
import { Sessions } from "#org/sign-in/sessions";
import { demonstrationServices, type WebServiceCall, type WebServices } from "#org/soap/web-services";
import { allOff, type Switches } from "#org/switches/switches";
import type { UsageReport } from "#org/usage/usage-reports";

export const ORG_ID = fullId("00D#1");
/** The group of all mobile technicians. */
export const PROFILE_ID = fullId("a2P#90");

/** What all services of one org share. */
export interface State extends Store {
  /** Where clients find the org, once it listens. */
  address: string;
  sessions: Sessions;
  /** The origins of pages that got a token from the login page. */
  signedInPages: Set<string>;
  runs: Runs;
  insertBook: InsertBook;
  webServices: WebServices;
  /** All calls of the org's own web services. */
  webServiceCalls: WebServiceCall[];
  usageReports: UsageReport[];
  /** The number of records, as a multiple of the usual one. */
  scale: number;
  /** The moment from which the demonstration counts its dates. */
  begun: number;
  switches: Switches;
}

export function createState(scale: number): State {
  const state: State = {
    address: "",
    records: new Records(),
    contents: new Map(),
    sessions: new Sessions(),
    signedInPages: new Set(),
    runs: new Runs(),
    insertBook: new InsertBook(),
    webServices: { ...demonstrationServices },
    webServiceCalls: [],
    usageReports: [],
    switches: allOff(),
    scale,
    begun: 0,
  };
  beginAnew(state);
  return state;
}

/** Resets the org to its first day, with all dates counted from that moment. Everybody stays signed in. */
export function beginAnew(state: State, begun = Date.now()): void {
  state.records.clear();
  state.contents.clear();
  state.insertBook.clear();
  state.webServiceCalls.length = 0;
  state.usageReports.length = 0;
  state.switches.newerConfiguration = undefined;
  state.begun = begun;
  fillWithDemonstration(state, { scale: state.scale, now: begun });
}

/** The org as seen by the person who sends a request. */
export function crmFor(request: FastifyRequest, state: State, device?: string): Crm {
  return crmOf(tokenOf(request), state, device);
}

/** The org as seen by the owner of a token. Any other token is refused. */
export function crmOf(token: string, { records, sessions }: State, device?: string): Crm {
  const session = sessions.find(token);
  const user = session && records.find(session.userId);
  if (!user) throw new Refusal(401, "Session expired or invalid", "INVALID_SESSION_ID");
  // colleagues who share a device still have to get each other's changes
  return new Crm(records, user, device ? `${user.Id}@${device}` : session.id);
}

export function tokenOf({ headers }: FastifyRequest): string {
  return /^(?:OAuth|Bearer) (.+)$/.exec(headers.authorization ?? "")?.[1] ?? "";
}
