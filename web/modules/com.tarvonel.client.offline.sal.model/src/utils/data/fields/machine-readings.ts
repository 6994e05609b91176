/**
 * The readings of a machine. They are stored as one text, in a layout that the office has made. Several people may take
 * readings at the same time, so a save puts only the changed ones into the text.
 */
import { packageName } from "#lib/utils";
import type { Parts } from "../../sync-data/merge.ts";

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

/** Readings go into the office's present layout. Writing fails if one has no place there any more. */
export const READINGS: Parts = {
  read: (text) => {
    const readings = readingsIn(JSON.parse(String(text)));
    return new Map([...readings].map(([place, { defaultValue }]) => [place, defaultValue]));
  },
  write: (text, values) => {
    const payload = JSON.parse(String(text)) as Payload;
    const readings = readingsIn(payload);
    for (const [place, value] of values) readings.get(place)!.defaultValue = value;
    return JSON.stringify(payload);
  },
};

/** By their place in the layout. Several may have the same name, even in one section. */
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
