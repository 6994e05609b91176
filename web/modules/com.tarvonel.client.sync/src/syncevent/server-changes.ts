import { sqlLiteral } from "#lib/utils/sql-literal";
import { answersField, notesInChecklists } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/answers";
import { noteOwnForm } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/disputes";
import { readingsField } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/readings";
import type { FieldValues } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";
import {
  type ComputedFields,
  readComputedFields,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/computed-fields";
import {
  type Counts,
  readCounts,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/counted-fields";
import { isSame, type Kind, merge } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/merge";
import type { SyncRecord } from "./described-records.ts";
import { asking, rewriteEdits, writing } from "./merged-edits.ts";
import { type ObjectRequest, StepRecordDownloads } from "./record-downloads.ts";
import type { SyncEvent } from "./sync-event.ts";

/** What this run knows of a record at the server. */
export interface ServerCopy {
  /** What the server held before the technician's changes went up, where somebody may have to decide about them. */
  held?: SyncRecord;
  /** The changed values that it has taken. */
  sent?: SyncRecord;
  /** What it has made of them: the record as it came back first, and nothing where somebody had gone on with it by then. */
  answer?: SyncRecord;
  /** Others have changed what formulas fill here. */
  isComputedElsewhere?: boolean;
}

declare module "../api.ts" {
  interface RunState {
    /** By id. */
    AT_SERVER?: Record<string, ServerCopy>;
  }
}

/** Brings the edits that wait for upload together with what the server has. */
export class StepServerChanges extends StepRecordDownloads {
  /**
   * Downloads the technician's own new records once more. Edits that were made meanwhile begin at what the server has put
   * in. Where others may have met a record already, or have been quicker than the server's answer, somebody may have changed
   * it: then the technician has to decide. Answers what the server has sent.
   */
  async _refreshRecordsFromServer(
    this: SyncEvent,
    requests: readonly ObjectRequest[],
    wereKnown: ReadonlySet<unknown> = new Set(),
  ): Promise<SyncRecord[]> {
    const received: SyncRecord[] = [];
    const user = this._getUserId();
    const isShared = ({ Id, LastModifiedById }: SyncRecord) =>
      wereKnown.has(Id) || Boolean(user && LastModifiedById && LastModifiedById !== user);
    await this._commonSyncObjectRecords(requests, "update.incremental", async (records) => {
      received.push(...records);
      await this._findConflicts(records.filter(isShared));
      await this._beginEditsAt(records.filter((record) => !isShared(record)));
    });
    return received;
  }

  /** Others may have changed these records: merges that with what waits for upload, and asks where it doesn't go together. */
  async _findConflicts(this: SyncEvent, records: SyncRecord[]): Promise<void> {
    const answers = new Map(records.map((record) => [record, this.#answerIn(record)]));
    const edited = await this.#editedAmong(records);
    if (edited.length === 0) return;
    const conflicts = await this._getSyncConflicts();
    const computed = await readComputedFields();
    const counts = await readCounts(edited.map(({ Id }) => String(Id)));
    await rewriteEdits(edited, (edits, record) => {
      const Id = String(record["Id"]);
      const own = counts.get(Id);
      const kinds = kindsIn(record, computed, own);
      const merged = merge(edits, record, { kinds, counts: own, answer: answers.get(record) });
      const written = writing(Id, edits, merged.edits, own);
      if (conflicts[Id]?.error_type === "conflict") return written; // they are being asked already, or have decided
      if (merged.disputed.length === 0) {
        if (merged.isComputedElsewhere) this._noteAtServer(Id, { isComputedElsewhere: true });
        return written;
      }
      this.__logger.warning(`Somebody else has changed ${merged.disputed} of ${Id}, too`);
      return [...asking(Id), ...written];
    });
  }

  /**
   * The server has these values from the technician: edits that wait for upload go on from there. In whole records it has nothing
   * where they say nothing.
   */
  async _beginEditsAt(this: SyncEvent, records: readonly SyncRecord[], { isWhole = false } = {}): Promise<void> {
    await rewriteEdits(await this.#editedAmong(records), (edits, record) => {
      const empty = Object.fromEntries(edits.flatMap(({ base }) => Object.keys(base).map((field) => [field, ""])));
      const answer = isWhole ? { ...empty, ...record } : record;
      return writing(String(record["Id"]), edits, merge(edits, answer, { answer }).edits);
    });
  }

  _noteAtServer(this: SyncEvent, id: string, note: ServerCopy): void {
    const copies = this._getState("AT_SERVER") ?? {};
    this._setState("AT_SERVER", { ...copies, [id]: { ...copies[id], ...note } });
  }

  /**
   * What the server has made of the values that it has taken: without blanks at the end, rounded, or as the office's rules want it.
   * That is nobody else's change, not even on a page that is open. Of some records only lines have gone up.
   */
  #answerIn(this: SyncEvent, record: SyncRecord): FieldValues {
    const id = String(record["Id"]);
    const { held, sent, answer } = this._getState("AT_SERVER")?.[id] ?? {};
    if (!held && !sent) return {};
    const first = answer ?? (record["LastModifiedById"] === this._getUserId() ? record : {});
    if (!answer) {
      this._noteAtServer(id, { answer: first });
      noteOwnForm({ ...answerTo(sent, first, held), Id: id });
    }
    return Object.fromEntries(
      Object.keys(sent ?? {}).flatMap((field) => (field in first ? [[field, first[field]]] : [])),
    );
  }

  /** Those of which changes of single fields wait for upload. */
  async #editedAmong(this: SyncEvent, records: readonly SyncRecord[]): Promise<SyncRecord[]> {
    if (records.length === 0) return [];
    const where = `WHERE new_values <> '' AND Id IN (${sqlLiteral(records.map(({ Id }) => String(Id)))})`;
    const query = `SELECT Id FROM ClientSyncLog ${where} UNION SELECT Id FROM ClientSuccSyncLog ${where}`;
    const edited = new Set((await this._initSQLServiceRequest({ query, isVital: true })).map(({ Id }) => Id));
    return records.filter(({ Id }) => edited.has(String(Id)));
  }
}

/** The office's rules may fill other fields in answer to a save. What stood there before may be somebody else's. */
function answerTo(sent: SyncRecord = {}, record: SyncRecord, held: SyncRecord = {}): SyncRecord {
  const isAnswer = ([field, value]: [string, unknown]) =>
    !(field in held) ||
    !isSame(held[field], value) ||
    (field in sent && String(sent[field] ?? "") !== String(held[field] ?? ""));
  return Object.fromEntries(Object.entries(record).filter(isAnswer));
}

function kindsIn(record: SyncRecord, computed: readonly ComputedFields[], counts: Counts = {}): Record<string, Kind> {
  const { values = {} } = computed.find(({ recordId }) => recordId === record["Id"]) ?? {};
  const kinds: [readonly string[], Kind][] = [
    [Object.keys(values), "computed"],
    [Object.keys(counts), "counted"],
    [answersField() in record ? notesInChecklists() : [], "noted"],
    [[answersField()], "answered"],
    [[readingsField()], "measured"],
  ];
  return Object.fromEntries(kinds.flatMap(([fields, kind]) => fields.map((field) => [field, kind])));
}
