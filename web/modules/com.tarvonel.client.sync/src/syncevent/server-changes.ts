import { KLOR, withoutNoise } from "#lib/utils";
import { sqlLiteral } from "#lib/utils/sql-literal";
import type { Row } from "#modules/com.tarvonel.client.offline.sal.model/src/tables";
import { SyncData } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import {
  type Answers,
  answersField,
  answersIn,
  changedAnswers,
  isSameAnswer,
  notesInChecklists,
  withAnswers,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/answers";
import { comparable } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/compare-rows";
import { noteOwnForm } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/disputes";
import { readingsField, withReadings } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/readings";
import { getTableForId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/object-maps";
import { sqlName, update } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import type { FieldValues } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";
import { readComputedFields } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/computed-fields";
import {
  countedBetween,
  countFrom,
  readCounts,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/counted-fields";
import { translate } from "../syncutils/translate.ts";
import type { SyncRecord } from "./described-records.ts";
import { type ObjectRequest, StepRecordDownloads } from "./record-downloads.ts";
import type { SyncEvent } from "./sync-event.ts";

type Log = "ClientSyncLog" | "ClientSuccSyncLog";

interface Edit {
  Id: string;
  log: Log;
  old: FieldValues;
  new: FieldValues;
  /** What the server has. */
  received: SyncRecord;
  /** What the server has in edited fields, and the device has never held. */
  news: FieldValues;
  /** What others have answered meanwhile in a checklist that is answered here, too. */
  answers: Answers;
  /** The server may have taken it already. */
  isOnItsWay: boolean;
}

/**
 * By what the server has taken: the record as it came back first. After that somebody may have gone on with it, also if a web
 * service has changed it last in the technician's name.
 */
const firstForms = new WeakMap<SyncRecord, SyncRecord>();

/** A change that waits for upload begins at what the server has by now, also when the technician has gone on with it. */
export function beginEditAt(log: Log, Id: string, values: FieldValues): string {
  return `UPDATE ${log} SET old_values = json_patch(old_values, ${sqlLiteral(JSON.stringify(values))})
    WHERE Id = ${sqlLiteral(Id)} AND old_values <> ''`;
}

/** What the server has made of the technician's changes. */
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

  /** Somebody else may have changed the very fields that wait for upload: then the technician has to decide. */
  async _findConflicts(this: SyncEvent, records: SyncRecord[]): Promise<void> {
    await this.#beginAtOwnForm(records);
    const edits = await this.#measureOn(await this.#countOn(await this.#editsOf(records)));
    const changed = edits.filter(({ news }) => Object.keys(news).length > 0);
    const computed = changed.length > 0 ? await readComputedFields() : [];
    const isTyped = (Id: string, field: string) =>
      !computed.some(({ recordId, values }) => recordId === Id && field in values);
    const contested = changed.filter(({ Id, news }) => Object.keys(news).some((field) => isTyped(Id, field)));
    const disputed = new Set(contested.map(({ Id }) => Id));
    const others = edits.filter(({ Id }) => !disputed.has(Id));
    const settled = changed.filter((edit) => others.includes(edit)).map(({ Id }) => Id);
    this._setState("COMPUTED_ELSEWHERE", [...(this._getState("COMPUTED_ELSEWHERE") ?? []), ...settled]);
    if (disputed.size > 0) {
      await this._insertUpdateSyncConflict({
        Id: [...disputed],
        operation: "update",
        error_type: "conflict",
        error_message: translate("TODO", "Somebody has changed this record"),
      });
      // they decide about what has arrived: an answer that got lost before counts no more
      await this._initSQLServiceRequest({ query: update("ClientSyncLog", { sent: "" }, { Id: [...disputed] }) });
    }
    // who insists on one answer doesn't know the others that have come since
    const checklists = records.filter((record) => answersField() in record);
    await this.#takeAnswers([...others, ...(await this.#editsOf(checklists, { areDisputed: true }))]);
    const measured = records.filter((record) => readingsField() in record);
    await this.#measureOn(await this.#editsOf(measured, { areDisputed: true }), true);
    await this.#beginAt(records, others);
  }

  /**
   * Where others have counted, too, what processes have counted here comes on top. Two who have counted one visit each have the
   * same number. Answers the edits without that.
   */
  async #countOn(edits: Edit[]): Promise<Edit[]> {
    const counts = await readCounts(edits.map(({ Id }) => Id));
    const statements: string[] = [];
    const counted = edits.map((edit) => {
      const { Id, log, old, received, news } = edit;
      // what is on its way may be among what has come; what was typed during a sync goes on from there
      const begun = edits.some((other) => other.Id === Id && (other.isOnItsWay || other !== edit));
      const sums = Object.entries(counts.get(Id) ?? {}).flatMap(([field, values]) => {
        if (begun || !(field in edit.new && field in received) || isSame(received[field], old[field])) return [];
        const by = countedBetween(values, old[field], edit.new[field]);
        return by === undefined ? [] : [[field, withoutNoise(Number(received[field] || 0) + by)] as const];
      });
      if (sums.length === 0) return edit;
      const values = Object.fromEntries(sums);
      const table = getTableForId(Id)!;
      statements.push(
        `UPDATE ${log} SET new_values = json_patch(new_values, ${sqlLiteral(JSON.stringify(values))}) WHERE Id = ${sqlLiteral(Id)}`,
        update<string>(table, values, { Id }),
        countFrom(Id, counts.get(Id)!, values),
      );
      return { ...edit, news: Object.fromEntries(Object.entries(news).filter(([field]) => !(field in values))) };
    });
    if (statements.length > 0) await SyncData.writeSyncRecords({ alongside: () => statements });
    return counted;
  }

  /** Puts what was measured here into what others have measured, or laid out anew. Answers the edits without that. */
  async #measureOn(edits: Edit[], isInsisting = false): Promise<Edit[]> {
    const field = readingsField();
    const latest = new Map<string, unknown>(); // what was typed during a sync goes on from there
    const statements: string[] = [];
    const measured = edits.map((edit) => {
      const { Id, log, old, received, news } = edit;
      if (!(field in news)) return edit;
      const theirs = latest.get(Id) ?? received[field];
      const text = withReadings(theirs, { before: old[field], after: edit.new[field], isInsisting });
      if (text === undefined) return edit;
      latest.set(Id, text);
      const values = { [field]: text };
      statements.push(
        beginEditAt(log, Id, { [field]: theirs }),
        `UPDATE ${log} SET new_values = json_patch(new_values, ${sqlLiteral(JSON.stringify(values))}) WHERE Id = ${sqlLiteral(Id)}`,
        update<string>(getTableForId(Id)!, values, { Id }),
      );
      return { ...edit, news: Object.fromEntries(Object.entries(news).filter(([name]) => name !== field)) };
    });
    if (statements.length > 0) await SyncData.writeSyncRecords({ alongside: () => statements });
    return measured;
  }

  /**
   * Changes that wait for upload begin at what the server has by now. In whole records it has nothing where they say nothing.
   */
  async _beginEditsAt(this: SyncEvent, records: readonly SyncRecord[], { isWhole = false } = {}): Promise<void> {
    await this.#beginAt(records, await this.#editsOf(records), isWhole);
  }

  /**
   * What the server has just taken it may hold in a form of its own: without blanks at the end, rounded, or as the office's
   * rules want it. That is nobody else's change.
   */
  async #beginAtOwnForm(this: SyncEvent, records: readonly SyncRecord[]): Promise<void> {
    const taken = this._getState("TAKEN_UPDATES") ?? {};
    const held = this._getState("HELD_BEFORE") ?? {};
    const user = this._getUserId();
    const isOwn = ({ LastModifiedById }: SyncRecord) => LastModifiedById === user;
    const values = records.flatMap((record): SyncRecord[] => {
      const id = String(record["Id"]);
      const sent = taken[id];
      const upload = sent ?? held[id]; // of others only lines have gone up
      if (!upload) return [];
      const first = firstForms.get(upload) ?? record;
      firstForms.set(upload, first);
      if (!isOwn(first) || !isOwn(record)) return [];
      noteOwnForm({ ...answerTo(sent ?? {}, first, held[id]), Id: id });
      if (!sent) return [];
      return [Object.fromEntries(Object.keys(sent).map((field) => [field, first[field]]))];
    });
    if (values.length > 0) await this._beginEditsAt(values);
  }

  /** Puts what others have answered to what waits for upload, here and there. */
  async #takeAnswers(edits: readonly Edit[]): Promise<void> {
    const field = answersField();
    const column = sqlName(field);
    const path = sqlLiteral(`$."${field}"`);
    const withNews = (values: string, answers: Answers) =>
      `${values} = json_set(${values}, ${path}, ${withAnswers(`json_extract(${values}, ${path})`, answers)})`;
    const statements = edits.flatMap(({ log, Id, answers }) => {
      if (Object.keys(answers).length === 0) return [];
      const where = `WHERE Id = ${sqlLiteral(Id)}`;
      return [
        `UPDATE ${log} SET ${withNews("old_values", answers)}, ${withNews("new_values", answers)} ${where} AND new_values <> ''`,
        `UPDATE ${sqlName(KLOR.getCustomObjectName("Checklist"))} SET ${column} = ${withAnswers(column, answers)} ${where}`,
      ];
    });
    if (statements.length > 0) await SyncData.writeSyncRecords({ alongside: () => statements });
  }

  async #beginAt(records: readonly SyncRecord[], edits: Edit[], isWhole = false): Promise<void> {
    const byId = new Map(records.map((record) => [record["Id"], record]));
    const statements = edits.flatMap(({ log, Id, old }) => {
      const record = byId.get(Id)!;
      const isNew = (field: string) => (isWhole || field in record) && !isSame(old[field], record[field]);
      const values = Object.keys(old).flatMap((field) => (isNew(field) ? [[field, record[field] ?? ""]] : []));
      return values.length > 0 ? beginEditAt(log, Id, Object.fromEntries(values)) : [];
    });
    // in its turn, since a save that is just being written down would put back what it has read
    if (statements.length > 0) await SyncData.writeSyncRecords({ alongside: () => statements });
  }

  /** Changes of single fields that wait for upload: either those on which the technician has to decide anyway, or the others. */
  async #editsOf(this: SyncEvent, records: readonly SyncRecord[], { areDisputed = false } = {}): Promise<Edit[]> {
    if (records.length === 0) return [];
    const where = `new_values <> '' AND Id IN (${sqlLiteral(records.map(({ Id }) => String(Id)))})
      AND Id ${areDisputed ? "" : "NOT"} IN (SELECT Id FROM ClientSyncConflict WHERE error_type = 'conflict')`;
    const columns = "Id, old_values, new_values";
    const rows = await this._initSQLServiceRequest<Row<"ClientSyncLog"> & { log: Log }>({
      query: `SELECT ${columns}, sent, 'ClientSyncLog' AS log FROM ClientSyncLog WHERE ${where}
        UNION ALL SELECT ${columns}, '', 'ClientSuccSyncLog' FROM ClientSuccSyncLog WHERE ${where}`,
    });
    const edits = rows.map((row) => {
      const { oldValues, newValues } = SyncData.parseSyncRecord(row);
      const isOnItsWay = row.sent === "true";
      return { Id: row.Id, log: row.log, old: oldValues ?? {}, new: newValues ?? {}, isOnItsWay };
    });
    const byId = new Map(records.map((record) => [record["Id"], record]));
    return edits.map((edit) => {
      const ofRecord = edits.filter(({ Id }) => Id === edit.Id);
      const received = byId.get(edit.Id)!;
      return { ...edit, received, ...newsIn(received, edit, ofRecord) };
    });
  }
}

