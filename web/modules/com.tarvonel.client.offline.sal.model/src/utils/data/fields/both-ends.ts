import type { FieldValues } from "../../sync-data/change.ts";

/** Of an appointment. */
const END = /^(?:\w+__)?(?:Start|End)DateTime(?:__c)?$/;
const WHOLE_DAY = /^(?:\w+__)?IsAllDayEvent(?:__c)?$/;

/**
 * The ends belong together: where others have moved an appointment, a new end alone could lie before its start. Those of whole
 * days are no times of the day.
 */
export function withBothEnds<Values extends FieldValues>(values: Values, row: FieldValues): Values {
  if (!Object.keys(values).some((column) => END.test(column) || WHOLE_DAY.test(column))) return values;
  return { ...Object.fromEntries(Object.entries(row).filter(([column]) => END.test(column))), ...values };
}
