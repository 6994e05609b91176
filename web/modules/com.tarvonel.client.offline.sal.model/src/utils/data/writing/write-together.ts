import { withFallback } from "#lib/utils";
import type { Sql } from "#lib/utils/sql";
import type { SavedDraft } from "../../draft.ts";
import { type ObjectDescribe, shareDescribe } from "../../meta-data/describes.ts";
import { getTableForId } from "../../meta-data/object-maps.ts";
import { execQuery, logger } from "../../query.ts";
import { knownRow } from "../../records/row-as-read.ts";
import { type Change, isLocalId } from "../../sync-data/change.ts";
import { wasDeleted } from "../../sync-data/open-records.ts";
import { type DeleteRequest, deleteRecord, planDeletion } from "./delete-record.ts";
import { belongsToItself, tellOfCircle } from "./own-parts.ts";
import { type Plan, type PlannedWrite, runPlans, type Written } from "./write-intent.ts";
import { isAsRead, planInsert, planUpdate, type WriteRequest, writeRecord } from "./write-record.ts";

export type RecordRequest = WriteRequest | DeleteRequest;

/** What one save writes. */
export interface Bundle {
  /** In the order in which the records are stored: a header comes before its lines. */
  requests: readonly RecordRequest[];
  /** Written only when all requests above are. */
  afterwards?: readonly WriteRequest[];
  /** Statements that run together with the writes. `isWhole` is false if something can't be written. */
  also?(writes: readonly PlannedWrite[], isWhole: boolean): Sql[];
}

/** The changes are for the change log. */
export interface BundleOutcome {
  insertRecords: Change[];
  updateRecords: Change[];
  deleteRecords: Change[];
  /** The requests that weren't carried out, with the reasons; null if a record had to wait for another one. */
  failures: ReadonlyMap<RecordRequest, string | null>;
}

/** Writes records in one transaction. If that fails, each is written alone, so that a faulty one doesn't stop the others. */
export async function writeTogether(bundle: Bundle): Promise<BundleOutcome> {
  const types = new Set(
    bundle.requests.concat(bundle.afterwards ?? []).flatMap((each) => (isWrite(each) ? each.type : [])),
  );
  const describes = await Promise.all([...types].map(async (type) => [type, await shareDescribe(type)] as const));
  const writer = new BundleWriter(bundle, new Map(describes));
  await writer.refuseCircles();
  return writer.write();
}

/**
 * Writes a record, and forgets what was typed of it in the same transaction: if the power went in between, a stored record would
 * be offered as unsaved, and a second save would double it. Returns the changes for the change log.
 */
export async function writeTyped(request: WriteRequest, draft?: SavedDraft): Promise<Omit<BundleOutcome, "failures">> {
  const also = () => (draft ? [draft.forgetting] : []);
  const { failures, ...changes } = await writeTogether({ requests: [request], also });
  if (failures.has(request)) throw failures.get(request);
  return changes;
}

class BundleWriter {
  readonly #plans = new Map<RecordRequest, Plan>();
  readonly #done = new Map<RecordRequest, Written>();
  readonly #failures = new Map<RecordRequest, string | null>();

  constructor(
    private readonly bundle: Bundle,
    private readonly describes: ReadonlyMap<string, Readonly<ObjectDescribe>>,
  ) {}

  /**
   * Refuses records that would become part of themselves: the server wouldn't take them, and no tree could show them.
   */
  async refuseCircles(): Promise<void> {
    for (const request of this.bundle.requests) {
      if (!isWrite(request) || !(await belongsToItself(request, this.describes.get(request.type)!))) continue;
      this.#failures.set(request, tellOfCircle());
    }
  }

