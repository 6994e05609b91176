import { KLOR } from "#lib/utils";
import { sql, sqlName } from "#lib/utils/sql";
import { areFilesBeingAdded } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/files/new-files";
import { productDocumentFile } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/files/product-document-file";
import { askDevice, deleteFile, runSql } from "../sync-step/device-requests.ts";
import { deleteRecords } from "../sync-step/record-writes.ts";
import type { SyncStep } from "../sync-step.ts";

const FOLDERS = ["{DownloadDirectory}", "{UploadDirectory}", "{TroubleshootDocumentDirectory}"];

/** The paths of all files that the device needs. */
const NAMED_FILES = [
  sql`SELECT file_path AS path FROM SFAttachments`,
  sql`SELECT '{DownloadDirectory}/' || process_unique_id || '.zip' AS path FROM SFProcess
   WHERE process_type = 'OUTPUT DOCUMENT'`,
  sql`SELECT '{UploadDirectory}/' || name AS path FROM QuillsheetHTML`,
  sql`SELECT '{UploadDirectory}/' || name AS path FROM QuillsheetSignature`,
];

/** Not every technician may see these. If they may not, the table doesn't exist. */
const DOCUMENTS = sql`SELECT '{DownloadDirectory}/' || Id || '_' || DeveloperName || '.' || Type AS path FROM Document`;
const HAS_DOCUMENTS = sql`SELECT name FROM sqlite_master WHERE type = 'table' AND name = 'Document'`;

/** Names with letters such as "Ö". The database can't compare these in lower case. */
const MARKED_NAMES = sql`SELECT DISTINCT Name FROM Product2 WHERE Name GLOB '*[^ -~]*'`;

interface ProductDocument {
  Id: string;
  Name: string;
  Type: string;
  parentId: string;
  Keywords?: string | null;
}

/** Deletes the files that no row names, unless a file is just being added. */
export async function purgeFiles(step: SyncStep): Promise<void> {
  // the files are listed before the rows are read, since a file is stored before its row
  const found = (await Promise.all(FOLDERS.map((folder) => filesIn(step, folder)))).flat();
  if (areFilesBeingAdded()) return;
  const tables = await runSql(step, HAS_DOCUMENTS);
  // manuals have a row before they are downloaded
  const manuals = await runSql<ProductDocument>(step, sql`SELECT * FROM Product_Troubleshoot_Documents`);
  const named = new Set(manuals.map(productDocumentFile));
  for (const query of tables.length > 0 ? [DOCUMENTS, ...NAMED_FILES] : NAMED_FILES) {
    for (const { path } of await runSql<{ path: string }>(step, query)) named.add(path);
  }
  await Promise.all(found.filter((file) => !named.has(file)).map((file) => deleteFile(step, file)));
}

/**
 * Deletes downloaded documents, except those about a product that the device still has, or that is on one of its work orders.
 */
export async function purgeProductDocuments(step: SyncStep): Promise<void> {
  const documents = await runSql<ProductDocument>(
    step,
    sql`SELECT Id, Name, Type, parentId, Keywords FROM Product_Troubleshoot_Documents
      WHERE online = 'false' AND parentId NOT IN (SELECT Id FROM Product2)
        AND NOT EXISTS (SELECT 1 FROM Product2 WHERE instr(lower(Keywords), lower(Product2.Name)) > 0)`,
  );
  if (documents.length === 0) return;
  const marked = await runSql<{ Name: string }>(step, MARKED_NAMES);
  const names = marked.map(({ Name }) => inSmallLetters(Name));
  const isKeyword = (name: string, { Keywords }: ProductDocument) => inSmallLetters(Keywords ?? "").includes(name);
  // the office may let devices hold only the products that technicians sell, and not the machines that they repair
  const orders = sqlName(KLOR.getCustomObjectName("Service_Order"));
  const product = sqlName(KLOR.getCustomObjectName("Product"));
  const repaired = await runSql<{ id: string }>(step, sql`SELECT DISTINCT ${product} AS id FROM ${orders}`);
  const unused = documents.filter(
    (document) =>
      !repaired.some(({ id }) => id === document.parentId) && !names.some((name) => isKeyword(name, document)),
  );
  for (const document of unused) void deleteFile(step, productDocumentFile(document));
  await deleteRecords(
    step,
    "Product_Troubleshoot_Documents",
    unused.map(({ Id }) => Id),
  );
}

function inSmallLetters(text: string): string {
  return text.normalize("NFC").toLowerCase().replaceAll("ß", "ss");
}

async function filesIn(step: SyncStep, folder: string): Promise<string[]> {
  const answer = await askDevice(step, "File", { operation: "LIST", file: folder });
  const { FileList = [] } = KLOR.toObject<{ FileList?: string[] } | undefined>(answer || undefined) ?? {};
  return FileList;
}
