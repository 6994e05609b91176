import { type Sql, sql, sqlName } from "#lib/utils/sql";
import { announceChangedFiles } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations/files/announce-changed-files";
import { SyncData } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { finishedAt } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/files/signed-reports";
import { deleteFrom, update } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { allIdsOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";
import type { ServerRequest } from "../api.ts";
import { noteFile } from "../sync-step/attachment-files.ts";
import { logChange } from "../sync-step/change-log.ts";
import { readRecords } from "../sync-step/described-records.ts";
import { deleteFile, runSql, trySql } from "../sync-step/device-requests.ts";
import { askServer } from "../sync-step/server-requests.ts";
import type { ServiceData } from "../sync-step/service-data.ts";
import { serviceDataToObject } from "../sync-step/service-data.ts";
import { isTableInDatabase } from "../sync-step/tables.ts";
import { readUserInfo } from "../sync-step/user-info.ts";
import type { SyncStep } from "../sync-step.ts";
import { IS_LOCAL } from "../utils/pending-work.ts";
import { deleteUnwantedPdfs, fetchPdfs, readPdfs } from "./fetch-pdfs.ts";

/** Selects the names of documents that still have parts to upload: their PDFs would be incomplete. */
const INCOMPLETE = sql`SELECT name FROM QuillsheetHTML WHERE ${IS_LOCAL}
  UNION SELECT html_name FROM QuillsheetSignature WHERE ${IS_LOCAL} AND html_name <> ''`;

declare module "../api.ts" {
  interface RunState {
    /** Parts that the server received in an earlier run whose answer was lost. Their PDFs still have to be requested. */
    DOCUMENTS_HAD_BEFORE?: ServiceData;
  }
}

/** Finished documents, and the signatures in them. */
const TABLES = ["QuillsheetHTML", "QuillsheetSignature"] as const;
type Table = (typeof TABLES)[number];

interface Finished {
  Id: string;
  name: string;
  record_id: string;
  /** Signatures only: the `name` of their report. */
  html_name?: string;
  submitted: string | null;
}

/**
 * Brings finished documents to the server. Their files go up as attachments; the server is then told which of them belong
 * together, and makes a PDF of each document. Once the PDF has arrived, the device deletes the files.
 */
export class OutputDocuments {
  /** The ids of parts that are uploaded but not yet submitted, by table. */
  readonly #uploaded = new Map<Table, string[]>(TABLES.map((table) => [table, []]));
  readonly #registered = new Map<string, Table>();

  constructor(private readonly step: SyncStep) {}

  /** Registers each file that hasn't gone up as an attachment of its record. */
  async register(): Promise<void> {
    const { UserId } = await readUserInfo(this.step);
    for (const table of TABLES) {
      const isReady = table === "QuillsheetSignature" ? sql`ifnull(html_name, '') <> ''` : sql`1 = 1`;
      const query = sql`SELECT * FROM ${sqlName(table)} WHERE ${isReady}`;
      for (const row of await runSql<Finished>(this.step, query)) {
        if (row.Id.includes("_local_")) await this.#register(table, row, UserId ?? "");
        else if (row.submitted !== "true") this.#uploaded.get(table)!.push(row.Id);
      }
    }
  }

  isSignature(localId: string): boolean {
    return this.#registered.get(localId) === "QuillsheetSignature";
  }

  /** Returns the statements that give an uploaded file its new id, or nothing if the file isn't part of a document. */
  rekey(localId: string, id: string): Sql[] | undefined {
    const table = this.#registered.get(localId);
    if (!table) return undefined;
    this.#uploaded.get(table)!.push(id);
    return [update<string>(table, { Id: id }, { Id: localId })];
  }

  async submit(): Promise<void> {
    await this.#keepComplete();
    const [html, signatures] = TABLES.map((table) => this.#uploaded.get(table)!);
    if (html!.length === 0) return;
    const answer = await this.#ask("SUBMIT_DOCUMENT", this.#uploaded);
    if (!answer) return;
    this.step._setState("DOCUMENTS_HAD_BEFORE", answer);
    await trySql(this.step, {
      queryArray: [
        update<string>("QuillsheetHTML", { submitted: "true" }, { Id: html! }),
        update<string>("QuillsheetSignature", { submitted: "true" }, { Id: signatures! }),
      ],
      doRollBack: true,
    });
  }

  /** Has the server make PDFs of submitted documents. That may take longer than the device waits for an answer. */
  async makePdfs(): Promise<void> {
    const readSubmitted = (table: Table) =>
      runSql<Finished>(this.step, sql`SELECT * FROM ${sqlName(table)} WHERE submitted = 'true'`);
    const asked = await readSubmitted("QuillsheetHTML");
    if (asked.length === 0) return;
    const submitted = new Map<Table, string[]>([
      ["QuillsheetHTML", asked.map(({ Id }) => Id)],
      ["QuillsheetSignature", (await readSubmitted("QuillsheetSignature")).map(({ Id }) => Id)],
    ]);
    const answer = await this.#ask("GENERATE_PDF", submitted, { canWait: true });
    if (!answer) return;
    const before = this.step._getState("DOCUMENTS_HAD_BEFORE") ?? {};
    const reports = await this.#readListed("QuillsheetHTML", answer["HTMLID"], before["HTMLID"]);
    if (!isTableInDatabase("Attachment")) return this.#keepPages(reports);
    const signatures = await this.#readListed("QuillsheetSignature", answer["SIGNATURE"], before["DELETE_ID"]);
    const here = await fetchPdfs(this.step, reports);
    await deleteUnwantedPdfs(this.step, asked);
    await this.#remove(here, signatures);
  }

  /** Leaves out documents that still have parts to upload, and those that the technician has deleted since. */
  async #keepComplete(): Promise<void> {
    for (const [table, document] of [
      ["QuillsheetHTML", "name"],
      ["QuillsheetSignature", "html_name"],
    ] as const) {
      const query = sql`SELECT Id FROM ${sqlName(table)} WHERE ${sqlName(document)} NOT IN (${INCOMPLETE})`;
      const rows = await runSql<{ Id: string }>(this.step, query);
      const complete = new Set(rows.map(({ Id }) => Id));
      this.#uploaded.set(
        table,
        this.#uploaded.get(table)!.filter((id) => complete.has(id)),
      );
    }
  }

  async #register(table: Table, { Id, name, record_id }: Finished, created_by_id: string): Promise<void> {
    this.#registered.set(Id, table);
    await noteFile(this.step, {
      Id,
      parent_id: record_id,
      created_by_id,
      name,
      last_modified_date: finishedAt(Id), // the id from the server doesn't tell this
      file_path: `{UploadDirectory}/${name}`,
    });
    await logChange(this.step, {
      Id,
      record_type: "attachment",
      operation: "insert",
      parent_id: record_id,
    });
  }

  async #ask(
    eventName: string,
    ids: Map<Table, string[]>,
    more?: Partial<ServerRequest>,
  ): Promise<ServiceData | undefined> {
    const valueMap = [
      { key: "HTMLID", values: ids.get("QuillsheetHTML") },
      { key: "SIGNATURE", values: ids.get("QuillsheetSignature") },
    ];
    const reply = await askServer(this.step, {
      methodName: "DataSyncRequest",
      data: { eventType: "SYNC", eventName, valueMap },
      mayBeSilent: true,
      ...more,
    });
    const answer = serviceDataToObject(reply);
    return Object.keys(answer).length > 0 ? answer : undefined;
  }

  /** Reads the rows that the server names in its answers. */
  #readListed(table: Table, ...ids: unknown[]): PromiseLike<Finished[]> {
    return readRecords<Finished>(this.step, table, ids.flat().filter(Boolean) as string[]);
  }

  /**
   * Keeps the pages of reports if the technician may not see the server's files, since the device then never gets the PDFs. The
   * pages become ordinary files, and the signatures belong to them.
   */
  async #keepPages(reports: readonly Finished[]): Promise<void> {
    const queryArray = reports.flatMap(({ Id, name }) => [
      sql`UPDATE SFAttachments SET parent_id = ${Id}
        WHERE Id IN (SELECT Id FROM QuillsheetSignature WHERE html_name = ${name})`,
      update("SFAttachments", { downloaded: "true" }, { Id }),
      deleteFrom("QuillsheetSignature", { html_name: name }),
      deleteFrom("QuillsheetHTML", { Id }),
    ]);
    if (queryArray.length > 0) await trySql(this.step, { queryArray, doRollBack: true });
  }

  /** Removes reports whose PDFs have arrived. A signature stays while the page of a report needs it. */
  async #remove(reports: readonly Finished[], signatures: readonly Finished[]): Promise<void> {
    const pdfs = await readPdfs(this.step, reports);
    const gone = reports.map(({ Id }) => Id);
    const query = sql`SELECT name FROM QuillsheetHTML WHERE Id NOT IN (${gone})`;
    const pages = new Set((await runSql<{ name: string }>(this.step, query)).map(({ name }) => name));
    const rows = [...reports, ...signatures.filter(({ html_name }) => !pages.has(html_name ?? ""))];
    // a data sync may have brought the server's records of these files meanwhile
    const files = ["SFAttachments", "Attachment"].filter((table) => isTableInDatabase(table));
    const Id = rows.map((row) => row.Id);
    // in one transaction: if the power failed in between, nobody would remove the rest
    await runSql(
      this.step,
      [...TABLES, ...files].map((table) => deleteFrom<string>(table, { Id })),
    );
    // screens still list them under their old ids
    for (const { Id, report } of pdfs) for (const id of allIdsOf(report)) SyncData.addOpenRecordRemoteId(id, Id);
    for (const { name } of rows) await deleteFile(this.step, `{UploadDirectory}/${name}`);
    for (const recordId of new Set(reports.map(({ record_id }) => record_id))) announceChangedFiles(recordId);
  }
}
