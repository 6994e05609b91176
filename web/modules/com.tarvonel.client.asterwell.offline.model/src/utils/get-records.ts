/*
 * Reads records from the org with queries that are either built from a list's settings or given as
 * finished text. Both ways end in the same method, which checks the connection first and joins the
 * records of all queries into one list.
 */
import { BaseObject } from "#lib/api";
import { KLOR } from "#lib/utils";
import { explorer } from "../explorer.ts";
import { checkConnectivity, Http, RequestCanceled } from "../org/http.ts";
import { columnsOf, holdsText, type OrgList } from "../org/org-list.ts";

/** Finds records in the org. Finds none without a connection, or if the technician cancels. */
export class GetRecords extends BaseObject {
  fromServer<Row>({ objectName, ...list }: OrgList & { objectName: string }): Promise<Row[]> {
    const condition = list.searchFields?.length ? holdsText(list) : "";
    // Without search fields the condition is empty and so is this text: the query then takes any
    // records up to the limit.
    const where = condition && ` WHERE ${condition}`;
    const limit = explorer().getSearchResultsLimit();
    return this.FromServerWithPreBuildQuery(`SELECT ${columnsOf(list)} FROM ${objectName}${where} LIMIT ${limit}`);
  }

  /** Returns only the first page of each query's results. */
  async FromServerWithPreBuildQuery<Row>(queries: string | string[]): Promise<Row[]> {
    if (!(await checkConnectivity())) return [];
    try {
      // The queries run at the same time, but their records keep the order of the queries. If one
      // is canceled, the records of the others are dropped too.
      const pages = await Promise.all([queries].flat().map((query) => new Http().query<Row>(query)));
      return pages.flatMap(({ records }) => records);
    } catch (error) {
      if (error instanceof RequestCanceled) return [];
      throw error;
    }
  }
}

KLOR.Package("com.tarvonel.client.asterwell.offline.model.utils").Class("GetRecords", GetRecords);
