import type { Moment } from "#org/crm/times";
import type { Dialect } from "#org/switches/dialects";
import type { Mishap } from "#org/switches/mishaps";

/** What is different while it is thrown. Tests and people do it while the org runs. */
export interface Switches {
  /** Milliseconds that every answer takes longer. */
  delay: number;
  /** Records that a page of a long answer holds at most. */
  pageSize: number;
  /** Nobody belongs to a group of mobile technicians any more. */
  noProfile: boolean;
  /** The second value of each setting counts. */
  secondSettings: boolean;
  /** Settings that have another value than the demonstration's, by their names. */
  settings: Record<string, string>;
  /** An explorer's new records are taken for new ones each time they come. */
  forgetsLocalIds: boolean;
  /** So many of the next changes that devices send are disputed, whoever has changed the record last, and also when they insist. */
  objections: number;
  /** Of which syncs laptops report how they went. */
  usageLogging: "always" | "error" | "never";
  /** Since when a consultant has changed the configuration. */
  newerConfiguration?: Moment;
  /** Says the same in other words, as other orgs do. */
  dialects: Dialect[];
  /** What goes wrong with requests and their answers: see mishaps.ts. */
  mishaps: Mishap[];
}

export function allOff(): Switches {
  return {
    delay: 0,
    pageSize: 2000,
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
