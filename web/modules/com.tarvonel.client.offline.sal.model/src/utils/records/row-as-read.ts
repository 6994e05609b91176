/**
 * The values of a record when it was last read or saved. A save writes only what differs from them, since somebody else
 * may have changed the rest. A record and the copies that transactions make of it share these snapshots in their
 * attributes, so each knows what the others have saved. If a copy becomes another record, it has a snapshot of its own
 * there. Plain data have no attributes, so they stand for the whole record.
 */
import type { DataRecord } from "#modules/com.tarvonel.client.data/src/impl";
import type { RecordData } from "../data/writing/column-values.ts";
import type { StoredRow } from "../data/writing/compare-rows.ts";
import { asList } from "../former-forms.ts";
import type { FieldValues } from "../sync-data/change.ts";
import { currentIdOf } from "../sync-data/open-records.ts";

interface Attributes {
  asRead?: Snapshot[];
}

interface Snapshot {
  row: FieldValues;
  /** The record's own snapshot, if a copy has some values in another form. */
  origin?: Snapshot;
}

export function rememberRow({ attributes }: Pick<DataRecord, "attributes">, row: StoredRow): void {
  attributes["asRead"] = [{ row }] satisfies Snapshot[];
}

/** The record's row when it was last read or saved, or nothing if that is unknown. */
export function knownRow(data: RecordData): FieldValues | undefined {
  return snapshotOf(data)?.row;
}

/** A copy of the record, as if it had been read with these values. */
export function asIfRead(data: RecordData, values: FieldValues): RecordData {
  const origin = snapshotOf(data);
  if (!origin) return data;
  const asRead: Snapshot[] = [{ row: { ...origin.row, ...values }, origin }];
  return { ...data, attributes: { ...(data["attributes"] as object), asRead } };
}

/**
 * Notes the values that a save is writing, so that the next save need not wait for its end. Returns a function that
 * takes the note back if the save fails.
 */
export function rememberSaved(data: RecordData, values: FieldValues): () => void {
  const known = snapshotOf(data);
  if (known) return renew(known, values);
  const first: Snapshot = { row: {} };
  const attributes = (data["attributes"] ?? {}) as Attributes;
  attributes.asRead = [...asList(attributes.asRead ?? []), first];
  return renew(first, values);
}

function renew(snapshot: Snapshot, values: FieldValues): () => void {
  const { row, origin } = snapshot;
  const takeBack = origin && renew(origin, values);
  snapshot.row = { ...row, ...values };
  return () => {
    takeBack?.();
    snapshot.row = row;
  };
}

function snapshotOf({ Id, attributes }: RecordData): Snapshot | undefined {
  const { asRead = [] } = (attributes ?? {}) as Attributes;
  return asList(asRead).find(({ row }) => currentIdOf(String(row["Id"])) === currentIdOf(Id));
}
