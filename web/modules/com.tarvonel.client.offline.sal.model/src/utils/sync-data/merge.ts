/**
 * Who wins when a technician and somebody else have changed the same record. Each field counts by itself:
 *
 * 1. Where only one of them has changed it, that value counts, here and at the server.
 * 2. Where both have, and want the same, there is nothing to decide.
 * 3. Where they want different things, the technician is asked. Until then nothing of the record goes up, the device keeps what was
 *    typed here, and the server what was typed there.
 * 4. What people do side by side goes together unasked: the answers of a checklist, what is measured at a machine, counted visits.
 *    Only the same answer or reading is asked about. What formulas have found is computed anew from what both have done.
 * 5. Where the answer to a change got lost, the server may have taken it: its value there is then the technician's own, also in
 *    another spelling. The change goes up once more, and what was typed since goes on from it.
 * 6. Where one has deleted what the other has changed, the technician is asked, too. What is gone at the server comes back only if the
 *    office restores it.
 * 7. What the server refuses stays here with its reason, until the technician corrects it, has it sent again, or gives it up.
 */
import { withoutNoise } from "#lib/utils";
import { ANSWERS, isSameAnswer } from "../data/answers.ts";
import { comparable, wordsIn } from "../data/compare-rows.ts";
import { READINGS } from "../data/readings.ts";
import type { FieldValues } from "./change.ts";
import { type Counts, countedBetween } from "./counted-fields.ts";

/** What the technician has changed of a record: what is to be sent, or what was typed after that. */
export interface Edit {
  /** What the server last held of the touched fields. */
  base: FieldValues;
  /** What the technician wants there. */
  mine: FieldValues;
  /** The server may have taken it, whatever became of its answer. */
  isOnItsWay?: boolean;
}

/** How the values of a field go together. Of all others either one or the other counts. */
export type Kind = "answered" | "measured" | "counted" | "noted" | "computed";

export interface Circumstances {
  kinds?: Readonly<Record<string, Kind>>;
  counts?: Counts;
  /** What has been sent of the record before, as far as the server may have it. */
  sent?: readonly FieldValues[];
  /** What the server has made of it: rounded, or as the office's rules want it. */
  answer?: FieldValues;
}

export interface Merged {
  /** The same edits, on top of what the server has now. */
  edits: Edit[];
  /** Fields about which the technician has to decide. They stay as they were. */
  disputed: string[];
  /** Whether others have something else where formulas have filled in what they found. */
  isComputedElsewhere: boolean;
}

/** One field, as the technician's edits have it and as the server has it now. */
interface Field {
  versions: Version[];
  theirs: unknown;
  /** What processes have made of it one after the other. */
  counts?: number[];
}

interface Version {
  base: unknown;
  mine: unknown;
  isOnItsWay?: boolean;
}

interface MergedField {
  versions: Version[];
  isDisputed?: boolean;
  isComputedElsewhere?: boolean;
}

/** What becomes of a field in which the server has something new; nothing where that doesn't go together with what is here. */
const JOINS: Record<Kind, (field: Field) => MergedField | undefined> = {
  answered: (field) => joinParts(field, ANSWERS),
  measured: (field) => joinParts(field, READINGS),
  counted: joinCounts,
  noted: beginAtTheirs,
  computed: (field) => ({ ...beginAtTheirs(field), isComputedElsewhere: true }),
};

