/**
 * All that is measured at a machine is stored as one text, with the office's layout of it. People measure side by side: what one
 * of them has changed is put into what is there.
 */
import { packageName } from "#lib/utils";
import type { Field, MergedField, Version } from "../sync-data/merge.ts";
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
 * Puts what was measured here into what others have measured, or laid out anew. Where both have measured the same, each text keeps
 * its own. Nothing where the office has taken away what was measured.
 */
export function joinReadings({ versions, theirs }: Field): MergedField | undefined {
  const joined: Version[] = [];
  let isDisputed = false;
  let latest = theirs; // what was typed during a sync goes on from there
  try {
    for (const { base, mine } of versions) {
      const [known, there] = [readingsIn(base), readingsIn(latest)];
      const earlier = (place: string) => known.get(place)?.defaultValue;
      const own = [...readingsIn(mine)]
        .map(([place, { defaultValue }]) => [place, defaultValue] as const)
        .filter(([place, value]) => !isSameAnswer(value, earlier(place)));
      if (own.some(([place]) => !there.has(place))) return undefined;
      const contested = own.filter(([place, value]) => {
        return ![value, earlier(place)].some((each) => isSameAnswer(there.get(place)!.defaultValue, each));
      });
      isDisputed ||= contested.length > 0;
      const before = contested.map(([place]) => [place, earlier(place)] as const);
      joined.push({ base: withReadings(latest, before), mine: withReadings(latest, own) });
      latest = joined.at(-1)!.mine;
    }
  } catch {
    return undefined; // what can't be read
  }
  return { versions: joined, isDisputed };
}

function withReadings(text: unknown, values: readonly (readonly [place: string, value: unknown])[]): unknown {
  if (values.length === 0) return text;
  const payload = JSON.parse(String(text)) as Payload;
  const readings = placesIn(payload);
  for (const [place, value] of values) readings.get(place)!.defaultValue = value;
  return JSON.stringify(payload);
}

function readingsIn(text: unknown): Map<string, Reading> {
  return placesIn(JSON.parse(String(text)));
}

/** Several may have the same name, also in one section. */
function placesIn({ fields }: Payload): Map<string, Reading> {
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
