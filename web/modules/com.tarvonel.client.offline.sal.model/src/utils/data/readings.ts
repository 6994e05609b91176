/**
 * All that is measured at a machine is stored as one text, with the office's layout of it. People measure side by side: what one
 * of them has changed is put into what is there.
 */
import { packageName } from "#lib/utils";
import { isSameAnswer } from "./answers.ts";

interface Reading {
  label: string;
  defaultValue?: unknown;
}

interface Payload {
  fields: { title?: string; technicalAttributes?: Reading[] }[];
}

export function readingsField(): string {
  return packageName("SM_Attr_Payload__c");
}

/**
 * Nothing where that can't be: the office has taken away what was measured, or somebody else has measured the same, and the
 * technician doesn't insist.
 */
export function withReadings(
  theirs: unknown,
  { before, after, isInsisting }: { before: unknown; after: unknown; isInsisting: boolean },
): string | undefined {
  try {
    const payload = JSON.parse(String(theirs)) as Payload;
    const [there, known] = [readingsIn(payload), readingsIn(JSON.parse(String(before)))];
    for (const [place, { defaultValue: typed }] of readingsIn(JSON.parse(String(after)))) {
      const earlier = known.get(place)?.defaultValue;
      if (isSameAnswer(typed, earlier)) continue;
      const reading = there.get(place);
      const isOpen = [typed, earlier].some((value) => isSameAnswer(reading?.defaultValue, value));
      if (!reading || !(isOpen || isInsisting)) return undefined;
      reading.defaultValue = typed;
    }
    return JSON.stringify(payload);
  } catch {
    return undefined; // what can't be read
  }
}

/** Several may have the same name, also in one section. */
function readingsIn({ fields }: Payload): Map<string, Reading> {
  const readings = new Map<string, Reading>();
  for (const { title, technicalAttributes } of fields) {
    for (const reading of technicalAttributes ?? []) {
      let place = JSON.stringify([title, reading.label]);
      while (readings.has(place)) place += "+";
      readings.set(place, reading);
    }
  }
  return readings;
}
