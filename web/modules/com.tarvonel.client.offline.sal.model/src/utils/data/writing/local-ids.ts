import { getIdForTable } from "../../meta-data/object-maps.ts";

/** Keeps the ids of one page different from those of another. */
const loadedAt = Date.now();
let count = 1;

/** An id for a record that is made on the device. It begins with the object's prefix, which tells the table. */
export function generateId(table: string): string | undefined {
  const prefix = getIdForTable(table);
  return prefix ? `${prefix}_local_${loadedAt}_${count++}` : undefined;
}

/** The same, but fails if the object has no prefix. */
export function newIdFor(table: string): string {
  const id = generateId(table);
  if (!id) throw new Error(`A new record of ${table} gets no id, since the object has no key prefix on this device`);
  return id;
}
