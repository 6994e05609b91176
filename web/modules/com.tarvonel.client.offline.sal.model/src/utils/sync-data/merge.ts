/**
 * Who wins when a technician and somebody else have changed the same record. Each field counts by itself:
 *
 * 1. Where only one of them has changed it, that value counts, here and at the office. Who types the former value back hasn't changed it.
 * 2. What people do side by side goes together: of 3 visits, one more on each side makes 5. So do the answers of a checklist and what is
 *    measured at a machine; only the same answer or reading counts as the same field. What formulas have found is computed anew. A
 *    number that somebody has typed is a value like any other.
 * 3. Where both have changed it and want the same, there is nothing to decide, or no longer.
 * 4. Where they want different things, the technician is asked. Until then nothing that was typed into the record goes up, the device
 *    shows what was typed here, and the office what was typed there. Who insists has the last word on what they were asked about. If
 *    others type after that into a field that the technician has typed in, too, there is a new question, about that field.
 * 5. Where the answer to a change got lost, the office may have taken it: its value there is then the technician's own, also in
 *    another spelling. The change goes up once more in any case, as one with what was typed since. A count is taken for arrived where
 *    the office's number has grown by as much. If that was a colleague's visit, one is missing; but none ever counts twice.
 * 6. Where the office has deleted what was changed here, or what a new line belongs to, the technician is asked, too. Only the office can
 *    bring it back.
 * 7. Where the technician has deleted what others have changed since, they are asked before it goes.
 *
 * An office can have its devices send whole records. It objects then as soon as anybody else has changed another field, and the
 * technician is asked about that as well.
 */
import { withoutRoundingErrors } from "#lib/utils";
import { ANSWERS, isSameAnswer } from "../data/fields/checklist-answers.ts";
import { READINGS } from "../data/fields/machine-readings.ts";
import { comparable, wordsIn } from "../data/writing/compare-rows.ts";
import type { FieldValues } from "./change.ts";
import { COUNTED, countedIn } from "./counted-fields.ts";

/**
 * What the technician has changed of a record. There may be several: what has gone up, what is on its way or waits, and what was
 * typed after that.
 */
export interface Edit {
  /** The values that the server last held in the touched fields. Empty for what has gone up: that only tells what is no news. */
  base: FieldValues;
  /** What the technician wants there. */
  mine: FieldValues;
  /** The server may have taken it, although no answer has arrived. */
  isOnItsWay?: boolean;
}

/** How the values of a field go together. Of all others either one or the other counts. */
export type Kind = "answered" | "measured" | "counted" | "noted" | "computed";

export interface Merged {
  /** The same edits, on top of what the server has now. */
  edits: Edit[];
  /**
   * Fields about which the technician has to decide. Their edits begin at the server's present values, too: the question is about these,
   * and only what comes later is news again.
   */
  disputed: string[];
  /** Whether the server holds something else in a field that a formula has filled here. */
  isComputedElsewhere: boolean;
}

/** A value as one edit has found it, and what the technician has made of it. */
interface Change {
  base: unknown;
  mine: unknown;
  isOnItsWay?: boolean;
}

interface Joined {
  mine: unknown;
  isDisputed?: boolean;
}

/** Puts the technician's change on top of another value. */
type Join = (change: Change, theirs: unknown) => Joined;

const keepMine: Join = ({ mine }) => ({ mine });
const ask: Join = ({ mine }) => ({ mine, isDisputed: true });

const JOINS: Record<Kind, Join> = {
  answered: joiningParts(ANSWERS),
  measured: joiningParts(READINGS),
  counted: ({ base, mine, isOnItsWay }, theirs) => {
    const [before, after, there] = [base, mine, theirs].map((value) => Number(value || 0)) as [number, number, number];
    // a count on its way is taken to have arrived if the server's number has grown by as much
    const hasArrived = isOnItsWay && (there - before) / (after - before) >= 1;
    return { mine: hasArrived ? there : withoutRoundingErrors(there + after - before) };
  },
  noted: keepMine,
  computed: keepMine,
};

