import type { Row } from "../../tables.ts";
import { deleteFrom, insertIfNotUpdated, insertInto, update } from "../statements.ts";
import { type Change, type FieldValues, isLocalId, type LoggedChange } from "./change.ts";
import { allIdsOf } from "./open-records.ts";
import { logOf, type Side } from "./which-log.ts";

/** What a log has to say about a record. */
interface Entry {
  change: Change;
  /** None when the server has never heard of the record, and need not. */
  operation?: LoggedChange["operation"];
  modifiedAt: string;
  /** The ids of the rows that the log holds of the record. */
  storedIds: string[];
}

/** Merges changes with what a log says of the same records already, and puts the result into statements. */
export class LogBook {
  readonly #entries = new Map<string, Entry>();
  readonly #written = new Set<Entry>();

  constructor(
    readonly side: Side,
    private readonly now: string,
    /** What both logs hold of the records. */
    stored: readonly LoggedChange[],
  ) {
    for (const change of stored.filter((row) => logOf(row) === side)) {
      const { Id, localId = Id, operation, modifiedAt } = change;
      const first = this.#entries.get(Id);
      if (first) {
        first.change = merge(first, change);
        first.storedIds.push(localId);
      } else {
        this.#entries.set(Id, { change, operation, modifiedAt, storedIds: [localId] });
      }
    }
  }

  insert(change: Change): void {
    if (this.#entries.has(change.Id)) return void this.update(change);
    const recordType = change.recordType || (change.isAttachment ? "attachment" : null);
    this.#write({ change: { ...change, recordType }, operation: "insert", modifiedAt: this.now, storedIds: [] });
  }

  update(change: Change): void {
    const operation = isLocalId(change.Id) ? "insert" : "update";
    const earlier = this.#entries.get(change.Id);
    if (earlier) this.#write({ ...earlier, change: merge(earlier, change), operation });
    else this.#write({ change, operation, modifiedAt: this.now, storedIds: [] });
  }

  /** Of the old values a deletion only has the name, and the date of the version that was deleted. */
  delete(change: Change, isKnown: boolean): void {
    const operation = isKnown ? "delete" : undefined;
    const bare = { ...change, newValues: null };
    this.#write({ change: bare, operation, modifiedAt: this.now, storedIds: [] });
  }

  /** What brings the log to the state of this book. */
  statements(): string[] {
    return [...this.#written].flatMap((entry) => this.#statementsFor(entry));
  }

  #write(entry: Entry): void {
    const { Id } = entry.change;
    const earlier = this.#entries.get(Id);
    if (earlier) this.#written.delete(earlier);
    this.#entries.set(Id, entry);
    this.#written.add(entry);
  }

  #statementsFor(entry: Entry): string[] {
    const table = this.side === "upload" ? "ClientSyncLog" : "ClientSuccSyncLog";
    const {
      change: { Id },
      operation,
      storedIds: [isStored, ...others],
    } = entry;
    if (!operation) return [deleteFrom(table, { Id: allIdsOf(Id) })];
    const row = this.#rowOf(entry, operation);
    if (operation === "delete") return [deleteFrom(table, { Id: allIdsOf(Id) }), insertInto(table, row)];
    if (!isStored) return [insertInto(table, row)];

    const side = this.side === "upload" ? {} : { change_type: this.side };
    const { old_values, new_values } = row;
    return [
      ...(others.length > 0 ? [deleteFrom(table, { Id: others, ...side })] : []),
      // a sync may have given the row its new id since it was read, or have taken it away
      update(table, { Id, operation, old_values, new_values }, { Id: allIdsOf(Id), ...side }),
      insertIfNotUpdated(table, row),
    ];
  }

  #rowOf(
    { change, modifiedAt }: Entry,
    operation: LoggedChange["operation"],
  ): Partial<Row<"ClientSyncLog"> & Row<"ClientSuccSyncLog">> {
    const { Id, parentId, recordType, objectName, oldValues, newValues } = change;
    const row = {
      Id,
      parent_id: parentId ?? "",
      record_type: recordType || (parentId ? "detail" : "master"),
      operation,
      modified_at: modifiedAt,
      old_values: textOf(oldValues),
      new_values: textOf(newValues),
    } as const;
    if (this.side === "upload") return row;
    return { ...row, object_name: objectName ?? null, change_type: this.side };
  }
}

/** The oldest value from before and the newest one from after, field by field. */
function merge({ change: earlier, operation }: Entry, { oldValues, newValues }: Change): Change {
  const isWholeRecord = operation === "update" && !earlier.newValues;
  if (isWholeRecord) return earlier;
  return {
    ...earlier,
    oldValues: joined(oldValues, operation === "delete" ? null : earlier.oldValues),
    newValues: joined(earlier.newValues, newValues),
  };
}

function joined(weaker?: FieldValues | null, stronger?: FieldValues | null): FieldValues | null {
  return weaker || stronger ? { ...weaker, ...stronger } : null;
}

function textOf(values?: FieldValues | null): string {
  return values ? JSON.stringify(values) : "";
}
