import type { FieldValues } from "../../sync-data/change.ts";

/** The fields that hold the beginning and the end of an appointment. */
const END = /^(?:\w+__)?(?:Start|End)DateTime(?:__c)?$/;
const WHOLE_DAY = /^(?:\w+__)?IsAllDayEvent(?:__c)?$/;

/**
 * Adds the beginning and the end of an appointment to changed values that contain one of them: if others have moved it,
 * a new end alone could be before its beginning. The ends of whole days have another meaning than times, so they also go
 * together with the tick for whole days.
 */
export function withBothEnds<Values extends FieldValues>(values: Values, row: FieldValues): Values {
  if (!Object.keys(values).some((column) => END.test(column) || WHOLE_DAY.test(column))) return values;
  return { ...Object.fromEntries(Object.entries(row).filter(([column]) => END.test(column))), ...values };
}
