import { isLocalId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";
import type { SyncDevice } from "#modules/com.tarvonel.client.sync/src/testing/sync-device";
import { storedValue } from "../engine/values.ts";

export type StoredRecord = Record<string, unknown> & { Id: string };

/** A record's changes that are waiting for upload. */
interface Waiting {
  operation: "insert" | "update" | "delete";
  /** The record on whose page the change was made. */
  parentId: string;
  /** Missing if the whole record is waiting. */
  values?: Record<string, unknown>;
  /** The org's values in the same fields. */
  former: Record<string, unknown>;
}

interface Logged extends Pick<Waiting, "operation" | "parentId"> {
  Id: string;
  old_values: string | null;
  new_values: string | null;
}

interface Difference {
  /** The changed fields by record. */
  changed: [id: string, fields: string[]][];
  added: string[];
  gone: string[];
}

/** All records that a save could change, and their log entries, by names that stay the same when the org assigns new ids. */
export class StoredRecords extends Map<string, StoredRecord> {
  readonly waiting = new Map<string, Waiting>();

  constructor(
    device: SyncDevice,
    objects: readonly string[],
    private readonly nameOf: (id: string) => string,
  ) {
    const rows = objects.flatMap((object) => device.read<StoredRecord>(`SELECT * FROM \`${object}\``));
    super(rows.map((row) => [nameOf(row.Id), withAnswers(row)]));
    const logged = device.read<Logged>(
      `SELECT Id, operation, parent_id AS parentId, old_values, new_values FROM ClientSyncLog
         WHERE record_type IS NOT 'attachment'
       UNION ALL SELECT Id, operation, parent_id, old_values, new_values FROM ClientSuccSyncLog WHERE change_type = 'client'
       UNION ALL SELECT Id, operation, '', NULL, NULL FROM ClientWriteIntent`, // what the logs could not take
    );
    for (const { Id, operation, parentId, old_values, new_values } of logged) {
      // changes to a new record are still logged as "insert" after the org has given it an id
      const isChange = operation === "update" || (operation === "insert" && !isLocalId(Id));
      const values = isChange && new_values ? JSON.parse(new_values) : undefined;
      const earlier = this.waiting.get(nameOf(Id));
      const former = { ...JSON.parse(old_values || "{}"), ...earlier?.former };
      this.waiting.set(nameOf(Id), {
        operation,
        parentId,
        values: values && { ...earlier?.values, ...values },
        former,
      });
    }
  }

  /** Called after another device has reported the earlier ids of its new records. */
  rename(): void {
    for (const records of [this, this.waiting] as Map<string, unknown>[]) {
      for (const [name, record] of [...records]) {
        records.delete(name);
        records.set(this.nameOf(name), record);
      }
    }
  }

  /** Also true if one of the values is an earlier id of the same record. */
  isSame(value: unknown, other: unknown): boolean {
    return this.nameOf(textOf(value)) === this.nameOf(textOf(other));
  }

  since(before: StoredRecords): Difference {
    const changed = [...this].flatMap(([id, row]): Difference["changed"] => {
      const earlier = before.get(id);
      const fields = earlier ? Object.keys(row).filter((field) => !this.isSame(row[field], earlier[field])) : [];
      return fields.length > 0 ? [[id, fields]] : [];
    });
    const added = [...this.keys()].filter((id) => !before.has(id));
    return { changed, added, gone: [...before.keys()].filter((id) => !this.has(id)) };
  }
}

/** Adds a checklist's separate answers, which it stores as one text. */
export function withAnswers(row: StoredRecord): StoredRecord {
  const answers = Object.entries(JSON.parse(String(row["ZAVAZ__ChecklistJSON__c"] || "{}")));
  return { ...row, ...Object.fromEntries(answers.map(([question, answer]) => [question, storedValue(answer)])) };
}

/** Editors, the device and the org write the same value in different ways. This gives the same text for all of them. */
export function textOf(value: unknown): string {
  if (value === null || value === undefined || value === false || value === "false") return "";
  const [, day, time] = /^(\d{4}-\d\d-\d\d)[T ](\d\d:\d\d:\d\d)/.exec(String(value)) ?? [];
  if (!day) return String(value).replace(/^(\d\d:\d\d):00\.000Z$/, "$1"); // a time of day
  return time === "00:00:00" ? day : `${day} ${time}`; // mappings put a day's first moment into date fields
}
