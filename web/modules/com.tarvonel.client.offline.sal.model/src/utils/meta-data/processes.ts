/** Reads the configured transactions, and which of them a record qualifies for. */

import { Deferred, type Outcome, withFallback } from "#lib/utils";
import { sql, sqlName } from "#lib/utils/sql";
import type { Row } from "../../tables.ts";
import { readFromJSCache, registerJSCache, writeToJSCache } from "../cache/memory-cache.ts";
import { readObjectFromDBCache, writeToDBCache } from "../cache/table-cache.ts";
import { getRecord } from "../data/reading/read-record.ts";
import { evaluate } from "../expressions/evaluate.ts";
import { execQuery, logger, type Query, readOrRetry } from "../query.ts";
import type { OfflineRecord } from "../records/record.ts";

/**
 * A process joined with one of its components, which supplies the object's name and the condition.
 * The left join could leave these null, but the queries here ask for a component type, which drops
 * processes without a component.
 */
export interface Process extends Row<"SFProcess"> {
  target_object_name: string;
  expression_id: string | null;
}

/**
 * The mappings are selected by `getProcess` alone; the search by object and type leaves them out.
 */
export interface ProcessWithMappings extends Process {
  value_mapping_id: string | null;
  object_mapping_id: string | null;
}

export interface ProcessKey {
  /** `process_unique_id` */
  processId?: string;
  /** `process_id`; takes precedence over `processId`. */
  salesforceProcessId?: string;
}

export interface ProcessRequest extends ProcessKey {
  componentType?: "TARGET" | "SOURCE" | "TARGETCHILD" | "SOURCECHILD";
  onSuccess?: Query<ProcessWithMappings>["onSuccess"];
  onError?: Query["onError"];
}

interface RecordKey {
  recordId?: string;
  record?: OfflineRecord;
}

export interface QualificationRequest extends RecordKey {
  objectName: string;
  processType: string;
  /** Puts the view first that the technician last chose for this object. */
  considerDefaultView?: boolean;
}

/**
 * An async function can return just one value, so the record travels beside the processes until
 * `answerWithRecord` separates them.
 */
interface Qualified<Item extends Process = Process> {
  processes: Item[];
  record?: OfflineRecord;
}

export const FROM_PROCESSES = sql`FROM SFProcess
  LEFT JOIN SFProcessComponent ON SFProcessComponent.process_id = SFProcess.process_id`;
/** The columns of a `Process`. */
export const PROCESS_COLUMNS = sql`SFProcess.*, SFProcessComponent.object_name AS target_object_name, expression_id`;

const CACHE = "Processes";

/**
 * Reads processes. Each page asks for its own several times while it opens, so a process is read once for each
 * configuration.
 */
export function getProcess(request: ProcessRequest): Outcome<ProcessWithMappings[]> {
  // The default is written into the request itself, so a caller that uses the object again finds
  // it filled in.
  request.componentType ??= "TARGET";
  const { processId, salesforceProcessId, componentType, onSuccess, onError } = request;
  const [column, id] = salesforceProcessId
    ? ["process_id", salesforceProcessId]
    : ["process_unique_id", processId ?? ""];
  registerJSCache(CACHE, 50);
  // The column is part of the key, as in `TARGET,process_unique_id,VISIT`, so that the two kinds
  // of id can't be mistaken for each other.
  const key = [componentType, column, id].join();
  // A caller with `onSuccess` expects the event of a query, which cached rows can't supply, so it
  // goes to the database. An empty list is truthy, so a process that wasn't found counts as known,
  // too.
  const known = !onSuccess && readFromJSCache<ProcessWithMappings[]>(CACHE, key);
  if (known) return new Deferred<ProcessWithMappings[]>().resolve(known).promise();
  return readOrRetry<ProcessWithMappings>({
    query: sql`SELECT ${PROCESS_COLUMNS}, value_mapping_id, object_mapping_id ${FROM_PROCESSES}
      WHERE component_type = ${componentType} AND SFProcess.${sqlName(column)} = ${id}`,
    onSuccess,
    onError,
  }).done((rows) => writeToJSCache(CACHE, key, rows));
}

/** The unique id of a process, which pages use. Wizards and other configuration use the server's id. */
export async function findProcessId(sfProcessId: string): Promise<string | undefined> {
  const reading = execQuery<{ process_unique_id: string }>({
    query: sql`SELECT process_unique_id FROM SFProcess WHERE process_id = ${sfProcessId}`,
  });
  // A failed read ends like an unknown id: the caller gets undefined, and the reason is in the
  // log.
  const [process] = await withFallback(reading, (reason) => {
    logger().error(`__getRealProcessId Failed ${reason}`);
    return [];
  });
  return process?.process_unique_id;
}

/** Returns nothing if the process is open to every record. */
export function getExpressionIdFromProcessId(
  request: ProcessKey & { onSuccess?(expressionId?: string | null): void; onError?: Query["onError"] },
): void {
  const { processId, salesforceProcessId, onSuccess, onError } = request;
  getProcess({
    processId,
    salesforceProcessId,
    // A process without a condition yields null, and one that isn't found yields undefined.
    onSuccess: ({ data }) => onSuccess?.(data?.data[0]?.expression_id),
    onError,
  });
}

