/** Decides what goes to the server in a pass of the upload, and why the rest has to wait. */
import { isNewcomer, type References } from "./local-references.ts";
import { mayGo, type Turns } from "./turns.ts";

export type Reason =
  | "decision" // the technician decides, or the server has objected in this run
  | "value" // it is a new record that can't go yet, for example without a required value, or belongs to one
  | "id" // it refers to a new record that the server has yet to give an id
  | "request" // the explorer has asked for a few new records, and it isn't one of them
  | "files" // the office takes no more files once it has this change
  | "lines"; // the office may lock an order that is completed, and then refuses its lines

/** The reasons, by the ids of the records that wait. */
export type Waiting = Record<string, Reason>;

export interface Facts {
  /** Records that stay in any case, and those that an earlier step of this pass has held back. */
  waiting: Readonly<Waiting>;
  turns: Turns;
  /** Changed lines, each with its order. A line that moves to another order is listed with both. */
  lines?: readonly { Id: string; header: string; isDeleted?: unknown }[];
  /**
   * Orders that go up in a pass after all of their lines. Otherwise the office might lock them, or they would overwrite what
   * the org's own code changes in them when the lines arrive. Other orders wait only for lines that can't go yet.
   */
  last?: ReadonlySet<string>;
  /**
   * New records that the explorer has asked for. If there are any, they go with all records that they refer to, and nothing
   * else does.
   */
  wanted?: readonly string[];
}

/**
 * Returns which records stay, and why. If new records refer to each other in a circle, the first of them goes without its
 * references.
 */
export function planPass(ids: readonly string[], references: References, facts: Facts): Waiting {
  const { turns, lines = [], last = new Set(), wanted = [] } = facts;
  const waiting: Waiting = { ...facts.waiting };
  const own = new Set(ids);
  const isNew = (id: string) => isNewcomer(id, references);
  const namedBy = (id: string) => references[id] ?? [];

  for (const id of ids) {
    if (!mayGo(turns[id])) waiting[id] ??= turns[id] === "awaits files" ? "files" : "decision";
  }
  const isIncomplete = (id: string) =>
    waiting[id] === undefined && namedBy(id).some((name) => waiting[name] === "value");
  for (let found = ids.filter(isIncomplete); found.length > 0; found = ids.filter(isIncomplete)) {
    for (const id of found) waiting[id] = "value";
  }
  if (wanted.length > 0) {
    const needed = new Set(wanted);
    for (const id of needed) {
      if (!waiting[id]) for (const name of namedBy(id)) needed.add(name); // the loop goes on with these
    }
    for (const id of ids) if (!needed.has(id)) waiting[id] ??= "request";
    return waiting;
  }
  for (const id of ids) if (namedBy(id).some(isNew)) waiting[id] ??= "id";

  const leadsTo = (goal: string, id: string, passed: Set<string>): boolean =>
    namedBy(id).some((name) => {
      if (name === goal) return true;
      if (waiting[name] !== "id" || passed.has(name)) return false;
      return leadsTo(goal, name, passed.add(name));
    });
  const first = ids.find((id) => waiting[id] === "id" && isNew(id) && leadsTo(id, id, new Set()));
  if (first) delete waiting[first];

  /** Whether the record goes in this pass or the next sync, or waits only for records that do. */
  const isComing = (id: string, passed: Set<string>): boolean => {
    if (passed.has(id)) return false;
    passed.add(id);
    if (waiting[id] === "id") return namedBy(id).some((name) => isNew(name) && isComing(name, passed));
    return turns[id] === "next sync" || (!waiting[id] && mayGo(turns[id]));
  };
  for (const { Id, header, isDeleted } of lines) {
    const holdsBack = waiting[Id] === "id" || (last.has(header) && (isDeleted || own.has(Id) || isNew(Id)));
    if (holdsBack && own.has(header) && isComing(Id, new Set())) waiting[header] ??= "lines";
  }
  return waiting;
}
