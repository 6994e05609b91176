import type { Moment } from "#org/crm/times";
import type { Dialect } from "#org/switches/dialects";
import type { Mishap } from "#org/switches/mishaps";

/** Changes the org's behaviour. Tests and people use the switches while the org runs. */
export interface Switches {
  /** Milliseconds by which every answer is delayed. */
  delay: number;
  /** The most records on one page of a long answer. */
  pageSize: number;
  /** The most characters of an answer for which the product's service has enough memory. */
  memory: number;
  /** Milliseconds for which the login server works on a new access token. Meanwhile it refuses the same refresh token. */
  renewalTime: number;
  /** Nobody belongs to a group of mobile technicians. */
  noProfile: boolean;
  /** Settings have their second value, where there is one. */
  secondSettings: boolean;
  /** Settings whose value differs from the demonstration's, by name. */
  settings: Record<string, string>;
  /** The explorer's new records are stored again each time they are sent. */
  forgetsLocalIds: boolean;
  /**
   * How many of the next changes from devices are reported as conflicts, whoever has changed the record last, and even if the
   * technician insists.
   */
  objections: number;
  /** For which syncs laptops send a report. */
  usageLogging: "always" | "error" | "never";
  /** When a consultant changed the configuration; undefined if it is unchanged. */
  newerConfiguration?: Moment;
  /** Writes answers in other forms, as other orgs do. */
  dialects: Dialect[];
  /** The mishaps that requests and their answers suffer: see mishaps.ts. */
  mishaps: Mishap[];
}

export function allOff(): Switches {
  return {
    delay: 0,
    pageSize: 2000,
    memory: Number.POSITIVE_INFINITY,
    renewalTime: 20,
    noProfile: false,
    secondSettings: false,
    settings: {},
    forgetsLocalIds: false,
    objections: 0,
    usageLogging: "never",
    dialects: [],
    mishaps: [],
  };
}