/** `theirs` are the values that the server has now; where it says nothing of a field, that stays as it is. */
export function merge(given: readonly Edit[], theirs: FieldValues, kinds: Readonly<Record<string, Kind>> = {}): Merged {
  const edits = given.map((edit) => ({ ...edit, base: { ...edit.base }, mine: { ...edit.mine } }));
  const merged: Merged = { edits, disputed: [], isComputedElsewhere: false };
  const known = given.flatMap(({ base, mine }) => [base, mine]);
  const arrived = given.filter(({ isOnItsWay }) => isOnItsWay).map(({ mine }) => mine);
  for (const name of new Set(given.flatMap(({ base }) => Object.keys(base)))) {
    if (name === "Id" || name === COUNTED || !(name in theirs)) continue;
    const value = theirs[name];
    const touching = edits.filter(({ base }) => name in base);
    const isCounted = touching.every(({ base }) => countedIn(base).includes(name));
    const kind = isCounted ? "counted" : kinds[name];
    // two people who have counted one visit each get the same number, which is news all the same: only the number from before a count
    // isn't, nor what has gone up of it
    const begun = [touching[0]!.base, ...given.flatMap(({ base, mine }) => (name in base ? [] : [mine]))];
    const isNews =
      touching.some(({ mine }) => name in mine) &&
      !(isCounted ? begun : known).some((values) => name in values && isSame(values[name], value)) &&
      (isCounted || !arrived.some((values) => isFormOf(values[name], value)));
    if (isNews && kind === "computed") merged.isComputedElsewhere = true;
    const join = isNews ? (kind ? JOINS[kind] : ask) : keepMine;
    if (putOnTop(touching, name, value, join)) merged.disputed.push(name);
  }
  return merged;
}

/** Puts the edits on top of the server's value, one after the other. Answers whether any of them is in dispute. */
function putOnTop(edits: readonly Edit[], name: string, theirs: unknown, join: Join): boolean {
  let latest = theirs;
  let isAnyDisputed = false;
  for (const { base, mine, isOnItsWay } of edits) {
    const change = { base: base[name], mine: mine[name], isOnItsWay };
    if (!isSame(base[name], latest)) base[name] = latest ?? "";
    if (!(name in mine)) continue;
    const { mine: joined, isDisputed } = join(change, latest);
    isAnyDisputed ||= Boolean(isDisputed);
    latest = mine[name] = joined;
  }
  return isAnyDisputed;
}

/** Values that are stored as one text, such as the answers of a checklist. */
export interface Parts {
  read(text: unknown): Map<string, unknown>;
  /** Puts some of them into a text. `own` is the one that they come from. */
  write(text: unknown, parts: readonly (readonly [name: string, value: unknown])[], own: unknown): string;
}

/** Each part counts by itself, as fields do. */
function joiningParts({ read, write }: Parts): Join {
  return ({ base, mine }, theirs) => {
    try {
      const [before, there] = [read(base), read(theirs)];
      const own = [...read(mine)].filter(([name, value]) => !isSameAnswer(value, before.get(name)));
      const contested = own.filter(([name, value]) => {
        return ![value, before.get(name)].some((each) => isSameAnswer(there.get(name), each));
      });
      return { mine: write(theirs, own, mine), isDisputed: contested.length > 0 };
    } catch {
      return { mine, isDisputed: true }; // one of the texts can't be read, or has no place for it
    }
  };
}

export function isSame(one: unknown, other: unknown): boolean {
  return String(comparable(one)) === String(comparable(other));
}

/** The server keeps texts in a form of its own, such as without blanks at the end. */
export function isFormOf(sent: unknown, held: unknown): boolean {
  return wordsIn(sent) !== "" && wordsIn(sent) === wordsIn(held) && pointsIn(sent) === pointsIn(held);
}

/** "Pump 15" isn't "Pump 1.5". */
function pointsIn(value: unknown): string {
  return String(String(value).match(/\d[.,](?=\d)/g));
}