/** Returns the processes, with the record as a second value. */
export function getQualifiedProcessesForRecord(request: QualificationRequest): Outcome<Process[]> {
  return answerWithRecord(findQualified(request));
}

/**
 * Checks processes that the caller has already read, without looking for a default view. Those
 * without a condition move to the front of the answer.
 */
export function validateProcessesQualificationForRecord<Item extends Process>(
  request: RecordKey,
  processes: Item[],
): Outcome<Item[]> {
  return answerWithRecord(qualify(request, processes));
}

/**
 * Answers with an empty list if `considerDefaultView` isn't set, if no view is stored, or if the
 * record doesn't qualify for it.
 */
export function getDefaultView(
  request: RecordKey & Pick<QualificationRequest, "objectName" | "considerDefaultView">,
): Outcome<Process[]> {
  return answerWithRecord(findDefaultView(request));
}

/** Sets the process in which the object's records will open, by its unique id. */
export function setDefaultView(request: { objectName: string; defaultProcess: string }): Outcome<void> {
  const { objectName, defaultProcess } = request;
  return writeToDBCache(defaultViewKey(objectName), defaultProcess).done(() =>
    logger().info(`saved process (${defaultProcess}) as default view for object ${objectName}`),
  );
}

async function findQualified(request: QualificationRequest): Promise<Qualified> {
  const { objectName, processType, considerDefaultView } = request;
  const preferred = await findDefaultView(request);
  const [chosen] = preferred.processes;
  if (chosen) {
    logger().info(`Considered default View Process: ${chosen.process_unique_id}`);
    // The stored view is the whole answer then, and the search for other processes is skipped.
    return preferred;
  }

  let processes: Process[];
  try {
    processes = await readOrRetry<Process>({
      query: sql`SELECT ${PROCESS_COLUMNS} ${FROM_PROCESSES}
        WHERE process_type = ${processType} AND component_type = 'TARGET' AND object_name = ${objectName} ORDER BY process_unique_id`,
    });
  } catch (reason) {
    logger().error(reason);
    // A failed search is answered like one without results, so callers don't see a rejection for
    // it.
    return { processes: [] };
  }
  const qualified = await qualify(request, processes);
  const [first] = qualified.processes;
  // The first fitting view becomes the default for next time. If A has a condition that the record
  // meets and B has none, the query gives A, B, but `qualify` gives B, A, and B is stored.
  if (considerDefaultView && processType === "VIEW RECORD" && first) {
    await setDefaultView({ objectName, defaultProcess: first.process_unique_id });
  }
  return qualified;
}

async function findDefaultView({
  considerDefaultView,
  objectName,
  ...record
}: RecordKey & Pick<QualificationRequest, "objectName" | "considerDefaultView">): Promise<Qualified> {
  const processId = considerDefaultView && (await readObjectFromDBCache<string>(defaultViewKey(objectName)));
  if (!processId) return { processes: [] };
  try {
    // The stored view has to fit this record as well. If it doesn't, the list is empty, and
    // `findQualified` searches as if nothing were stored.
    return await qualify(record, await getProcess({ processId }));
  } catch {
    return { processes: [] };
  }
}

/**
 * The processes for which the record qualifies, those without a condition first. Without a record, all of them are
 * returned.
 */
async function qualify<Item extends Process>(request: RecordKey, processes: Item[]): Promise<Qualified<Item>> {
  // Spares reading the record when there is nothing to check; the answer then comes without one.
  if (processes.length === 0) return { processes };
  const reading = getRecord({ Id: request.recordId, record: request.record });
  // A record that can't be read counts as no record, so the conditions aren't evaluated.
  const record = await withFallback(reading, () => undefined);
  if (!record) return { processes };

  const open = processes.filter(({ expression_id }) => !expression_id);
  const conditional = processes.filter(({ expression_id }) => expression_id);
  // The verdicts come in the order of `conditional`, whichever is ready first, so the filter below
  // can match them by index. If one evaluation rejects, the whole check does.
  const verdicts = await Promise.all(
    conditional.map(({ expression_id: expressionId }) => evaluate({ expressionId, data: record })),
  );
  const fitting = conditional.filter(({ process_unique_id }, index) => {
    // Just a plain true as the first item of the verdict lets a process through; a missing or
    // merely truthy one doesn't.
    if (verdicts[index]?.[0] === true) return true;
    logger().info(`Process ${process_unique_id} failed qualifying criteria`);
    return false;
  });
  // From A with a condition that is met, B without one and C with one that isn't, this makes B, A.
  return { processes: [...open, ...fitting], record };
}

/**
 * Reading and writing the default view both build their key here, such as `DEFAULT_VIEW.Account`;
 * with differing keys a stored choice would not be found again.
 */
function defaultViewKey(objectName: string): string {
  return `DEFAULT_VIEW.${objectName}`;
}

/**
 * A promise passes on a single value, but a deferred can resolve with two, so callbacks get the
 * record after the processes. It is undefined if there was nothing to check or no record could be
 * read.
 */
function answerWithRecord<Item extends Process>(work: Promise<Qualified<Item>>): Outcome<Item[]> {
  const answer = new Deferred<Item[]>();
  work.then(
    ({ processes, record }) => void answer.resolve(processes, record),
    (reason) => void answer.reject(reason),
  );
  return answer.promise();
}
