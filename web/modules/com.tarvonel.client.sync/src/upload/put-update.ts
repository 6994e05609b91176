import { KLOR } from "#lib/utils";
import { queryLiteral } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query-literal";
import { update } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import {
  noteComputedFields,
  readComputedFields,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/computed-fields";
import {
  type Standing,
  standingOf,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/conflicts";
import { countedIn } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/counted-fields";
import { rebaseInExplorer } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/explorer-copies";
import {
  type Machine,
  notingGivenUp,
  notingMoved,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/moved-machines";
import type { ServerReply, ValueMapEntry } from "../api.ts";
import { idsAtServer } from "../download/at-server.ts";
import { settle } from "../download/forget-records.ts";
import { readGivenUpMoves } from "../installed-base/left-behind-machines.ts";
import {
  type LogRow,
  readChangedRecords,
  readChanges,
  readConflicts,
  type SyncRecords,
  valuesIn,
} from "../sync-step/change-log.ts";
import { tellOfLateEdits } from "../sync-step/closed-fields.ts";
import { groupByObject, type SyncRecord } from "../sync-step/described-records.ts";
import { trySql } from "../sync-step/device-requests.ts";
import { beginEditsAt, findConflicts, noteAtServer } from "../sync-step/server-changes.ts";
import { idsIn, partsOf, serviceDataToObject } from "../sync-step/service-data.ts";
import { readTimeOfLastAnswer } from "../sync-step/sync-times.ts";
import { notingTaken } from "../sync-step/taken-changes.ts";
import { isMergingFields } from "../sync-step/user-info.ts";
import { askAgainAfterFiles, ordersClosedForFiles, recordsAwaitingFiles } from "./awaited-files.ts";
import { readIncomplete, tellOfIncomplete } from "./awaited-records.ts";
import { readChangedLines } from "./completed-orders.ts";
import { noteHeldBefore } from "./held-before.ts";
import { findComputedLines, isOnlyComputed } from "./only-computed.ts";
import type { Waiting } from "./plan.ts";
import { type Objections, readVerdicts, type Turn, type Verdict, type Verdicts } from "./turns.ts";
import { readShared } from "./untold-changes.ts";
import { filled, type Responder, UploadStep } from "./upload-step.ts";
import { forgettingCalls } from "./web-service-actions.ts";

/** The ids that the server has taken, by object. Its objections contain ids, too, by the text of the objection. */
type Answer = Record<string, unknown> & Objections;

/**
 * Sends changes of known records to the server. If both sides have changed a record, or if the server has refused a change, it
 * waits for the technician's decision, which this step then carries out.
 */
export class SyncPutUpdate extends UploadStep implements Responder {
  readonly #sent = new Map<string, SyncRecord>();
  readonly #logged: LogRow[] = [];

  /** Records without their former values. The server objects if others have changed anything in them. */
  readonly #withoutFormer = new Set<string>();
  /** The time of the server's last answer, since which it looks for such changes. */
  #lastAnswer = "";

  protected override async perform(): Promise<void> {
    const time = await readTimeOfLastAnswer(this);
    this.#lastAnswer = time ?? "";
    const isMerging = await isMergingFields(this);
    this._setState("IsFieldMergeEnabled", isMerging);
    this.__logger.info(`SyncPutUpdate: Is Field Merge Enabled IPAD018_SET016 : ${isMerging}`);
    await tellOfLateEdits(this);
    const rows = Object.values(await readConflicts(this, "update"));
    const idsOf = (...standings: Standing[]) =>
      rows.filter((row) => standings.includes(standingOf(row))).map(({ Id }) => Id);
    // a change that is sent again is treated like a new one, so that the server notices what others have done since
    const staying = idsOf("asked", "refused", "given up", "deleted");
    const found = await readChanges(this, "update");
    const { syncLogRecords: logged } = found;
    // technicians insist only on the fields that they have changed. If they have changed only lines, there are none
    const own = idsOf("insisted").map((Id) => logged[Id] ?? { Id, new_values: JSON.stringify({ Id }) });
    const insisted = await readChangedRecords(this, own, "update", true);
    const givenUp = idsOf("given up").map((Id) => logged[Id] ?? { Id });
    const waiting: Waiting = {
      ...(await readIncomplete(this)),
      ...Object.fromEntries((await ordersClosedForFiles(this, found)).map((id) => [id, "files"])),
      ...Object.fromEntries(staying.map((id) => [id, "decision"])),
    };
    const lines = await readChangedLines(this);
    // nobody knows what has to wait: nothing is sent, and the technician's decisions still hold for the next sync
    if (this._getState("FAILED")) return;
    this._filterSyncRecordsById(
      found,
      found.ids.filter((id) => !insisted.ids.includes(id)),
    );
    const records = { ...found.records, ...insisted.records };
    const status = KLOR.getCustomObjectName("Order_Status"); // the office may lock an order that gets another status
    const last = new Set(Object.keys(records).filter((id) => !isMerging || status in records[id]!));
    await tellOfIncomplete(this, this.__holdBack([found, insisted], { waiting, lines, last }));

    // the technician has decided about the office's version at that time. So the change is sent without insisting as long as the
    // office has news to object with
    const turns = this._getState("TURNS") ?? {};
    const isInsisted = (id: string) => turns[id] === "insisting";
    const entries = [...this.#entriesFor(found), ...this.#entriesFor(insisted, isInsisted)];
    const insertTime = { key: "PUT_INSERT_TIME", value: this._getState("PUT_INSERT_TIME") };
    this.__prepareUpload("PUT_UPDATE", entries.length > 0 ? [insertTime, ...entries] : []);
    await noteHeldBefore(this, [...this.#sent.keys(), ...lines.map(({ header }) => header)]);
    await this.#takeServerVersions(givenUp);
  }

  async responseHandler(content: unknown): Promise<void> {
    const sent = this.__sentIds;
    const answer = serviceDataToObject(content) as Answer;
    const listed = (await groupByObject(this, sent)).flatMap(({ value }) => idsIn(answer[value]));
    await this.__fetchLater(listed);
    const verdicts = readVerdicts(content as ServerReply, answer, {
      sent,
      taken: listed,
      turns: this._getState("TURNS"),
    });
    const isTaken = (id: string) => verdicts.get(id)?.kind === "taken";
    const taken = listed.filter(isTaken);
    const changes = this.#logged.filter(({ Id }) => isTaken(Id));
    const values = taken.map((id) => this.#sent.get(id)!);
    const machines = idsIn(answer[KLOR.getCustomObjectName("Installed_Product")]);
    const moved = notingMoved(values.filter(({ Id }) => machines.includes(String(Id))) as Machine[]);
    await settle(this, taken, { alongside: [...notingTaken(changes), ...moved] });
    rebaseInExplorer(
      changes.map(({ Id, ...row }) => ({
        Id,
        oldValues: valuesIn(row.old_values),
        newValues: valuesIn(row.new_values),
      })),
    );
    for (const each of values) noteAtServer(this, String(each["Id"]), { sent: each, answer: undefined });
    await beginEditsAt(values); // for edits that were made meanwhile
    // if an earlier answer got lost, the server may object to the technician's own changes, which it has already taken
    const unheard = sent.filter((id) => this._getState("TURNS")?.[id] === "repeated" && !isTaken(id));
    await this._commonSyncObjectRecords(await groupByObject(this, unheard), "update.incremental");
    await this.__markAsSent(sent, false);
    await this.#handleObjections(verdicts);
  }

  /** Stores the objections in an answer that was converted to an object. */
  async _handlePutUpdateErrors(answer: Objections): Promise<void> {
    const named = [answer.CONFLICT, answer.ERROR].flatMap(partsOf).flatMap((part) => idsIn(Object.values(part)));
    return this.#handleObjections(readVerdicts({}, answer, { sent: named, taken: [] }));
  }

  /**
   * Stores the server's objections, for the technician to decide about. Lines in which only formulas have changed something
   * here need no decision: the office's version counts.
   */
  async #handleObjections(verdicts: Verdicts): Promise<void> {
    const idsOf = (kind: Verdict["kind"]) => [...verdicts.keys()].filter((id) => verdicts.get(id)!.kind === kind);
    const refused = idsOf("refused");
    const computed = await findComputedLines(this, [...idsOf("disputed"), ...refused]);
    const needless: Record<string, Turn> = {
      ...(await this.#findNeedless(idsOf("disputed"))),
      ...Object.fromEntries(refused.filter((id) => computed.includes(id)).map((id) => [id, "again"])),
    };
    await this.__noteVerdicts(verdicts, "update", needless);
    const isOver = (id: string) => this._getState("TURNS")![id] === "over";
    await this.#giveUp(computed.filter(isOver));
    // perhaps the org wants the photos first: the change goes again once they are there
    const awaiting = await recordsAwaitingFiles(this);
    const early = refused.filter((id) => isOver(id) && awaiting.has(id));
    if (early.length > 0) await askAgainAfterFiles(this, early);
  }

  async #giveUp(Id: string[]): Promise<void> {
    if (Id.length === 0) return;
    const query = update("ClientSyncConflict", { override_flag: "SERVER_OVERRIDE" }, { Id });
    await trySql(this, { query });
    await this.__takeServerVersions(Id);
  }

  /**
   * Finds objections that nobody has to decide about. The server doesn't know which values were computed, nor that people
   * answer the questions of a checklist side by side. It also objects to whole records that only the technician's own web
   * services, or another device of theirs, have changed. So the server's version is fetched and merged. If no question is left,
   * or if the technician has already answered it, the record is sent once more. If the server then objects again without having
   * news, the technician decides.
   */
  async #findNeedless(disputed: readonly string[]): Promise<Record<string, Turn>> {
    const isMerging = this._getState("IsFieldMergeEnabled");
    const news = new Set<string>();
    const compare = async (records: SyncRecord[]) => {
      for (const id of await findConflicts(this, records)) news.add(id);
      for (const { Id, LastModifiedDate } of records) {
        const isLate = String(LastModifiedDate) >= this.#lastAnswer;
        if (isLate && this.#withoutFormer.has(String(Id))) news.add(String(Id));
      }
    };
    await this._commonSyncObjectRecords(await groupByObject(this, disputed), "update.incremental", { compare });
    const contested = await readConflicts(this, "update");
    const isIn = (standing: Standing) => (id: string) => contested[id] && standingOf(contested[id]) === standing;
    const joined = isMerging
      ? disputed
      : [...disputed.filter(isIn("insisted")), ...(await this.#joinedAmong(disputed))];
    const turns = this._getState("TURNS") ?? {};
    return Object.fromEntries(
      joined.flatMap((id): [string, Turn][] => {
        if (isIn("asked")(id)) return [];
        if (turns[id] !== "sent again") return [[id, isIn("insisted")(id) && !news.has(id) ? "insisting" : "again"]];
        return news.has(id) ? [[id, "next sync"]] : [];
      }),
    );
  }

  /** For devices that send whole records: finds those worth sending again, since they now contain the server's changes. */
  async #joinedAmong(ids: readonly string[]): Promise<string[]> {
    const computed = (await readComputedFields()).map(({ recordId }) => recordId);
    const joined = new Set([...computed, ...(await readShared(this)), ...(await this.#changedByUser(ids))]);
    return ids.filter((id) => joined.has(id));
  }

  async #changedByUser(ids: readonly string[]): Promise<string[]> {
    const more = `AND LastModifiedById = ${queryLiteral(this._getUserId() ?? "")}`;
    const own = (await groupByObject(this, ids)).map(({ value, values }) =>
      idsAtServer(value, values, { more }).catch(() => []),
    );
    return (await Promise.all(own)).flat();
  }

  #entriesFor(found: SyncRecords, isInsisted = (_id: string) => false): ValueMapEntry[] {
    const { byObject, oldRecords, describe, syncLogRecords } = found;
    const isMerging = this._getState("IsFieldMergeEnabled");
    // orders go last, since the office may lock completed ones, and then refuse what was done on them
    const isOrder = ([keyPrefix]: [string, unknown]) =>
      describe[keyPrefix]?.name === KLOR.getCustomObjectName("Service_Order");
    const inOrder = Object.entries(byObject).sort((one, other) => Number(isOrder(one)) - Number(isOrder(other)));
    return inOrder.flatMap(([keyPrefix, records]): ValueMapEntry[] => {
      const value = describe[keyPrefix]?.name;
      const own = filled(records);
      if (!value || own.length === 0) return [];
      for (const [id, record] of own) this.#sent.set(id, record);
      this.#logged.push(...own.flatMap(([id]) => syncLogRecords[id] ?? []));
      const keyOf = (id: string) => (isInsisted(id) ? "CLIENT_OVERRIDE" : "UPDATE");
      const entryFor = (ids: string[], more: ValueMapEntry[] = []): ValueMapEntry[] => {
        const changes = ids.map((id) => ({ key: keyOf(id), value: JSON.stringify(records[id]) }));
        const valueMap = [{ key: "Fields", valueMap: [...changes, ...more] }];
        return ids.length > 0 ? [{ key: "object_name", value, valueMap }] : [];
      };
      const ids = own.map(([id]) => id);
      const withFormer = ids.filter((id) => isMerging && !isCounted(syncLogRecords[id]));
      const without = ids.filter((id) => !withFormer.includes(id));
      for (const id of without) this.#withoutFormer.add(id);
      const before = withFormer.map((id) => JSON.stringify(oldRecords[id] ?? {}));
      return [...entryFor(withFormer, [{ key: "BEFORE_SAVE", values: before }]), ...entryFor(without)];
    });
  }

  async #takeServerVersions(givenUp: readonly LogRow[]): Promise<void> {
    const ids = givenUp.map(({ Id }) => Id);
    const moves = await readGivenUpMoves(this, ids);
    const restored = await this.__takeServerVersions(ids);
    if (restored.length === 0) return;
    const notes = moves.filter(({ moved }) => restored.includes(moved.Id)).flatMap(notingGivenUp);
    await trySql(this, { queryArray: [forgettingCalls(restored), ...notes] });
    for (const fields of await readComputedFields()) {
      if (!restored.includes(fields.recordId)) continue;
      const change = givenUp.find(({ Id }) => Id === fields.recordId);
      // the record's sums are recomputed, since the technician's lines are still there. But a technician who has given up
      // nothing but a sum doesn't want it back
      const values = isOnlyComputed(change, Object.keys(fields.values)) ? undefined : {};
      await noteComputedFields({ ...fields, values });
    }
  }
}

/** Two people who have each counted one visit send the same number, which the server would take for the same change. */
function isCounted({ old_values }: Partial<LogRow> = {}): boolean {
  return countedIn(valuesIn(old_values) ?? {}).length > 0;
}

KLOR.Package("com.tarvonel.client.sync.api").Class("SyncPutUpdate", SyncPutUpdate);
