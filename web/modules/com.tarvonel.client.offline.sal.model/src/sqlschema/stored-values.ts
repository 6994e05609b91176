import { toTimeOfDay } from "#lib/datetimeutils/time-of-day";
import { NUMBER_TYPES } from "#lib/utils";
import { SQLSchema, type Values } from "./sql-schema.ts";

/** Brings the server's records, in place, into the form that the object's table stores. */
export function toStoredValues<Records extends Values | Values[]>(objectName: string, records: Records): Records {
  const columns = Object.entries(SQLSchema.getTableSchema(objectName).fields);
  const datetimes = columns.filter(([, { sftype }]) => sftype === "datetime").map(([name]) => name);
  const times = columns.filter(([, { sftype }]) => sftype === "time").map(([name]) => name);
  const booleans = columns.filter(([, { sftype }]) => sftype === "boolean").map(([name]) => name);
  const compounds = columns.filter(([, { sftype }]) => sftype! in PARTS);
  const numbers = columns.filter(([, { sftype }]) => NUMBER_TYPES.includes(sftype!)).map(([name]) => name);
  for (const record of Array.isArray(records) ? records : [records]) {
    for (const name of datetimes) if (name in record) record[name] = toStoredTime(record[name]);
    for (const name of times) if (name in record) record[name] = toTimeOfDay(record[name]);
    for (const [name, { sftype }] of compounds)
      if (name in record) record[name] = joinParts(record[name], PARTS[sftype!]!);
    for (const name of booleans) {
      if (name in record) record[name] = String(Boolean(record[name]) && record[name] !== "false");
    }
    for (const name of numbers) if (record[name] === 0) record[name] = "0"; // an INSERT takes the number 0 for no value
  }
  return records;
}

/** Values that the org sends as an object, with the fields that also hold their parts. */
const PARTS: Record<string, string[]> = {
  address: ["street", "postalCode", "city", "state", "country"],
  location: ["latitude", "longitude"],
};

function joinParts(value: unknown, parts: string[]): unknown {
  if (typeof value !== "object" || value === null) return value;
  const known = parts.map((name) => (value as Values)[name] ?? "");
  return known.filter((part) => part !== "").join(", ");
}

/** "2016-03-01T14:05:09.000+0000" is stored as "2016-03-01 14:05:09". The server's times are GMT. */
export function toStoredTime(value: unknown): unknown {
  if (typeof value !== "string") return value;
  const [, date, time] = /^([^T]*)T([^.Z+]*)/.exec(value) ?? [];
  return date === undefined ? value : `${date} ${time}`;
}