/** `theirs` are the values that the server has now; where it says nothing of a field, that stays as it is. */
export function merge(given: readonly Edit[], theirs: FieldValues, circumstances: Circumstances = {}): Merged {
  const { kinds = {}, counts = {}, answer = {}, sent = [] } = circumstances;
  const edits = given.map((edit) => ({ ...edit, base: { ...edit.base }, mine: { ...edit.mine } }));
  const merged: Merged = { edits, disputed: [], isComputedElsewhere: false };
  const arrived = [...sent, ...given.flatMap(({ mine, isOnItsWay }) => (isOnItsWay ? [mine] : []))];
  for (const name of new Set(edits.flatMap(({ base }) => Object.keys(base)))) {
    if (name === "Id" || !(name in theirs)) continue;
    const isTheirs = (values: FieldValues) => name in values && isSame(values[name], theirs[name]);
    const isKnown =
      [answer, ...given.flatMap(({ base, mine }) => [base, mine])].some(isTheirs) ||
      arrived.some((values) => isFormOf(values[name], theirs[name]));
    const touching = edits.filter(({ base }) => name in base);
    const versions = touching.map(({ base, mine, isOnItsWay }) => {
      return { base: base[name], mine: name in mine ? mine[name] : base[name], isOnItsWay };
    });
    const isNews = !isKnown && touching.some(({ mine }) => name in mine);
    const field = mergeField({ versions, theirs: theirs[name], counts: counts[name] }, isNews, kinds[name]);
    for (const [index, { base, mine }] of field.versions.entries()) {
      touching[index]!.base[name] = base ?? "";
      if (name in touching[index]!.mine) touching[index]!.mine[name] = mine;
    }
    if (field.isDisputed) merged.disputed.push(name);
    if (field.isComputedElsewhere) merged.isComputedElsewhere = true;
  }
  return merged;
}

function mergeField(field: Field, isNews: boolean, kind?: Kind): MergedField {
  // two who have counted one visit each have the same number
  const joined = kind && (isNews || kind === "counted") ? JOINS[kind](field) : undefined;
  return joined ?? (isNews ? { versions: field.versions, isDisputed: true } : beginAtTheirs(field));
}

/** What the technician wants stays, on top of what the server has. */
function beginAtTheirs({ versions, theirs }: Field): MergedField {
  return {
    versions: versions.map((version) => (isSame(version.base, theirs) ? version : { ...version, base: theirs })),
  };
}

/** Values that are stored as one text, such as the answers of a checklist. */
export interface Parts {
  read(text: unknown): Map<string, unknown>;
  /** Puts some of them into a text. `own` is the one that they come from. */
  write(text: unknown, parts: readonly (readonly [name: string, value: unknown])[], own: unknown): string;
}

/** Each part counts by itself, as fields do. What was typed during a sync goes on from what was sent. */
function joinParts({ versions, theirs }: Field, { read, write }: Parts): MergedField | undefined {
  let latest = theirs;
  let isDisputed = false;
  try {
    const joined = versions.map(({ base, mine }) => {
      const [before, there] = [read(base), read(latest)];
      const own = [...read(mine)].filter(([name, value]) => !isSameAnswer(value, before.get(name)));
      const contested = own.filter(([name, value]) => {
        return ![value, before.get(name)].some((each) => isSameAnswer(there.get(name), each));
      });
      if (contested.length > 0) isDisputed = true;
      const begun = contested.map(([name]) => [name, before.get(name)] as const);
      const version = { base: isDisputed ? write(latest, begun, base) : latest, mine: write(latest, own, mine) };
      latest = version.mine;
      return version;
    });
    return { versions: joined, isDisputed };
  } catch {
    return undefined; // one of the texts can't be read, or has no place for it
  }
}

/** What processes have counted here comes on top of what others have counted. What is on its way may be among that. */
function joinCounts({ versions, theirs, counts }: Field): MergedField | undefined {
  const from = versions[0]!.base;
  const added = versions.map(({ mine }) => countedBetween(counts, from, mine));
  if (isSame(from, theirs) || versions.some(({ isOnItsWay }) => isOnItsWay) || added.includes(undefined))
    return undefined;
  return { versions: added.map((by) => ({ base: theirs, mine: withoutNoise(Number(theirs || 0) + by!) })) };
}

export function isSame(one: unknown, other: unknown): boolean {
  return String(comparable(one)) === String(comparable(other));
}

/** The server keeps texts in a form of its own, such as without blanks at the end. */
function isFormOf(sent: unknown, held: unknown): boolean {
  if (wordsIn(sent) === "" || wordsIn(sent) !== wordsIn(held)) return false;
  return [sent, held].some((value) => Number.isNaN(Number(value))) || Number(sent) === Number(held); // 15 isn't 1.5
}
