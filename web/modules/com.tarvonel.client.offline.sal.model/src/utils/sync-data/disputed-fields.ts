/** Fields about which the technician is being asked, since others have changed them, too. */
import { ANSWERS, answersField, isSameAnswer } from "../data/fields/checklist-answers.ts";
import { READINGS, readingsField } from "../data/fields/machine-readings.ts";
import { type Disputed, type Edit, isSame, type Parts } from "./merge.ts";

/** If a field consists of parts that count like fields, such as the answers of a checklist: what reads them. */
export function partsOf(field: string): Parts | undefined {
  return new Map([
    [answersField(), ANSWERS],
    [readingsField(), READINGS],
  ]).get(field);
}

/** Leaves out what the edits no longer want to be different from the server's value. */
export function stillDisputed(disputed: Disputed, edits: readonly Edit[]): Disputed {
  const isOpen = ([field, theirs]: [string, unknown]) =>
    edits.some(({ base, mine }) => {
      if (!(field in mine) || isSame(mine[field], base[field])) return false;
      const parts = theirs && typeof theirs === "object" ? partsOf(field) : undefined;
      if (!parts) return true;
      const [own, there] = [mine[field], base[field]].map((text) => parts.read(text)) as [Answers, Answers];
      return Object.keys(theirs!).some((part) => !isSameAnswer(own.get(part), there.get(part)));
    });
  return Object.fromEntries(Object.entries(disputed).filter(isOpen));
}

type Answers = Map<string, unknown>;
