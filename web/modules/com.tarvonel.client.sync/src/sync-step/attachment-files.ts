/** Brings the files of records to the device, and keeps track of which are there. */
import { KLOR, withFallback } from "#lib/utils";
import { sql } from "#lib/utils/sql";
import { Facade, hasConnection } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";
import type { Row } from "#modules/com.tarvonel.client.offline.sal.model/src/tables";
import { PARTS_OF_REPORTS } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/files/signed-reports";
import {
  storedFileName,
  storedFileNameSql,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/files/stored-file-name";
import { selectFrom, update } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { SQLSchema } from "../sqlschema.ts";
import { tryToReadAll, tryToReadRecord } from "./described-records.ts";
import { askDevice, deleteFile, runSql, trySql } from "./device-requests.ts";
import { perStep } from "./per-step.ts";
import { waitForConnection } from "./server-requests.ts";
import type { SyncStep } from "./sync-step.ts";
import { columnsOf, copyOf } from "./tables.ts";

/** The server's record of a file. */
export interface Attachment {
  Id: string;
  ParentId: string;
  CreatedById: string;
  Name: string;
  Description: string;
  ContentType: string;
  BodyLength: string;
  LastModifiedDate: string;
}

/** What the device knows of a file. */
export type LocalFile = Row<"SFAttachments">;

/** How many files are transferred at the same time. */
export const FILES_AT_ONCE = 3;
const ATTEMPTS = 3;

const STAYS = "An error occurred processing attachments that required download. Proceeding with upsert anyways.";

/** Files that arrive within this time are noted together: noting one takes longer than storing a small file. */
const NOTE_DELAY = 250;

/** Files that have arrived, but aren't noted yet. */
const arrivedIn = perStep((): Attachment[] => []);

/** Joins the server's records with what the device knows of them. */
const JOINED = sql`Attachment a LEFT JOIN SFAttachments f ON f.Id = a.Id`;

/**
 * Whether a file has changed at the server. Files that the device itself has uploaded are older than their records, but those
 * haven't changed since they were created.
 */
const HAS_CHANGED = sql`(f.last_modified_date < a.LastModifiedDate AND a.CreatedDate < a.LastModifiedDate)`;

const IS_MISSING = sql`ifnull(f.downloaded, '') <> 'true' OR ${HAS_CHANGED}`;

/** Selects from files that are missing or outdated. */
export const MISSING_FILES = sql`${JOINED} WHERE ${IS_MISSING}`;

/**
 * Notes all files of the server, and downloads those that are missing or outdated. Some devices download files only at a tap.
 * They still get the templates of documents, and new versions of files that they already have, since these may be needed
 * where there is no signal.
 */
export async function downloadMissingFiles(step: SyncStep): Promise<void> {
  if (!(await columnsOf(step, "Attachment"))["ParentId"]) return; // the technician may not see the server's files
  await noteFilesOfServer(step);
  const wanted = isDownloadedOnDemand()
    ? sql`(f.downloaded <> '' OR a.ParentId IN (SELECT Id FROM SFDocTemplate))`
    : sql`true`;
  const missing = await runSql<Attachment>(
    step,
    sql`SELECT a.* FROM ${JOINED} WHERE (${IS_MISSING}) AND ${wanted} AND a.Id NOT IN (${PARTS_OF_REPORTS})`,
  );
  await inLanes(step, missing, async (attachment) => {
    await fetchFile(step, attachment);
    if (arrivedIn(step).push(attachment) === 1)
      setTimeout(() => void noteArrival(step, arrivedIn(step).splice(0)), NOTE_DELAY);
  });
  await noteArrival(step, arrivedIn(step).splice(0));
}

/**
 * Notes all files of the server. A file that the device has stays where it is, even if its name has changed. If it has
 * changed at the server, its row keeps the old date until the new version has arrived: without a signal the old one is better
 * than none.
 */
export async function noteFilesOfServer(step: SyncStep): Promise<void> {
  await trySql(step, {
    query: sql`INSERT OR REPLACE INTO SFAttachments (Id, parent_id, created_by_id, name, description, content_type,
        content_length, last_modified_date, file_path, downloaded)
      SELECT a.Id, a.ParentId, a.CreatedById, a.Name, a.Description, a.ContentType, a.BodyLength,
        CASE WHEN f.downloaded = 'true' AND ${HAS_CHANGED} THEN f.last_modified_date ELSE a.LastModifiedDate END,
        CASE WHEN f.downloaded = 'true' THEN f.file_path
          ELSE '{DownloadDirectory}/' || ${storedFileNameSql(sql`a.Id`, sql`a.Name`)} END,
        ifnull(f.downloaded, '')
      FROM ${JOINED}`,
  });
}

/**
 * Downloads the given files. With `isForced`, it also downloads those that are already there, even if the device fetches
 * files only at a tap.
 */
export async function downloadFiles(
  step: SyncStep,
  attachments: readonly Attachment[],
  isForced = false,
): Promise<void> {
  await inLanes(step, attachments, (attachment) => downloadIfMissing(step, attachment, isForced));
}

export async function downloadAllFiles(step: SyncStep, isTemp = false): Promise<void> {
  const table = isTemp ? copyOf("Attachment") : "Attachment";
  await downloadFiles(step, await tryToReadAll<Attachment>(step, table));
}

/** Downloads one file, whether or not the device already has it. Fails with the file's id. */
export async function downloadFileOf(step: SyncStep, id: string, isTemp = false): Promise<string> {
  const table = isTemp ? copyOf("Attachment") : "Attachment";
  const attachment = await tryToReadRecord<Attachment>(step, table, id);
  if (!attachment) throw id;
  try {
    await downloadIfMissing(step, attachment, true);
  } catch {
    throw id;
  }
  return id;
}

export async function downloadIfMissing(step: SyncStep, attachment: Attachment, isForced = false): Promise<void> {
  const { Id, LastModifiedDate } = attachment;
  if (!Id) return;
  const before = await noteFile(step, rowOf(attachment));
  const isThere = before?.downloaded === "true" && !isOlder(before, LastModifiedDate);
  if (step.__stopped || (!isForced && (isThere || isDownloadedOnDemand()))) return;
  await downloadNow(step, attachment);
}

/** Returns the row as it was before, or null. A file that has changed on the server has to be fetched again. */
export async function noteFile(step: SyncStep, row: Partial<LocalFile> & { Id: string }): Promise<LocalFile | null> {
  const { Id, ...values } = row;
  const before = (await tryToReadRecord<LocalFile>(step, "SFAttachments", Id)) ?? null;
  if (before && isOlder(before, values.last_modified_date)) values.downloaded ??= "false";
  const queryArray = [
    update("SFAttachments", values, { Id }),
    SQLSchema.getInsertUnlessQuery("SFAttachments", [row], sql`SELECT Id FROM SFAttachments`),
  ];
  await trySql(step, { queryArray, doRollBack: true });
  return before;
}

export async function downloadNow(step: SyncStep, attachment: Attachment): Promise<void> {
  await fetchFile(step, attachment);
  await noteArrival(step, [attachment]);
}

/** Notes that files have arrived, and removes those that were deleted on the device meanwhile. */
async function noteArrival(step: SyncStep, arrived: readonly Attachment[]): Promise<void> {
  if (arrived.length === 0) return;
  const ids = { Id: arrived.map(({ Id }) => Id) };
  const notes = arrived.map((attachment) => {
    const { Id, last_modified_date, file_path } = rowOf(attachment);
    return update("SFAttachments", { last_modified_date, file_path, downloaded: "true" }, { Id });
  });
  const statements = [...notes, selectFrom("SFAttachments", ids)];
  const rows = await withFallback(runSql<LocalFile>(step, statements, { canFail: true }), () => undefined);
  if (!rows) return; // the next run fetches them once more
  const kept = new Set(rows.map(({ Id }) => Id));
  for (const { Id, Name } of arrived) {
    if (!kept.has(Id)) await deleteFile(step, `{DownloadDirectory}/${storedFileName(Id, Name)}`);
  }
}

async function fetchFile(step: SyncStep, { Id, ParentId, Name, BodyLength }: Attachment): Promise<void> {
  step.incrementProgress();
  const file = { sourceObject: "Attachment", recordId: Id, file: storedFileName(Id, Name) } as const;
  const isThere = await downloadFile(step, file, `${Name} (${ParentId})`, BodyLength);
  if (!isThere) throw new Error(`Attachment ${Id} of ${ParentId} could not be downloaded`);
}

/** Returns whether the file has arrived. Without a connection it waits for one; with a connection it tries three times. */
export async function downloadFile(
  step: SyncStep,
  file: ServerFile,
  label: string,
  length: string | number,
): Promise<boolean> {
  for (let attempt = 1; attempt <= ATTEMPTS; attempt++) {
    step.__onInfo(`(HTTP) Downloading attachment: ${label} Download Attempts: ${attempt}`);
    const isStored = (await askDevice(step, "Download", file)) !== null;
    if (isStored) return isWhole(file, Number(length));
    if (step.__stopped) return false;
    if (await hasConnection()) continue;
    await waitForConnection(step);
    attempt--;
  }
  return false;
}

/**
 * A file of another length is the log-in page of a foreign network, or newer than its record. The next sync fetches it again.
 */
async function isWhole({ file }: ServerFile, length: number): Promise<boolean> {
  return !length || (await lengthOf(`{DownloadDirectory}/${file}`).catch(() => undefined)) === length;
}

/** The length of a file on the device, in bytes. */
export async function lengthOf(file: string): Promise<number | undefined> {
  const { data } = await Facade.createFileRequest().execute({ operation: "INFO", file });
  return KLOR.toObject<{ FileSizeInBytes?: number } | undefined>(data)?.FileSizeInBytes;
}

/** Downloads a few files at a time. It begins no more once the step is stopped, or once another run is waiting. */
async function inLanes(
  step: SyncStep,
  attachments: readonly Attachment[],
  download: (attachment: Attachment) => Promise<void>,
): Promise<void> {
  const process = async (attachment: Attachment) => {
    if (!step.__stopped && !step._getState("MAKES_WAY")) await download(attachment);
  };
  await step.__track(
    KLOR.executeUntilDone({
      data: attachments,
      inParallelProcessCount: FILES_AT_ONCE,
      process: (attachment) => KLOR.Deferred.of(process(attachment)),
      onError: (error) => step.__logger.warning(`${STAYS} ${error}`),
    }),
  );
}

interface ServerFile {
  sourceObject: "Attachment" | "Document";
  recordId: string;
  /** Its name on the device. */
  file: string;
}

function isOlder({ last_modified_date: date }: LocalFile, than: unknown): boolean {
  return Boolean(date) && String(date) < String(than ?? "");
}

/** To save space, some devices download a file only when somebody wants to see it. */
function isDownloadedOnDemand(): boolean {
  return String(KLOR.getClient().getApplicationParameter("klor-mobile")) === "true";
}

function rowOf(attachment: Attachment): Omit<LocalFile, "downloaded"> {
  const { Id, Name } = attachment;
  return {
    Id,
    parent_id: attachment.ParentId,
    created_by_id: attachment.CreatedById,
    name: Name,
    description: attachment.Description,
    content_type: attachment.ContentType,
    content_length: attachment.BodyLength,
    last_modified_date: attachment.LastModifiedDate,
    file_path: `{DownloadDirectory}/${storedFileName(Id, Name)}`,
  };
}
