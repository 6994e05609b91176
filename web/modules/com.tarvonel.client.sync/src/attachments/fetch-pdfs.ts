import { sql } from "#lib/utils/sql";
import { deleteFiles } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations/files/delete-attachments";
import {
  PDFS_OF_REPORTS,
  pdfNameOf,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/files/signed-reports";
import { conditionsFor } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query-literal";
import { selectFrom } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { BOTH_LOGS } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/logged-rows";
import { downloadFileOf, noteFilesOfServer } from "../sync-step/attachment-files.ts";
import { readIds } from "../sync-step/described-records.ts";
import { runSql } from "../sync-step/device-requests.ts";
import { missingHere } from "../sync-step/record-downloads.ts";
import type { SyncStep } from "../sync-step.ts";
import { queryServer } from "../utils/requests.ts";

interface Report {
  Id: string;
  name: string;
  record_id: string;
}

interface Pdf {
  Id: string;
  /** The id of the report. */
  report: string;
  downloaded: string;
}

/**
 * Fetches the PDFs that the server has just made of reports, since a technician may want to show or send what was signed a
 * minute ago. Returns the reports whose own pages the device no longer needs.
 */
export async function fetchPdfs<Done extends Report>(step: SyncStep, reports: Done[]): Promise<Done[]> {
  if (reports.length === 0) return [];
  const latest = await noteNewPdfs(step, reports);
  if (!latest) return [];
  const readMissing = async () => (await readPdfs(step, reports)).filter(({ downloaded }) => downloaded !== "true");
  // an org may name PDFs in its own way, so the latest ones are fetched whatever their names
  const wanted = new Set([...(await readMissing()).map(({ Id }) => Id), ...latest.slice(0, reports.length)]);
  for (const id of wanted) await downloadFileOf(step, id).catch(() => {}); // if it fails, the report's own page stays
  const missing = await readMissing();
  return reports.filter(({ Id }) => !missing.some(({ report }) => report === Id));
}

/** Deletes the PDFs of reports that the technician deleted while the server was making them. */
export async function deleteUnwantedPdfs(step: SyncStep, reports: readonly Report[]): Promise<void> {
  const deleted = new Set(await readIds(step, sql`SELECT Id FROM ${BOTH_LOGS} WHERE operation = 'delete'`));
  const unwanted = reports.filter(({ Id }) => deleted.has(Id));
  if (unwanted.length === 0 || !(await noteNewPdfs(step, unwanted))) return;
  const pdfs = selectFrom<string>("SFAttachments", {
    parent_id: unwanted.map(({ record_id }) => record_id),
    name: unwanted.map(({ name }) => pdfNameOf(name)),
  });
  const ids = await readIds(step, pdfs);
  if (ids.length > 0) await deleteFiles(ids);
}

/** The PDFs of these reports that the device knows of. */
export function readPdfs(step: SyncStep, reports: readonly Report[]): PromiseLike<Pdf[]> {
  const ids = reports.map(({ Id }) => Id);
  return runSql(
    step,
    sql`SELECT pdf.Id, report.Id AS report, downloaded
    FROM ${PDFS_OF_REPORTS} WHERE report.Id IN (${ids})`,
  );
}

/**
 * Adds all PDFs of the reports' records to the list of files. Returns the ids of those that the device didn't know, latest
 * first.
 */
async function noteNewPdfs(step: SyncStep, reports: readonly Report[]): Promise<string[] | undefined> {
  const owners = [...new Set(reports.map(({ record_id }) => record_id))];
  const questions = conditionsFor("ParentId", owners).map((condition) =>
    queryServer<{ Id: string }>(
      `SELECT Id FROM Attachment WHERE Name LIKE '%.pdf' AND ${condition} ORDER BY CreatedDate DESC`,
    ),
  );
  const answers = await Promise.all(questions).catch(() => undefined);
  if (!answers) return undefined;
  const values = answers.flatMap(({ records }) => records.map(({ Id }) => Id));
  const news = await missingHere(step, { value: "Attachment", values });
  const sent = await step._commonSyncObjectRecords([news], "update.incremental");
  await noteFilesOfServer(step);
  return sent.length === news.values.length ? news.values : undefined;
}
