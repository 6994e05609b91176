/*
 * Copies rows of one table to another with a single statement and then refills the metadata
 * caches. The caller names both tables, source first. COLUMNS pairs each source column with its
 * target field, and perform builds both column lists from it. A failed copy is only logged, so the
 * refill still takes place.
 */
import type { ExtensionParameters } from "#lib/api";
import { KLOR, withFallback } from "#lib/utils";
import { sql, sqlName } from "#lib/utils/sql";
import { refillMetadataCaches } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/metadata-caches";
import { runAsOne } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";
import { AbstractExtension } from "./abstract-extension.ts";

/** The field of the org's process record for each column of a process. */
const COLUMNS = {
  process_id: "Id",
  process_unique_id: "ProcessID",
  process_type: "Record_Type_Name",
  process_name: "Name",
  process_description: "Description",
  page_layout_id: "Page_Layout",
  doc_template_id: "Doc_Template",
};

/** Copies the checklist processes from the first given table to the second, which holds the org's process records. */
export class TarvonelProcessForChecklistExtension extends AbstractExtension {
  override async perform(_caller: unknown, { tables }: ExtensionParameters & { tables?: [string, string] } = {}) {
    const [processes, records] = tables!;
    // Object.values here and Object.keys in the SELECT run in the same order, which keeps each
    // value with its field. Id is a standard field and keeps its plain name.
    const columns = Object.values(COLUMNS).map((name) =>
      sqlName(name === "Id" ? name : KLOR.getCustomObjectName(name)),
    );
    const copy = sql`INSERT OR REPLACE INTO ${sqlName(records)} (${columns})
      SELECT ${Object.keys(COLUMNS).map(sqlName)} FROM ${sqlName(processes)} WHERE process_type = 'CHECKLIST'`;
    const logger = KLOR.getLoggingService().getLogger("KLORProcess-Checklist-EXT");
    // changes() counts the rows of the statement just before it, so it must directly follow the
    // copy.
    await withFallback(
      runAsOne<{ count: number }>([copy, sql`SELECT changes() AS count`]).then(([{ count } = { count: 0 }]) =>
        logger.info(count > 0 ? `Total number of checklist processes = ${count}` : "No checklist processes"),
      ),
      (reason) => logger.error(`Failed to insert into Tarvonel_Process Table: ${reason}`),
    );
    await refillMetadataCaches(this);
  }
}

KLOR.Package("com.tarvonel.client.offline.sal.model.sync.extensions").Class(
  "TarvonelProcessForChecklistExtension",
  TarvonelProcessForChecklistExtension,
);
