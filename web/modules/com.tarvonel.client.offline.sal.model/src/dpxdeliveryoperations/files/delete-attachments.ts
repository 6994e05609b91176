import { KLOR } from "#lib/utils";
import { sql } from "#lib/utils/sql";
import { type Ask, Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import { File } from "../../nativeservice.ts";
import { DRAFT } from "../../utils/draft.ts";
import { PDFS_OF_REPORTS } from "../../utils/files/signed-reports.ts";
import { getTableForId, isTableInDatabase } from "../../utils/meta-data/object-maps.ts";
import { deleteFrom, selectFrom } from "../../utils/statements.ts";
import { isLocalId } from "../../utils/sync-data/change.ts";
import { writeSyncRecords } from "../../utils/sync-data/change-log.ts";
import { allIdsOf, currentIdOf } from "../../utils/sync-data/open-records.ts";
import { execQuery } from "../query.ts";
import { announceChangedFiles } from "./announce-changed-files.ts";

/** Deletes files of a record, including finished documents and their signatures. If this fails, nothing is deleted. */
export class DeleteAttachments extends Operation<"DPXDELIVERY.DELETE_ATTACHMENTS"> {
  protected override async perform({ recordId, data }: Ask<"DPXDELIVERY.DELETE_ATTACHMENTS">): Promise<boolean> {
    await deleteFiles(data.map(({ Id }) => Id));
    announceChangedFiles(recordId);
    return true;
  }

  protected override recover(_reason: unknown, { recordId }: Ask<"DPXDELIVERY.DELETE_ATTACHMENTS">): boolean {
    announceChangedFiles(recordId);
    return false;
  }
}

/** Deletes the files of a new record whose page was left without a save, or which the technician has deleted. */
export async function deleteFilesOfUnsaved(recordId = ""): Promise<void> {
  const table = getTableForId(recordId);
  if (!table || !isLocalId(recordId)) return;
  const files = await execQuery<{ Id: string }>({
    query: sql`SELECT Id FROM SFAttachments WHERE parent_id = ${recordId}
      UNION SELECT Id FROM QuillsheetHTML WHERE record_id = ${recordId}`,
  });
  if (files.length === 0) return;
  const stored = await execQuery({ query: selectFrom<string>(table, { Id: recordId }) });
  const isSaved = stored.length > 0 || currentIdOf(recordId) !== recordId; // a sync gives saved ones another id
  if (!isSaved) await deleteFiles(files.map(({ Id }) => Id));
}

/** When the application starts, does the same for new records that were still open when it ended. Drafts keep their files. */
export async function deleteFilesOfLostPages(): Promise<void> {
  if (!isTableInDatabase("SFAttachments")) return;
  const query = sql`SELECT DISTINCT parent_id AS recordId FROM SFAttachments
    WHERE parent_id LIKE '%local%' AND NOT EXISTS
    (SELECT 1 FROM ClientCache WHERE key LIKE ${`${DRAFT}%`} AND instr(value, parent_id) > 0)`;
  for (const { recordId } of await execQuery<{ recordId: string }>({ query })) await deleteFilesOfUnsaved(recordId);
}

export async function deleteFiles(ids: readonly string[]): Promise<void> {
  const known = ids.flatMap(allIdsOf);
  const stored = await readFiles([...known, ...(await reportsSignedWith(known))]);
  await deleteRows([...new Set([...ids, ...stored.map(({ Id }) => Id)])]);
  await Promise.all(stored.map(({ path }) => new File(path).deleteFile()));
}

/** Finds the reports with these signatures. Without one of them, a report would reach the office as if nobody had signed. */
async function reportsSignedWith(ids: string[]): Promise<string[]> {
  const reports = await execQuery<{ Id: string }>({
    query: sql`SELECT Id FROM QuillsheetHTML
      WHERE name IN (SELECT html_name FROM QuillsheetSignature WHERE Id IN (${ids}))`,
  });
  return reports.map(({ Id }) => Id);
}

/** Reads the current paths of the files: since they were listed, a sync may have moved them and put others in their place. */
function readFiles(ids: string[]) {
  const inUploads = sql`'{UploadDirectory}/' ||`;
  return execQuery<{ Id: string; path: string }>({
    query: sql`SELECT Id, file_path AS path FROM SFAttachments WHERE Id IN (${ids}) OR parent_id IN (${ids})
      UNION SELECT Id, ${inUploads} name FROM QuillsheetHTML WHERE Id IN (${ids})
      UNION SELECT signature.Id, ${inUploads} signature.name FROM QuillsheetSignature AS signature
        JOIN QuillsheetHTML AS document ON document.name = html_name WHERE document.Id IN (${ids})
      UNION SELECT pdf.Id, pdf.file_path FROM ${PDFS_OF_REPORTS} WHERE report.Id IN (${ids})`,
  });
}

async function deleteRows(ids: string[]): Promise<void> {
  const tables = ["SFAttachments", "QuillsheetHTML", "QuillsheetSignature"];
  // from the server's record of a file, a sync would restore the file before the server hears of its deletion
  if (isTableInDatabase("Attachment")) tables.push("Attachment");
  await writeSyncRecords({
    deleteRecords: ids.map((Id) => ({ Id })),
    alongside: () => {
      const Id = ids.flatMap(allIdsOf);
      return [
        ...tables.map((table) => deleteFrom<string>(table, { Id })),
        // during a sync, deletions are noted in another log, so the waiting upload has to be removed here
        deleteFrom("ClientSyncLog", { Id, operation: "insert" }),
      ];
    },
  });
}

KLOR.Package("com.tarvonel.client.offline.sal.model.dpxdelivery.operations").Class(
  "DeleteAttachments",
  DeleteAttachments,
);
