import { packageName } from "#lib/utils";
import type { RecordData } from "../utils/data/writing/column-values.ts";
import { getIdForTable } from "../utils/meta-data/object-maps.ts";
import { execQuery } from "../utils/query.ts";
import { selectFrom } from "../utils/statements.ts";
import { allIdsOf } from "../utils/sync-data/open-records.ts";

/** The lines of a work order as they are stored. None if the technician may not see them. */
export async function linesOfOrder(orderId: string): Promise<RecordData[]> {
  const table = packageName("Service_Order_Line__c");
  if (!getIdForTable(table)) return [];
  return execQuery<RecordData>({ query: selectFrom(table, { [packageName("Service_Order__c")]: allIdsOf(orderId) }) });
}
