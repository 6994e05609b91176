/*
 * Offers the searches, queries and describes to callers that work with callbacks. Each method
 * starts a promise and hands it to one shared helper, which swaps a failure for a fixed answer,
 * copies the result and calls back in the caller's context. Callers therefore never see a
 * rejection, and can change what they get without touching the shared caches.
 */
import { BaseObject } from "#lib/api";
import { KLOR } from "#lib/utils";
import { Sql } from "#lib/utils/sql";
import { type DescribedField, type ObjectDescribe, shareDescribe } from "../utils/meta-data/describes.ts";
import { execQuery } from "../utils/query.ts";
import type { SearchDefinition, SearchedObject } from "./definition-format.ts";
import {
  buildSearchDefinition,
  findSearchedObject,
  getSearchDefinition,
  readSearchDefinition,
} from "./search-definition.ts";

type Callback<Answer> = (answer: Answer) => void;

/**
 * A describe with its fields also reachable by name, and with the name field picked out.
 */
interface SearchedDescribe extends ObjectDescribe {
  fieldMap: Record<string, DescribedField>;
  objectNameField?: string;
}

/** Gives other modules' operations the configuration of searches. Each caller gets a copy. */
export class Utils extends BaseObject {
  getSearchDefinition(
    params: { clearCache?: boolean } | null | undefined,
    callback: Callback<SearchDefinition>,
    context?: unknown,
  ): void {
    // With clearCache, the searches in memory are passed over and replaced, but a stored copy may
    // still supply them.
    void tell(params?.clearCache ? readSearchDefinition() : getSearchDefinition(), NO_SEARCHES, callback, context);
  }

  /** Calls back with nothing if no search includes the object. */
  getSearchDefinitionFor(
    { ObjectId }: { ObjectId: string },
    callback: Callback<SearchedObject | undefined>,
    context?: unknown,
  ): void {
    void tell(findSearchedObject(ObjectId), undefined, callback, context);
  }

  createSearchDefinition(_unused: unknown, callback: Callback<SearchDefinition>, context?: unknown): void {
    // Goes to the tables at once, past both caches.
    void tell(buildSearchDefinition(), NO_SEARCHES, callback, context);
  }

  /** Calls back with false when the query fails. */
  executeQuery<Row extends object>(query: string, callback: Callback<Row[] | false>, context?: unknown): void {
    void tell<Row[] | false>(execQuery<Row>({ query: new Sql(query) }), false, callback, context);
  }

  /** Calls back with null when the device doesn't know the object. */
  describeObject(objectName: string, callback: Callback<SearchedDescribe | null>, context?: unknown): void {
    void tell<SearchedDescribe | null>(describe(objectName), null, callback, context);
  }
}

/**
 * Shared by all failures, which works because callers get a copy of it.
 */
const NO_SEARCHES: SearchDefinition = { lstSearchInfo: [], stringMap: [] };

/**
 * Calls back exactly once. The catch comes before the callback, so an error thrown by the callback
 * doesn't lead to a second call with the failure answer.
 */
async function tell<Answer>(
  asked: PromiseLike<Answer>,
  failure: Answer,
  callback: Callback<Answer>,
  context: unknown,
): Promise<void> {
  const answer = await Promise.resolve(asked).catch(() => failure);
  // The answers undefined, null and false go through as they are; only real results are copied.
  callback.call(context, answer && KLOR.cloneObject(answer));
}

async function describe(objectName: string): Promise<SearchedDescribe> {
  // The describe is shared, so the additions go into a new object and not into this one.
  const known = await shareDescribe(objectName);
  const fieldMap = Object.fromEntries(known.fields.map((field) => [field.name, field]));
  return { ...known, fieldMap, objectNameField: known.fields.findLast(({ nameField }) => nameField)?.name };
}

KLOR.Package("com.tarvonel.client.offline.sal.model.dpxsearch.utils.impl").Class("Utils", Utils);
