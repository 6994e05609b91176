import { DatetimeUtil } from "#lib/datetimeutils";
import type { EventRow } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxeventdeliveryoperations";

/** A field's name in braces, or the "\n" with which the org's settings write a new line. */
const PLACE = /\{(.*?)\}|\\n/g;

/** The text that the org wants on an event: its template, filled with the event's fields. */
export function buildSubject(
  row: EventRow,
  template?: string | null,
  recordNames?: Record<string, string> | null,
  fieldTypes?: Record<string, string> | null,
): string {
  const shownValue = (field: string) => {
    const value = row[field];
    switch (fieldTypes?.[field]) {
      case "reference":
        return recordNames?.[String(value)];
      case "datetime":
        return DatetimeUtil.getFormattedDatetime(value as string);
      default:
        return value;
    }
  };
  const subject = (template ?? "").replace(PLACE, (_, field?: string) =>
    field === undefined ? "\n" : String(shownValue(field) ?? ""),
  );
  return subject.trim(); // if this is empty, the event shows its usual text
}
