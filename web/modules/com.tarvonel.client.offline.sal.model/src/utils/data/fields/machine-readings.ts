/**
 * All that is measured at a machine is stored as one text, with the office's layout of it. People measure side by side: what one
 * of them has changed is put into what is there.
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

/** They stay in the office's layout, and fail where that has no place for them any more. */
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
