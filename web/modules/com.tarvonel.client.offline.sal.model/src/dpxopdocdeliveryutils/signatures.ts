/** Manages the signatures of unfinished documents. Each has a picture in the upload folder, and a row. */

import { type Outcome, withFallback } from "#lib/utils";
import { type Sql, sql } from "#lib/utils/sql";
import type { CapturedSignature, DocumentKey, SignaturePlace } from "../dpxopdocdeliveryoperations/requests.ts";
import { Facade, File } from "../nativeservice.ts";
import type { Row } from "../tables.ts";
import { DRAFT } from "../utils/draft.ts";
import { addFile, timeForId } from "../utils/files/new-files.ts";
import { execQuery, runAsOne } from "../utils/query.ts";
import { insertInto } from "../utils/statements.ts";
import { allIdsOf, currentIdOf } from "../utils/sync-data/open-records.ts";
import { keyOfReadText, READ_TEXT } from "./document-drafts.ts";
import { documentFileName } from "./file-names.ts";
import { logger } from "./logger.ts";

type Place = Pick<SignaturePlace, "processId" | "recordId" | "uniqueName">;

/** The SQL condition for signatures that belong to no finished document. */
export const IS_UNBOUND = sql`ifnull(html_name, '') = ''`;

/** Stores a drawn signature, and returns the address of its picture. The previous signature is only deleted after that. */
export async function keepSignature(place: Place, data: string, isBase64Encoded: boolean): Promise<string> {
  const { processId, recordId, uniqueName } = place;
  const time = timeForId();
  const name = documentFileName([processId, uniqueName, time], "png");
  const file = `{UploadDirectory}/${name}`;
  const path = await addFile(async () => {
    try {
      await Facade.createFileRequest().execute({ operation: "WRITE", file, data, isBase64Encoded });
      const { data: info } = await Facade.createFileRequest().execute({ operation: "INFO", file });
      const key = { process_id: processId, record_id: currentIdOf(recordId), unique_id: uniqueName };
      // `html_name` stays NULL until the document is finished
      await execQuery({ query: insertInto("QuillsheetSignature", { Id: `sig_local_${time}`, name, ...key }) });
      return info.FilePath;
    } catch (reason) {
      await new File(file).deleteFile();
      throw reason;
    }
  });
  await removeSignature(place, name);
  return path;
}

export function removeSignature({ uniqueName, ...document }: Place, exceptFile = ""): Outcome<void> {
  const isThere = sql`unique_id = ${uniqueName} AND name <> ${exceptFile}`;
  return removeUnbound(sql`${isIn(document)} AND ${isThere}`);
}

/** Finds the signatures of an unfinished document. */
export async function findSignatures(document: DocumentKey): Promise<CapturedSignature[]> {
  const query = sql`SELECT name, unique_id FROM QuillsheetSignature WHERE ${IS_UNBOUND} AND ${isIn(document)}`;
  const rows = await execQuery<Row<"QuillsheetSignature">>({ query });
  return Promise.all(
    rows.map(async ({ name, unique_id: uniqueName }) => {
      const file = `{UploadDirectory}/${name}`;
      const { data: info } = await Facade.createFileRequest().execute({ operation: "INFO", file });
      return { uniqueName, path: info.FilePath };
    }),
  );
}

/**
 * Removes the signatures of all abandoned documents, and the drafts with their texts, which would look like unsent work
 * for ever.
 */
export function removeOrphanSignatures(except?: DocumentKey): Outcome<void> {
  const isText = sql`key LIKE ${`${DRAFT}${READ_TEXT}%`}`;
  if (!except) return removeUnbound(sql`1 = 1`, [sql`DELETE FROM ClientCache WHERE ${isText}`]);
  const own = allIdsOf(except.recordId).map((recordId) => DRAFT + keyOfReadText({ ...except, recordId }));
  const forgetting = sql`DELETE FROM ClientCache WHERE ${isText} AND key NOT IN (${own})`;
  return removeUnbound(sql`NOT (${isIn(except)})`, [forgetting]);
}

function isIn({ processId, recordId }: DocumentKey): Sql {
  return sql`process_id = ${processId} AND record_id IN (${allIdsOf(recordId)})`;
}

/** Deletes the rows before the files: a document that is being finished at the same moment may have claimed its signatures. */
function removeUnbound(condition: Sql, alongside: readonly Sql[] = []): Outcome<void> {
  const statement = sql`DELETE FROM QuillsheetSignature WHERE ${IS_UNBOUND} AND ${condition} RETURNING name`;
  const removing = runAsOne<Pick<Row<"QuillsheetSignature">, "name">>([...alongside, statement]).then(async (rows) => {
    for (const { name } of rows) await new File(`{UploadDirectory}/${name}`).deleteFile();
  });
  return withFallback(removing, (reason) => logger().error(`Signatures are left for later: ${reason}`));
}
