import { KLOR } from "#lib/utils";
import { hasMore } from "../download/get-download-criteria.ts";
import { SQLSchema } from "../sqlschema.ts";
import type { SyncRecord } from "../sync-step/described-records.ts";
import { renewDescribe } from "../sync-step/object-describes.ts";
import { storeReply } from "../sync-step/record-downloads.ts";
import { askServer } from "../sync-step/server-requests.ts";
import type { ServiceData } from "../sync-step/service-data.ts";
import { serviceDataToObject } from "../sync-step/service-data.ts";
import { addMetadata, ensureEmptyCopy, ensureObjectCopy } from "../sync-step/tables.ts";
import { SyncStep } from "../sync-step.ts";
import { inOurSpelling } from "./our-spelling.ts";

/** The rows of each table, as JSON texts. */
type Texts = Record<string, string[]>;

/**
 * Downloads one section of the configuration, page by page. The org decides which tables and records belong to it: a new table
 * needs an entry in the catalogue of tables, but no change here.
 */
export abstract class ConfigurationDownload extends SyncStep {
  protected override readonly __description: readonly [string, string] = [
    "IPAD012_TAG039",
    "Downloading Mobile Configuration",
  ];
  protected abstract readonly __section: string;

  protected override async perform(): Promise<void> {
    let place: unknown = "0";
    for (let isFirst = true, isLast = false; !isLast; isFirst = false) {
      const reply = await askServer(this, {
        methodName: "MetaSyncRequest",
        data: {
          eventType: "SYNC",
          eventName: "DPX_METADATA",
          value: this.__section,
          values: [],
          valueMap: [{ key: "LAST_INDEX", value: place }],
        },
      });
      if (!reply) return; // the run has failed
      const page = serviceDataToObject(reply);
      if (!("TABLES" in page || "RECORDS" in page)) throw new Error("The server sends no configuration");
      await this.#store(page, isFirst);
      place = page["LAST_INDEX"];
      isLast = !hasMore(page);
    }
  }

  async #store(page: ServiceData, isFirst: boolean): Promise<void> {
    const { TABLES, RECORDS, OBJECTS } = page as { TABLES?: Texts; RECORDS?: Texts; OBJECTS?: string[] };
    if (OBJECTS) this._setState("KNOWS_OBJECTS", true);
    await Promise.all((OBJECTS ?? []).map((name) => this.#describe(name)));
    for (const [table, texts] of Object.entries(TABLES ?? {})) {
      if (!SQLSchema.tables[table]) continue; // a newer org may send tables that this application doesn't know
      if (isFirst) await ensureEmptyCopy(this, table);
      const rows = (texts ?? []).map((text): SyncRecord => JSON.parse(text));
      await addMetadata(
        this,
        table,
        rows.map((row) => inOurSpelling(table, row, SQLSchema.tables)),
      );
    }
    for (const [objectName, texts] of Object.entries(RECORDS ?? {})) {
      // this table also holds the files of the technician's records
      const isLive = objectName === "Attachment" && !this._isInitialSync();
      if (!isLive) await ensureObjectCopy(this, objectName);
      await storeReply(this, objectName, isLive ? "update.incremental" : "insert", { 0: texts });
    }
  }

  /** An initial sync gives each object an empty table. Later ones leave the records where they are. */
  async #describe(objectName: string): Promise<void> {
    if (this._isInitialSync()) await ensureObjectCopy(this, objectName);
    else await renewDescribe(this, objectName);
  }
}

/** Processes, pages, rules, lookups, wizards and document templates, and the descriptions of the org's objects. */
export class SyncConfigDataInitial extends ConfigurationDownload {
  protected override readonly __section = "CONFIGURATION";
}

/** The settings of the technician's group, and all texts in the technician's language. */
export class SyncSettings extends ConfigurationDownload {
  protected override readonly __section = "SETTINGS";
}

export class SyncRecordTypes extends ConfigurationDownload {
  protected override readonly __section = "RECORD_TYPES";
}

const api = KLOR.Package("com.tarvonel.client.sync.api");
api.Class("SyncConfigDataInitial", SyncConfigDataInitial);
api.Class("SyncSettings", SyncSettings);
api.Class("SyncRecordTypes", SyncRecordTypes);