/** The office's rules may fill other fields in answer to a save. What stood there before may be somebody else's. */
function answerTo(sent: SyncRecord, record: SyncRecord, held: SyncRecord = {}): SyncRecord {
  const isAnswer = ([field, value]: [string, unknown]) =>
    !(field in held) ||
    !isSame(held[field], value) ||
    (field in sent && String(sent[field] ?? "") !== String(held[field] ?? ""));
  return Object.fromEntries(Object.entries(record).filter(isAnswer));
}

type Versions = Pick<Edit, "old" | "new">;

/** Values of edited fields that the device has never held. Nothing is said where it isn't known what stood there before. */
function newsIn(record: SyncRecord, edit: Versions, ofRecord: readonly Versions[]): Pick<Edit, "news" | "answers"> {
  const versions = ofRecord.flatMap((other) => [other.old, other.new]);
  const fields = Object.keys(edit.new).filter((field) => field !== "Id" && field in edit.old && field in record);
  const unknown = fields.filter(
    (field) => !versions.some((known) => field in known && isSame(known[field], record[field])),
  );
  const news = Object.fromEntries(unknown.map((field) => [field, record[field]]));
  const field = answersField();
  if (field in record) for (const note of notesInChecklists()) delete news[note];
  if (!(field in news)) return { news, answers: {} };

  const known = versions.filter((version) => field in version).map((version) => answersIn(version[field]));
  const own = Object.assign({}, ...ofRecord.map((other) => changedAnswers(other.old[field], other.new[field])));
  const received = Object.entries(answersIn(record[field])).filter(
    ([question, answer]) => !known.some((answers) => isSameAnswer(answers[question], answer)),
  );
  const answers = received.filter(([question]) => !(question in own));
  if (answers.length === received.length) delete news[field];
  return { news, answers: Object.fromEntries(answers) };
}

export function isSame(one: unknown, other: unknown): boolean {
  return String(comparable(one)) === String(comparable(other));
}
