import { DatetimeUtil } from "#lib/datetimeutils";
import { KLOR } from "#lib/utils";

/** Turns the text of a field into the value that rules and formulas work with. A date becomes the technician's midnight. */
export function typedValue(value: unknown, type?: string): unknown {
  if (typeof value === "object" || value === undefined) return value;
  switch (type) {
    case "boolean":
      return value === true || value === "true";
    case "date":
    case "datetime":
      return value ? dateOf(value as string, type) : value;
    case "double":
    case "percent":
    case "currency":
      return typeof value === "string" ? Number(value) : value;
    default:
      return value;
  }
}

function dateOf(text: string, type: string): Date {
  const date = DatetimeUtil.parseDate(text);
  if (!DatetimeUtil.isValidDate(date)) {
    KLOR.getLoggingService().getLogger("DPXDELIVERY-SAL_DATA").error(`Invalid Date Object;${text}`);
  } else if (type === "date") {
    date.setHours(0, 0, 0);
  }
  return date;
}
