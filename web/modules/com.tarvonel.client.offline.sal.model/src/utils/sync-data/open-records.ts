/**
 * Lets screens and the data sync work on the same records: which records are shown, and which ids of the device the
 * server has replaced by its own since the page was loaded.
 */

/** An open transaction, or "SYNC". */
type Owner = string | null;

let currentOwner: Owner = null;
const recordsByOwner = new Map<Owner, string[]>();
/** Without a prototype: any typed text may be looked up here, even "constructor". */
const serverIds: Record<string, string> = Object.create(null);
const localIds = new Map<string, string>();

/** Records that a sync has removed since the page was loaded, because somebody has deleted them. They may still be open here. */
const deletedIds = new Set<string>();

/** Replaces whatever the owner has shown before. */
export function addOpenRecords(owner: Owner, recordIds: string[]): void {
  recordsByOwner.set(owner, [...recordIds]);
}

/** A new line belongs to the page that holds its header. */
export function addOpenLine(lineId: string, headerId?: string | null): void {
  for (const records of recordsByOwner.values()) if (headerId && records.includes(headerId)) records.push(lineId);
}

export function removeOpenRecords(owner: Owner): void {
  recordsByOwner.delete(owner);
}

export function removeOpenRecord(owner: Owner, recordId: string): void {
  const records = recordsByOwner.get(owner) ?? [];
  const index = records.indexOf(recordId);
  if (index >= 0) records.splice(index, 1);
}

export function updateOpenRecordId(localId: string, serverId: string): void {
  for (const records of recordsByOwner.values()) {
    const index = records.indexOf(localId);
    if (index >= 0) records[index] = serverId;
  }
}

export function getOpenRecords(): string[] {
  return [...recordsByOwner.values()].flat();
}

export function isRecordOpen(recordId: string): boolean {
  return getOpenRecords().includes(recordId);
}

export function setOwnerId(owner: Owner): void {
  currentOwner = owner;
}

export function getOwnerId(): Owner {
  return currentOwner;
}

/** The server has taken a record of the device and given it an id. */
export function addOpenRecordRemoteId(localId: string, serverId: string): void {
  serverIds[localId] = serverId;
  localIds.set(serverId, localId);
  updateOpenRecordId(localId, serverId);
}

/** The object itself, to which further ids are added. */
export function getOpenRecordRemoteIds(): Readonly<Record<string, string>> {
  return serverIds;
}

export function getOpenRecordRemoteId(localId: string): string | undefined {
  return serverIds[localId];
}

export function noteDeleted(recordIds: readonly string[]): void {
  for (const id of recordIds) deletedIds.add(id);
}

/** Called when such a record is on the device again, or still there. */
export function forgetDeleted(recordIds: readonly string[]): void {
  for (const id of recordIds) deletedIds.delete(id);
}

export function wasDeleted(recordId: string): boolean {
  return deletedIds.has(recordId);
}

/** Has the same effect as loading the page again. */
export function forgetRemoteIds(): void {
  deletedIds.clear();
  for (const localId of Object.keys(serverIds)) delete serverIds[localId];
  localIds.clear();
}

/** The server's id of a record, if it has one; otherwise the given id. */
export function currentIdOf<Id extends string | undefined>(recordId: Id): Id {
  return ((recordId && serverIds[recordId]) ?? recordId) as Id;
}

/** All ids that the record may have in a table: the sync replaces an id a little after it has learnt the new one. */
export function allIdsOf(recordId: string): string[] {
  const id = currentIdOf(recordId);
  const localId = localIds.get(id);
  return localId ? [id, localId] : [id];
}

/** Leaves one row for each record: while a sync gives a new one its id, a table may hold it twice. */
export function withoutTwins<Row extends { Id: string }>(rows: Row[]): Row[] {
  return [...new Map(rows.map((row) => [currentIdOf(row.Id), row])).values()];
}