  async write(): Promise<BundleOutcome> {
    this.#makePlans(); // nothing is awaited between this and the write, so that all ids are up to date
    if (this.#plans.size > 0 && !(await this.#writeAll())) await this.#writeRest();
    const outcome: BundleOutcome = {
      insertRecords: [],
      updateRecords: [],
      deleteRecords: [],
      failures: this.#failures,
    };
    for (const [request, { isInsert, change }] of this.#done) {
      const list = isInsert ? "insertRecords" : isWrite(request) ? "updateRecords" : "deleteRecords";
      if (change) outcome[list].push(change);
    }
    return outcome;
  }

  #makePlans(): void {
    for (const request of [...this.bundle.requests, ...(this.bundle.afterwards ?? [])]) {
      if (this.#failures.has(request) || this.#hasToWait(request)) continue;
      try {
        const plan = this.#planFor(request);
        if (plan) this.#plans.set(request, plan);
      } catch (error) {
        this.#failures.set(request, (error as Error).message);
      }
    }
  }

  #planFor(request: RecordRequest): Plan | undefined {
    if (!isWrite(request)) return planDeletion(request);
    const describe = this.describes.get(request.type)!;
    if (isNew(request) || this.#isNeededAgain(request)) return planInsert(request, describe);
    return planUpdate(request, describe);
  }

  /** Whether the record was deleted while its page was open, where its lines have been changed. They can't be without it. */
  #isNeededAgain({ data }: WriteRequest): boolean {
    if (!wasDeleted(data.Id!)) return false;
    return this.bundle.requests.some((line) => {
      if (!isWrite(line) || line.parentId !== data.Id) return false;
      return isNew(line) || !isAsRead(line.data, this.describes.get(line.type)!);
    });
  }

  /** Returns whether everything has been written. */
  async #writeAll(): Promise<boolean> {
    try {
      const written = await runPlans([...this.#plans.values()], this.#accompanying(this.#plans.keys()));
      for (const [index, request] of [...this.#plans.keys()].entries()) {
        if (written[index]) this.#done.set(request, written[index]);
      }
      return this.#done.size === this.#plans.size;
    } catch {
      return false;
    }
  }

  /** Writes one record after the other: all of them, or those that a sync has removed while they were open here. */
  async #writeRest(): Promise<void> {
    const rest = [...this.#plans.keys()].filter((request) => !this.#done.has(request));
    for (const request of rest) {
      if (this.#hasToWait(request)) continue;
      try {
        this.#done.set(request, await writeAlone(request));
      } catch (reason) {
        this.#failures.set(request, String(reason));
      }
    }
    const queryArray = this.#accompanying(rest.filter((request) => this.#done.has(request)));
    if (queryArray.length > 0)
      await withFallback(execQuery({ queryArray }), (reason) => logger().error(String(reason)));
  }

  #accompanying(requests: Iterable<RecordRequest>): Sql[] {
    const writes = [...requests].map((request) => this.#plans.get(request)!.write);
    return (writes.length > 0 && this.bundle.also?.(writes, this.#failures.size === 0)) || [];
  }

  /** Whether a record can't be written because another one wasn't: new lines need their header. */
  #hasToWait(request: RecordRequest): boolean {
    const failed = [...this.#failures.keys()];
    const isLast = (other: RecordRequest) => Boolean(this.bundle.afterwards?.some((last) => last === other));
    const isHeader = (other: RecordRequest) => isWrite(other) && isNew(other) && other.data.Id === request.parentId;
    const hasToWait = isLast(request) ? !failed.every(isLast) : failed.some(isHeader);
    if (hasToWait) this.#failures.set(request, null);
    return hasToWait;
  }
}

async function writeAlone(request: RecordRequest): Promise<Written> {
  if (isWrite(request)) return writeRecord(request);
  return { isInsert: false, change: await deleteRecord(request) };
}

function isWrite(request: RecordRequest): request is WriteRequest {
  return "data" in request;
}

function isNew({ data }: WriteRequest): boolean {
  return !getTableForId(data.Id) || (isLocalId(data.Id!) && !knownRow(data));
}
