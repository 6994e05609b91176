/**
 * Who wins when a technician and somebody else have changed the same record. Each field counts by itself:
 *
 * 1. If only one of them has changed it, that value counts, on the device and at the office. Typing the former value
 *    back is no change. A machine's place follows from what it is part of: see `part-links.ts`.
 * 2. Some changes are combined: if each side adds one to 3 visits, the result is 5. So are the answers of a checklist
 *    and the readings of a machine: only the same answer or reading counts as the same field. The results of formulas
 *    are computed again. A number that somebody has typed is a value like any other.
 * 3. If both want the same value, there is nothing to decide. A question that was open is settled.
 * 4. If they want different values, the technician is asked. Until then, nothing that was typed into the record is sent:
 *    the device shows the technician's values, and the office its own. A technician who insists has the last word on the
 *    fields that the question was about. If others later type into a field that the technician has changed, too, there
 *    is a new question, about that field. A technician who takes the office's version gives up everything that waits in
 *    that record, counts and answers included; in an explorer that runs alone, only the disputed fields. The beginning
 *    and the end of an appointment count as one field, and so do a record's customer and place in that explorer.
 * 5. If the answer to an upload got lost, the office may have the change: its value is then the technician's own, even
 *    if it is spelt differently. The change is sent once more in any case, together with what was typed since. A count
 *    is taken to have arrived if the office's number has grown by as much. If that was a colleague's visit, one is
 *    missing, but none is ever counted twice.
 * 6. If the office has deleted a record that was changed here, or the header of a new line, the technician is asked,
 *    too. Only the office can bring it back.
 * 7. If the technician has deleted a record that others have changed since, they are asked before the deletion is sent,
 *    and again if others go on changing the record.
 *
 * The last two are about whole records: `download/take-deletions.ts` and `upload/put-delete.ts` in the module
 * `com.tarvonel.client.sync` apply them.
 *
 * An office can have its devices send whole records. It then objects as soon as anybody else has changed another field,
 * and the technician is asked about that as well.
 */
import { withoutRoundingErrors } from "#lib/utils";
import { withBothEnds } from "../data/fields/both-ends.ts";
import { ANSWERS, isSameAnswer } from "../data/fields/checklist-answers.ts";
import { READINGS } from "../data/fields/machine-readings.ts";
import { storedPart } from "../data/writing/column-values.ts";
import { comparable, wordsIn } from "../data/writing/compare-rows.ts";
import type { FieldValues } from "./change.ts";
import { COUNTED, countedIn } from "./counted-fields.ts";

/**
 * The technician's changes to a record. There may be several edits: one that has been sent, one that is on its way or
 * waits, and one that was typed after that.
 */
export interface Edit {
  /**
   * The server's last known values of the changed fields. Empty for an edit that has been sent, which only serves to
   * recognise its values when they come back.
   */
  base: FieldValues;
  /** The technician's values. */
  mine: FieldValues;
  /** The server may have accepted it, although no answer has arrived. */
  isOnItsWay?: boolean;
}

/**
 * How both sides' values of a field are combined. In all other fields, one of them replaces the other. "mine" and "theirs" are
 * for fields that follow from another one, which says whose value counts.
 */
export type Kind = "answered" | "measured" | "counted" | "noted" | "computed" | "mine" | "theirs";

export interface Merged {
  /** The same edits, based on the server's present values. */
  edits: Edit[];
  /**
   * Fields about which the technician has to decide. Their edits are based on the server's present values, too: the
   * question is about these, and only later changes can raise another.
   */
  disputed: Disputed;
  /** Whether the server has another value in a field that a formula has filled here. */
  isComputedElsewhere: boolean;
}

/**
 * The server's values of disputed fields. If people fill a field side by side, such as the answers of a checklist, these are the
 * values of its disputed parts.
 */
export type Disputed = Record<string, unknown>;

/** A field's value before and after an edit. */
interface Change {
  base: unknown;
  mine: unknown;
  isOnItsWay?: boolean;
}

interface Joined {
  mine: unknown;
  /** The server's value if the technician has to decide. */
  disputed?: unknown;
}

/** Applies the technician's change to another value. */
type Join = (change: Change, theirs: unknown) => Joined;

const keepMine: Join = ({ mine }) => ({ mine });
const takeTheirs: Join = (_, theirs) => ({ mine: theirs ?? "" });
const ask: Join = ({ mine }, theirs) => ({ mine, disputed: theirs ?? "" });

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
  mine: keepMine,
  theirs: takeTheirs,
};

