import { randomUUID } from "node:crypto";
import type { Crm } from "#org/crm/crm";
import type { Found } from "#org/query/query";
import { Refusal } from "#org/refusal";
import { chosenFields } from "#org/rest/record-json";

/** How many long answers one person can have open. One more replaces the oldest. */
const MOST_WAITING = 10;

/** Answers queries page by page. Later pages show the records found when the first page was sent. */
export class QueryAnswers {
  readonly #waiting = new Map<string, { found: Found; userId: string }>();

  first(crm: Crm, found: Found, version: string, pageSize: number): object {
    if (found.fields.length === 0) return { totalSize: found.records.length, done: true, records: [] };
    if (found.records.length <= pageSize) return this.#page(crm, found, version, 0, pageSize);
    const id = randomUUID();
    this.#waiting.set(id, { found, userId: crm.user.Id });
    const own = [...this.#waiting].filter(([, { userId }]) => userId === crm.user.Id);
    if (own.length > MOST_WAITING) this.#waiting.delete(own[0]![0]);
    return this.#page(crm, found, version, 0, pageSize, id);
  }

  /** The page at a place that the previous page has named. */
  next(crm: Crm, place: string, version: string, pageSize: number): object {
    const [, id = "", start] = /^(.*)-(\d+)$/.exec(place) ?? [];
    const waiting = this.#waiting.get(id);
    if (waiting?.userId !== crm.user.Id) throw new Refusal(400, "This list is gone", "INVALID_QUERY_LOCATOR");
    return this.#page(crm, waiting.found, version, Number(start), pageSize, id);
  }

  #page(crm: Crm, found: Found, version: string, start: number, pageSize: number, id?: string): object {
    const end = start + pageSize;
    const isLast = end >= found.records.length;
    return {
      totalSize: found.records.length,
      done: isLast,
      ...(!isLast && { nextRecordsUrl: `/services/data/${version}/query/${id}-${end}` }),
      records: found.records.slice(start, end).map((record) => chosenFields(crm, record, found.fields, version)),
    };
  }
}
