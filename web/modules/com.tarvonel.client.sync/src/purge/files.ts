import { KLOR } from "#lib/utils";
import { areFilesBeingAdded } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/files/new-files";
import { productDocumentFile } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/files/product-document-file";
import { sqlName } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { readRows } from "../sync-step/read-rows.ts";
import type { SyncStep } from "../sync-step.ts";

const FOLDERS = ["{DownloadDirectory}", "{UploadDirectory}", "{TroubleshootDocumentDirectory}"];

/** The paths of all files that the device needs. */
const NAMED_FILES = [
  "SELECT file_path AS path FROM SFAttachments",
  `SELECT '{DownloadDirectory}/' || process_unique_id || '.zip' AS path FROM SFProcess
   WHERE process_type = 'OUTPUT DOCUMENT'`,
  "SELECT '{UploadDirectory}/' || name AS path FROM QuillsheetHTML",
  "SELECT '{UploadDirectory}/' || name AS path FROM QuillsheetSignature",
];

/** Not every technician may see these. If they may not, the table doesn't exist. */
const DOCUMENTS = "SELECT '{DownloadDirectory}/' || Id || '_' || DeveloperName || '.' || Type AS path FROM Document";
const HAS_DOCUMENTS = "SELECT name FROM sqlite_master WHERE type = 'table' AND name = 'Document'";

/** Names with letters such as "Ö". The database can't compare these in lower case. */
const MARKED_NAMES = "SELECT DISTINCT Name FROM Product2 WHERE Name GLOB '*[^ -~]*'";

interface ProductDocument {
  Id: string;
  Name: string;
  Type: string;
  parentId: string;
  Keywords?: string | null;
}

/** Deletes the files that no row names. Deletes nothing if some rows can't be read, or if a file is just being added. */
export async function purgeFiles(step: SyncStep): Promise<void> {
  // the files are listed before the rows are read, since a file is stored before its row
  const found = (await Promise.all(FOLDERS.map((folder) => filesIn(step, folder)))).flat();
  if (areFilesBeingAdded()) return;
  const tables = await readRows(step, { query: HAS_DOCUMENTS });
  if (!tables) return;
  // manuals have a row before they are downloaded
  const manuals = await readRows<ProductDocument>(step, { query: "SELECT * FROM Product_Troubleshoot_Documents" });
  if (!manuals) return;
  const named = new Set(manuals.map(productDocumentFile));
  for (const query of tables.length > 0 ? [DOCUMENTS, ...NAMED_FILES] : NAMED_FILES) {
    const rows = await readRows<{ path: string }>(step, { query });
    if (!rows) return;
    for (const { path } of rows) named.add(path);
  }
  await Promise.all(found.filter((file) => !named.has(file)).map((file) => deleteFile(step, file)));
}

/**
 * Deletes downloaded documents, except those about a product that the device still has, or that is on one of its work orders.
 */
export async function purgeProductDocuments(step: SyncStep): Promise<void> {
  const documents = await step._initSQLServiceRequest<ProductDocument>({
    query: `SELECT Id, Name, Type, parentId, Keywords FROM Product_Troubleshoot_Documents
      WHERE online = 'false' AND parentId NOT IN (SELECT Id FROM Product2)
        AND NOT EXISTS (SELECT 1 FROM Product2 WHERE instr(lower(Keywords), lower(Product2.Name)) > 0)`,
  });
  if (documents.length === 0) return;
  const marked = await readRows<{ Name: string }>(step, { query: MARKED_NAMES });
  if (!marked) return;
  const names = marked.map(({ Name }) => inSmallLetters(Name));
  const isKeyword = (name: string, { Keywords }: ProductDocument) => inSmallLetters(Keywords ?? "").includes(name);
  // the office may let devices hold only the products that technicians sell, and not the machines that they repair
  const [orders, product] = ["Service_Order", "Product"].map((name) => sqlName(KLOR.getCustomObjectName(name)));
  const repaired = await readRows<{ id: string }>(step, { query: `SELECT DISTINCT ${product} AS id FROM ${orders}` });
  if (!repaired) return;
  const unused = documents.filter(
    (document) =>
      !repaired.some(({ id }) => id === document.parentId) && !names.some((name) => isKeyword(name, document)),
  );
  for (const document of unused) void deleteFile(step, productDocumentFile(document));
  await step._deleteRecord(
    "Product_Troubleshoot_Documents",
    unused.map(({ Id }) => Id),
  );
}

export async function deleteFile(step: SyncStep, file: string): Promise<void> {
  if (file) await step._initNativeServiceRequest("File", { operation: "DELETE", file });
}

function inSmallLetters(text: string): string {
  return text.normalize("NFC").toLowerCase().replaceAll("ß", "ss");
}

async function filesIn(step: SyncStep, folder: string): Promise<string[]> {
  const answer = await step._initNativeServiceRequest("File", { operation: "LIST", file: folder });
  const { FileList = [] } = KLOR.toObject<{ FileList?: string[] } | undefined>(answer?.data) ?? {};
  return FileList;
}