/** `theirs` are the server's present values. A field that is missing there stays as it is. */
export function merge(given: readonly Edit[], theirs: FieldValues, kinds: Readonly<Record<string, Kind>> = {}): Merged {
  const edits = given.map((edit) => ({ ...edit, base: { ...edit.base }, mine: { ...edit.mine } }));
  const merged: Merged = { edits, disputed: {}, isComputedElsewhere: false };
  const changedHere = new Set(given.flatMap(changedIn));
  for (const name of new Set(given.flatMap(({ base }) => Object.keys(base)))) {
    if (name === "Id" || name === COUNTED || !(name in theirs)) continue;
    const touching = edits.filter(({ base }) => name in base);
    const isCounted = touching.every(({ base }) => countedIn(base).includes(name));
    const kind = isCounted ? "counted" : kinds[name];
    const isChangedThere = kind === "theirs" || !given.some((edit) => explains(edit, name, theirs[name], kind));
    if (isChangedThere && kind === "computed") merged.isComputedElsewhere = true;
    const join = !isChangedThere ? keepMine : kind ? JOINS[kind] : changedHere.has(name) ? ask : takeTheirs;
    const disputed = putOnTop(touching, name, theirs[name], join);
    if (disputed !== undefined) merged.disputed[name] = disputed;
  }
  merged.disputed = withBothEnds(merged.disputed, theirs);
  return merged;
}

/** Whether an edit explains the server's value of a field, so that nobody else need have changed it. */
function explains({ base, mine, isOnItsWay }: Edit, name: string, theirs: unknown, kind?: Kind): boolean {
  // if two people count one visit each, both get the same number: it is only the technician's own if it has been sent
  if (kind === "counted" && name in base) return false;
  if ([base, mine].some((values) => name in values && isSame(values[name], theirs))) return true;
  // answers and readings stay as they were sent: if one is spelt differently, somebody has corrected it
  const isKeptAsSent = kind === "answered" || kind === "measured";
  return Boolean(isOnItsWay) && !isKeptAsSent && name in mine && isFormOf(mine[name], theirs);
}

/**
 * The fields in which the technician wants another value than before. An edit that was saved during a sync also contains what
 * was typed back, and the server may have got another value with an edit on its way.
 */
function changedIn({ base, mine, isOnItsWay }: Edit): string[] {
  const isChanged = (name: string) => isOnItsWay || (name in base && !isSame(mine[name], base[name]));
  const changed = Object.entries(mine).filter(([name]) => isChanged(name));
  return Object.keys(withBothEnds(Object.fromEntries(changed), mine));
}

/** Applies the edits to the server's value, one after the other. Returns what is in dispute. */
function putOnTop(edits: readonly Edit[], name: string, theirs: unknown, join: Join): unknown {
  let latest = theirs;
  let allDisputed: unknown;
  for (const { base, mine, isOnItsWay } of edits) {
    const change = { base: base[name], mine: mine[name], isOnItsWay };
    if (!isSame(base[name], latest)) base[name] = latest ?? "";
    if (!(name in mine)) continue;
    const { mine: joined, disputed } = join(change, latest);
    // later edits are joined with the earlier ones, so only the first has met the server's own value
    allDisputed =
      isParts(allDisputed) && isParts(disputed) ? { ...disputed, ...allDisputed } : (allDisputed ?? disputed);
    latest = mine[name] = joined;
  }
  return allDisputed;
}

function isParts(disputed: unknown): disputed is Disputed {
  return typeof disputed === "object" && disputed !== null;
}

/** Values that are stored as one text, such as the answers of a checklist. */
export interface Parts {
  read(text: unknown): Map<string, unknown>;
  /** Writes some parts into a text. `own` is the text that they come from. */
  write(text: unknown, parts: readonly (readonly [name: string, value: unknown])[], own: unknown): string;
}

/** Merges each part by itself, like a field. */
function joiningParts({ read, write }: Parts): Join {
  return ({ base, mine }, theirs) => {
    try {
      const [before, there] = [read(base), read(theirs)];
      const own = [...read(mine)].filter(([name, value]) => !isSameAnswer(value, before.get(name)));
      const contested = own.flatMap(([name, value]) => {
        const isFamiliar = [value, before.get(name)].some((each) => isSameAnswer(there.get(name), each));
        return isFamiliar ? [] : [[name, storedPart(there.get(name)) ?? ""]];
      });
      const disputed = contested.length > 0 ? Object.fromEntries(contested) : undefined;
      return { mine: write(theirs, own, mine), disputed };
    } catch {
      return { mine, disputed: theirs ?? "" }; // a text can't be read, or has no place for one of the parts
    }
  };
}

/** Blanks at the end don't count, since the server cuts them off. */
export function isSame(one: unknown, other: unknown): boolean {
  return textOf(one).trimEnd() === textOf(other).trimEnd();
}

/**
 * Whether a value is the one that was sent, in the server's own form, such as without blanks at the end. Of blanks alone,
 * nothing remains.
 */
export function isFormOf(sent: unknown, held: unknown): boolean {
  if (wordsIn(sent) === "") return textOf(sent).trim() === textOf(held).trim();
  return (wordsIn(sent) === wordsIn(held) && pointsIn(sent) === pointsIn(held)) || choicesIn(sent) === choicesIn(held);
}

/** An unticked box is as good as empty, but a 0 was typed by somebody. */
function textOf(value: unknown): string {
  return String(value) === "0" ? "0" : String(comparable(value));
}

/** The server lists several choices in an order of its own. */
function choicesIn(value: unknown): string {
  return String(value).split(";").sort().join(";");
}

/** "Pump 15" isn't "Pump 1.5", and 5 isn't -5. */
function pointsIn(value: unknown): string {
  return String(String(value).match(/\d[.,](?=\d)|(?<!\w)-(?=\d)/g));
}
