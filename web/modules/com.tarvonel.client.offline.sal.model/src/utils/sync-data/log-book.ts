import { type Sql, sql } from "#lib/utils/sql";
import type { Row } from "../../tables.ts";
import { withBothEnds } from "../data/fields/both-ends.ts";
import { deleteFrom, insertIfNotUpdated, insertInto, update } from "../statements.ts";
import { type Change, type FieldValues, isLocalId, type LoggedChange } from "./change.ts";
import { beforeAll, COUNTED } from "./counted-fields.ts";
import { tellsOfLoss } from "./notices.ts";
import { allIdsOf } from "./open-records.ts";
import { logOf, type Side } from "./which-log.ts";

/** The state of a record in a log. */
interface Entry extends Omit<LoggedChange, "operation"> {
  /** None if the server doesn't know the record, and needn't be told. */
  operation?: LoggedChange["operation"];
  /** The ids in the log's rows about the record. */
  storedIds: string[];
}

/** Merges changes with a log's rows about the same records, and turns the result into statements. */
export class LogBook {
  readonly #entries = new Map<string, Entry>();
  readonly #written = new Set<string>();

  constructor(
    readonly side: Side,
    private readonly now: string,
    /** The rows of both logs about the records. */
    stored: readonly LoggedChange[],
  ) {
    for (const row of stored.filter((row) => logOf(row) === side)) {
      const { Id, localId = Id } = row;
      const first = this.#entries.get(Id);
      const entry = first ? merge(first, row) : row;
      this.#entries.set(Id, { ...entry, storedIds: [...(first?.storedIds ?? []), localId] });
    }
  }

  /** The caller has to say whether a record is new, since some new ones have ids that look like the server's. */
  write(change: Change, isNew: boolean): void {
    const earlier = this.#entries.get(change.Id);
    const entry = earlier ? merge(earlier, change) : this.#begun(change);
    const isInsert = isLocalId(change.Id) || (isNew && !earlier);
    // the deletion of a new record is only logged if the server may have got it
    const isSent = isInsert && earlier?.operation === "delete";
    this.#note({ ...entry, operation: isInsert ? "insert" : "update", isSent });
  }

  /** The old values of a deletion are just the record's name, and the date of the version that was deleted. */
  delete(change: Change, isKnown: boolean): void {
    this.#note({ ...this.#begun(change), newValues: null, operation: isKnown ? "delete" : undefined });
  }

  /** The statements that bring the log to the state of this book. */
  statements(): Sql[] {
    const entries = [...this.#written].map((id) => this.#entries.get(id)!);
    const takenBack = this.side === "upload" ? entries.flatMap(withoutTakenBack) : [];
    return [...entries.flatMap((entry) => this.#statementsFor(entry)), ...takenBack];
  }

  #begun(change: Change): Entry {
    return { ...change, modifiedAt: this.now, storedIds: [] };
  }

  #note(entry: Entry): void {
    this.#entries.set(entry.Id, entry);
    this.#written.add(entry.Id);
  }

  #statementsFor(entry: Entry): Sql[] {
    const table = this.side === "upload" ? "ClientSyncLog" : "ClientSuccSyncLog";
    const {
      Id,
      operation,
      storedIds: [isStored, ...others],
    } = entry;
    if (!operation) return [deleteFrom(table, { Id: allIdsOf(Id) })];
    const row = this.#rowOf(entry, operation);
    if (operation === "delete") return [deleteFrom(table, { Id: allIdsOf(Id) }), insertInto(table, row)];
    if (!isStored) return [insertInto(table, row)];

    const { old_values, new_values } = row;
    const sent = this.side === "upload" && entry.isSent ? { sent: "true" } : {};
    return [
      ...(others.length > 0 ? [deleteFrom(table, { Id: others })] : []),
      // since the row was read, a sync may have given it the new id, or removed it
      update(table, { Id, operation, old_values, new_values, ...sent }, { Id: allIdsOf(Id) }),
      insertIfNotUpdated(table, row),
    ];
  }

  #rowOf(
    { Id, parentId, recordType, isAttachment, modifiedAt, oldValues, newValues, objectName }: Entry,
    operation: LoggedChange["operation"],
  ): Partial<Row<"ClientSyncLog"> & Row<"ClientSuccSyncLog">> {
    const row = {
      Id,
      parent_id: parentId ?? "",
      record_type: recordType || (isAttachment ? "attachment" : parentId ? "detail" : "master"),
      operation,
      modified_at: modifiedAt,
      old_values: textOf(oldValues),
      new_values: textOf(newValues),
    } as const;
    if (this.side === "upload") return row;
    return { ...row, object_name: objectName ?? null, change_type: this.side };
  }
}

/** Takes the oldest value of each field from before the changes, and the newest from after them. */
function merge(earlier: Entry, { oldValues, newValues }: Change): Entry {
  const isWholeRecord = earlier.operation === "update" && !earlier.newValues;
  if (isWholeRecord) return earlier;
  const before = [earlier.operation === "delete" ? null : earlier.oldValues, oldValues].filter((values) => !!values);
  return {
    ...earlier,
    oldValues: before.length > 0 ? beforeAll(before) : null,
    newValues: earlier.newValues || newValues ? { ...earlier.newValues, ...newValues } : null,
  };
}

/**
 * If the technician types the former value back, there is no change to send, and the office's present value counts. But
 * the change stays if the office may have received the value in between, or if the technician is being asked about the
 * record. If nothing is left of a refused change, the office's version counts: it may have deleted the record.
 */
function withoutTakenBack({ Id, operation, oldValues, newValues }: Entry): Sql[] {
  if (operation !== "update" || !oldValues || !newValues) return [];
  const isLeft = ([field, value]: [string, unknown]) => String(value ?? "") !== String(oldValues[field] ?? "");
  const left = withBothEnds(Object.fromEntries(Object.entries(newValues).filter(isLeft)), newValues);
  const fields = Object.keys(left);
  if (Object.keys(newValues).every((field) => field === "Id" || fields.includes(field))) return [];
  const before = Object.entries(oldValues).filter(([field]) => [...fields, "Id", COUNTED].includes(field));
  const values = { old_values: textOf(Object.fromEntries(before)), new_values: textOf({ Id, ...left }) };
  const isUndisputed = sql`coalesce(sent, '') <> 'true'
    AND Id NOT IN (SELECT Id FROM ClientSyncConflict WHERE error_type = 'conflict')`;
  const refused = { Id, operation: "update", error_type: "error" } as const;
  const isOver = sql`Id NOT IN (SELECT Id FROM ClientSyncLog) AND NOT ${tellsOfLoss()}`;
  return [
    fields.length > 0
      ? update("ClientSyncLog", values, { Id }, isUndisputed)
      : deleteFrom("ClientSyncLog", { Id }, isUndisputed),
    update("ClientSyncConflict", { override_flag: "SERVER_OVERRIDE" }, refused, isOver),
  ];
}

function textOf(values?: FieldValues | null): string {
  return values ? JSON.stringify(values) : "";
}
