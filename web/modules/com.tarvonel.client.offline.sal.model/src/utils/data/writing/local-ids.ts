import { getIdForTable } from "../../meta-data/object-maps.ts";

/** Tells the ids of one page from those of another. */
const loadedAt = Date.now();
let count = 1;

/** An id for a record that is made on the device: its object's prefix, so that the id tells the table, and a number. */
export function generateId(table: string): string | undefined {
  const prefix = getIdForTable(table);
  return prefix ? `${prefix}_local_${loadedAt}_${count++}` : undefined;
}

/** For where a record can't do without. */
export function newIdFor(table: string): string {
  const id = generateId(table);
  if (!id) throw new Error(`A new record of ${table} gets no id, since the object has no key prefix on this device`);
  return id;
}
