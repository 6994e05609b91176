import { DatetimeUtil } from "#lib/datetimeutils";
import { listOf } from "../impl/page-data.ts";
import { shareFields } from "../utils/meta-data/describes.ts";
import { storedTime } from "./pairs.ts";
import type { Pair, SaveRequest } from "./save-request.ts";

/** A time as records hold it. Formulas leave the seconds out, and a copied day means its beginning. */
const STORED_TIME = /^\d{4}-\d\d-\d\d( \d\d:\d\d(:\d\d)?)?$/;

/**
 * Code snippets calculate with the technician's own clock, while records hold GMT. Converts the times of a request to
 * the device's time, and returns a function that converts those in the snippet's answer back.
 */
export async function readByDeviceClock(request: SaveRequest): Promise<(answer: SaveRequest) => void> {
  const names = await timeFieldsOf(request);
  const format = DatetimeUtil.getSaveFormat("dateTime");
  // when the clocks go back, one time on the clock stands for two moments
  const stored = new Map<string, string>();
  changeTimes(request, names, (held, place) => {
    const time = storedTime(held);
    if (!isStored(time)) return time;
    const shown = DatetimeUtil.getFormattedDatetime(DatetimeUtil.parseGMTDate(time), format);
    stored.set(`${place} ${shown}`, time);
    return shown;
  });
  return (answer) =>
    changeTimes(answer, names, (time, place) => {
      if (!isStored(time)) return storedTime(time); // a time written by the script language contains its own time zone
      const known = stored.get(`${place} ${time}`);
      return known ?? DatetimeUtil.getFormattedUTCDatetime(DatetimeUtil.parseDate(time), format);
    });
}

function isStored(time: unknown): time is string {
  return typeof time === "string" && STORED_TIME.test(time);
}

async function timeFieldsOf({ headerRecord, detailRecords }: SaveRequest): Promise<Set<string>> {
  const objects = new Set([headerRecord, ...detailRecords].map(({ objName }) => objName));
  const fields = await Promise.all(Array.from(objects, shareFields));
  return new Set(fields.flat().flatMap(({ name, type }) => (type === "datetime" ? name : [])));
}

function changeTimes(
  { headerRecord, detailRecords }: SaveRequest,
  names: Set<string>,
  change: (time: unknown, place: string) => unknown,
): void {
  const records = [headerRecord, ...listOf(detailRecords)].flatMap((section) => listOf(section?.records));
  for (const { targetRecordId, targetRecordAsKeyValue } of records) {
    for (const pair of listOf<Pair>(targetRecordAsKeyValue)) {
      if (!names.has(pair.key)) continue;
      for (const part of ["value", "value1"] as const) {
        if (pair[part]) pair[part] = change(pair[part], `${targetRecordId} ${pair.key}`);
      }
    }
  }
}
