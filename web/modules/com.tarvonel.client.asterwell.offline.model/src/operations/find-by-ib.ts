/*
 * Searches the org for machines whose parent field is empty, narrowed by the search text and, if
 * given, by places. A find becomes one or more conditions, each sent as its own request, and the
 * answers are joined into one list of rows. If the first search is refused, the find is fitted to
 * the fields that the org describes now and sent again with another parent field. Unless the sync
 * type is "reset", rows that are also in the device's table are marked before the answer goes out.
 */
import { KLOR, packageName } from "#lib/utils";
import { sql, sqlName } from "#lib/utils/sql";
import type { Ask } from "#modules/com.tarvonel.client.mvc/src/api";
import type { ObjectDescribe } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/describes";
import { execQuery } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";
import { conditionsFor } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query-literal";
import { ExplorerOperation, type ForeignRequest } from "../explorer-operation.ts";
import { dataApi, type Failure, Http, RequestFailed } from "../org/http.ts";
import { columnsOf, holdsText, shownValues } from "../org/org-list.ts";
import { placesAround } from "../org/places-around.ts";
import type { FoundOnline, OnlineFind } from "../requests.ts";
import { storedAmong } from "../stored-tables.ts";

type Name = "ASTERWELL.FIND_BY_IB";

/** Finds topmost machines in the org for the technician to choose from, and marks those that the device already has. */
export class FindByIB extends ExplorerOperation<Name> {
  protected override async perform(find: Ask<Name>): Promise<FoundOnline> {
    try {
      return await this.#find(find, "Top_Level__c", "refused");
    } catch (error) {
      // Only a failed request leads to the second search. Other errors go on to the caller, since
      // a changed field list would not cure them.
      if (!(error instanceof RequestFailed)) throw error;
      // not every technician may see the field for the topmost machine
      return this.#find(await withFieldsOfNow(find), "Parent__c");
    }
  }

  /**
   * Hands selectAll from the request back with the result, so that the receiver gets both in one
   * object.
   */
  protected override answersTo({ selectAll }: ForeignRequest, found: FoundOnline): unknown[] {
    return [{ ...found, selectAll }];
  }

  /** A machine is topmost if the field `above` is empty. */
  async #find(find: Ask<Name>, above: string, throws?: Failure): Promise<FoundOnline> {
    const { everyPage, syncType } = find;
    // The requests run side by side, yet Promise.all keeps their answers in the order of the
    // conditions. ORDER BY therefore sorts the rows within one condition, not across several.
    const answers = (await conditionsOf(find, above)).map(async (condition) => {
      const query = `SELECT ${columnsOf(find)} FROM ${packageName("Installed_Product__c")} WHERE ${condition} ORDER BY Name`;
      const options = { throws };
      // With everyPage, the missing nextRecordsUrl makes hasMoreRecords false below, because
      // nothing is left to fetch.
      if (everyPage) return { records: await new Http().findAll<object>(query, options), nextRecordsUrl: undefined };
      return new Http().query<object>(query, options);
    });
    const pages = await Promise.all(answers);
    const data: FoundOnline["data"] = pages.flatMap(({ records }) =>
      records.map((record) => shownValues(record, find)),
    );
    if (syncType !== "reset") await markStored(data).catch(() => {}); // without marks, the machines can still be chosen
    return { data, hasMoreRecords: pages.some(({ nextRecordsUrl }) => nextRecordsUrl) };
  }
}

/** The office may have removed fields since the last configuration sync. */
async function withFieldsOfNow(find: OnlineFind): Promise<OnlineFind> {
  const path = `${dataApi()}/sobjects/${packageName("Installed_Product__c")}/describe`;
  // The describe replaces the one in the find, so that later steps work with the same fields that
  // the filters below let through.
  const { fields } = await new Http().get<ObjectDescribe>(path);
  const fieldsDescribe = Object.fromEntries(fields.map((field) => [field.name, field]));
  const isThere = (name: string) => name in fieldsDescribe;
  const searched = find.searchFields?.filter(isThere);
  // A search needs at least one field. If "A" and "B" were searched and only "B" is still there,
  // "B" remains; if both are gone, or none were given, Name is searched.
  const searchFields = searched?.length ? searched : ["Name"];
  return { ...find, fields: find.fields.filter(isThere), searchFields, fieldsDescribe };
}

async function conditionsOf({ locationIds = [], ...find }: OnlineFind, above: string): Promise<string[]> {
  // holdsText may give an empty condition, which filter removes so that no AND is left dangling.
  const common = [`${packageName(above)} = NULL`, holdsText(find)].filter(Boolean).join(" AND ");
  // No places means no limit by place: a single condition, and so a single request.
  if (locationIds.length === 0) return [common];
  // The Set removes repeated ids before the places are turned into conditions.
  const places = [...new Set(await placesAround(locationIds))];
  // The common part is repeated in each condition, since each one must stand as a complete WHERE
  // clause of its own request.
  return conditionsFor(packageName("Site__c"), places).map((condition) => `${common} AND ${condition}`);
}

async function markStored(rows: FoundOnline["data"]): Promise<void> {
  const table = packageName("Installed_Product__c");
  // Without a table for machines on the device there is nothing to compare with, and the rows stay
  // unmarked.
  if ((await storedAmong([table])).length === 0) return;
  const ids = rows.map((row) => String(row["Id"]));
  const query = sql`SELECT Id FROM ${sqlName(table)} WHERE Id IN (${ids})`;
  const stored = new Set((await execQuery<{ Id: string }>({ query })).map(({ Id }) => Id));
  // Changes the rows in place. They are the same objects that #find returns as data, so nothing
  // has to be handed back.
  for (const row of rows) if (stored.has(String(row["Id"]))) row.availableInDB = true;
}

KLOR.Package("com.tarvonel.client.asterwell.offline.model.operations").Class("FindByIB", FindByIB);
