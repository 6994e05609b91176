import { KLOR } from "#lib/utils";
import { type Sql, sql, sqlName } from "#lib/utils/sql";
import { ConfigurationDownload } from "../configuration/download-configuration.ts";
import { runSql } from "../sync-step/device-requests.ts";
import { BEGINNING, writeCache } from "../sync-step/sync-times.ts";
import { copyOf, hasCopy, isTableInDatabase } from "../sync-step/tables.ts";

/** Downloads the rules for working out prices, and the list of price books. */
export class SyncGetPriceMetadata extends ConfigurationDownload {
  protected override readonly __section = "PRICE_METADATA";

  protected override async perform(): Promise<void> {
    await super.perform();
    // the next data sync has to bring all prices in a list that the device didn't know before
    if (!this._isInitialSync() && (await this.#hasNewLists()))
      await writeCache(this, "LAST_SYNC_TIME_PRICE", BEGINNING);
  }

  async #hasNewLists(): Promise<boolean> {
    const tables = ["Pricebook2", "SFObjectDescribe"] as const;
    if (!tables.every((table) => hasCopy(this, table))) return false;
    if (!isTableInDatabase("Pricebook2")) return true; // the technician has not seen them before
    const [books, describes] = tables.map((table) => copyOf(table));
    const query = sql`SELECT * FROM (${listsIn(books!, describes!)}) EXCEPT SELECT * FROM (${listsIn(...tables)})`;
    return (await runSql(this, query)).length > 0;
  }
}

/** Selects what prices depend on: the price book for parts, and the kind of work for labour. */
function listsIn(books: string, describes: string): Sql {
  return sql`SELECT Id FROM ${sqlName(books)} UNION SELECT json_extract(work.value, '$.value')
    FROM ${sqlName(describes)}, json_each(object_describe, '$.fields') AS field, json_each(field.value, '$.picklistValues') AS work
    WHERE object_name = ${KLOR.getCustomObjectName("Service_Order_Line")}
      AND json_extract(field.value, '$.name') = ${KLOR.getCustomFieldName("Activity_Type")}`;
}

KLOR.Package("com.tarvonel.client.sync.api").Class("SyncGetPriceMetadata", SyncGetPriceMetadata);
