import { toServersTimeOfDay } from "#lib/datetimeutils/time-of-day";
import { KLOR, NUMBER_TYPES } from "#lib/utils";
import type { ReducedDescribe, SyncRecord } from "./described-records.ts";

/** Fields of appointments that the server works out by itself. */
const EVENT_FIELDS = [
  "ActivityDateTime",
  "DurationInMinutes",
  "RecurrenceInterval",
  "RecurrenceDayOfWeekMask",
  "RecurrenceDayOfMonth",
];
const NO_CURRENCY =
  "Not sending CurrencyIsoCode field because its empty and server is sensitive to empty values for this field";
const EMPTY_ON_INSERT: unknown[] = [null, undefined, ""];

interface Purpose {
  isInsert: boolean;
  /** Set for the values that the record had before, which the server compares with its own. */
  isOld?: boolean;
  /**
   * The fields that the technician has changed, if that is known. In other fields an empty number may stand for the server's
   * zero, and an encrypted text for one that the technician may not read: these aren't sent.
   */
  changed?: SyncRecord;
  /** The server's ids of records that were created on the device, by their ids there. */
  remoteIds?: Record<string, string>;
}

/** The values of a local row, in the form that the server takes. */
export function valuesForServer(
  row: SyncRecord,
  { name, fields, recordTypes }: ReducedDescribe,
  purpose: Purpose,
): SyncRecord {
  const { isInsert, isOld = false, changed, remoteIds = {} } = purpose;
  const described = new Map(fields.map((field) => [field.name, field]));
  const values: SyncRecord = {};
  for (const [column, value] of Object.entries(row)) {
    const field = described.get(column);
    if (!field) continue;
    const isTaken = field.updateable || (isInsert && field.createable);
    if (!isTaken && field.type !== "id" && field.type !== "reference") continue;
    if (isInsert && EMPTY_ON_INSERT.includes(value)) continue;
    if (column === "CurrencyIsoCode" && !value) {
      KLOR.getLoggingService().getLogger("SYNC-API").info(NO_CURRENCY);
      continue;
    }
    // the office may have removed the record type. Without one the server chooses its own
    if (column === "RecordTypeId" && value && recordTypes && !recordTypes.includes(String(value))) continue;
    const isUntouched = changed && !isOld && !(column in changed);
    const isUncertain = field.type === "encryptedstring" || (NUMBER_TYPES.includes(field.type) && !value);
    if (!(isUntouched && isUncertain)) values[column] = valueForServer(value, field.type, isOld, remoteIds);
  }
  if (name === "Event") for (const field of EVENT_FIELDS) delete values[field];
  return values;
}

function valueForServer(value: unknown, type: string, isOld: boolean, remoteIds: Record<string, string>): unknown {
  switch (type) {
    case "date":
    case "datetime":
      return value ?? "";
    case "time":
      return toServersTimeOfDay(value);
    case "reference":
      return remoteIds[String(value)] ?? value;
    case "int":
      return numberText(value, isOld, "0");
    case "double":
    case "currency":
    case "percent": {
      const text = numberText(value, isOld, "0.0");
      return text === "" || /[.e]/.test(text) ? text : `${text}.0`;
    }
    default:
      return value;
  }
}

/** For the server, a number that was empty before was zero. */
function numberText(value: unknown, isOld: boolean, zero: string): string {
  if (value === "") return isOld ? zero : "";
  return String(value ?? "");
}
