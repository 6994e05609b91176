/** Earlier orders for the same machine or the same customer: those on the device, and those on the server. */

import { DatetimeUtil } from "#lib/datetimeutils";
import { KLOR, packageName } from "#lib/utils";
import { sql, sqlName } from "#lib/utils/sql";
import { type Ask, Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import { findConnection, getSyncManager } from "../utils/colleagues.ts";
import { storedPart } from "../utils/data/writing/column-values.ts";
import { shareFields } from "../utils/meta-data/describes.ts";
import { queryLiteral } from "../utils/query-literal.ts";
import { isLocalId } from "../utils/sync-data/change.ts";
import { allIdsOf, currentIdOf } from "../utils/sync-data/open-records.ts";
import { execQuery } from "./query.ts";
import type { HistoryRow, OnlineFailure } from "./requests.ts";

/**
 * Looks up closed orders that were created before a given order and share its machine or its
 * customer. One factory builds operations that ask the device's database, the other builds
 * operations that ask the server, and both take the shared field as a parameter. Both paths read
 * the key and the creation date from the given order, ask for the same columns and give rows of
 * the same shape. When something fails, the local path gives an empty list, and the online path an
 * object that says whether the connection was the cause.
 */
type Local = "DPXDELIVERY.GET_PRODUCT_HISTORY" | "DPXDELIVERY.GET_ACCOUNT_HISTORY";
type Online = "DPXDELIVERY.GET_ONLINE_PRODUCT_HISTORY" | "DPXDELIVERY.GET_ONLINE_ACCOUNT_HISTORY";

const MACHINE = "Component__c";
const CUSTOMER = "Company__c";

export class GetProductHistory extends localHistory(MACHINE) {}
export class GetAccountHistory extends localHistory(CUSTOMER) {}
export class GetOnlineProductHistory extends onlineHistory(MACHINE) {}
export class GetOnlineAccountHistory extends onlineHistory(CUSTOMER) {}

/** `field` is what the orders have in common, the machine or the customer. */
function localHistory(field: string) {
  return class extends Operation<Local> {
    protected override async perform({ woRecord }: Ask<Local>): Promise<HistoryRow[]> {
      const id = keyOf(woRecord, packageName(field));
      if (!id) return [];
      // The device may hold orders that refer to the record by a local id and others that use its
      // server id, so all its ids count.
      const isSame = sql`${sqlName(packageName(field))} IN (${allIdsOf(id)})`;
      // An order that hasn't been sent has an empty date, which as a text would come before any
      // other. nullif makes it NULL, and a comparison with NULL doesn't hold, so such orders are
      // left out.
      const query = sql`SELECT ${(await columnsOfOrders()).map(sqlName)}
        FROM ${sqlName(packageName("Service_Order__c"))}
        WHERE ${sqlName(packageName("Order_Status__c"))} = 'Closed' AND ${isSame}
        AND nullif(CreatedDate, '') < ${creationOf(woRecord)}`;
      const orders = await execQuery<ClosedOrder>({ query });
      return orders.map(rowOf);
    }

    protected override recover(): HistoryRow[] {
      return [];
    }
  };
}

function onlineHistory(field: string) {
  return class extends Operation<Online> {
    protected override async perform({ woRecord }: Ask<Online>): Promise<HistoryRow[] | OnlineFailure> {
      const id = currentIdOf(keyOf(woRecord, packageName(field)));
      if (!id || isLocalId(id)) return []; // the server has no orders for a record that it doesn't know
      // Comes after the check of the id, so that an order without a machine or customer gives an
      // empty list even when there is no connection.
      if (!(await findConnection())) return { isSuccess: false, isConnectivityError: true };
      const isClosed = `${packageName("Order_Status__c")} = 'Closed'`;
      const isSame = `${packageName(field)} = ${queryLiteral(id)}`;
      // The server's query takes the time in ISO form and without quotes: 2026-06-16 09:00:00
      // becomes 2026-06-16T09:00:00.000Z.
      const isEarlier = `CreatedDate < ${DatetimeUtil.parseGMTDate(creationOf(woRecord)).toISOString()}`;
      const orders = `${(await columnsOfOrders()).join(", ")} FROM ${packageName("Service_Order__c")}`;
      const where = [isClosed, isSame, isEarlier].join(" AND ");
      const query = `SELECT ${orders} WHERE ${where} ORDER BY Name DESC LIMIT 50`;
      const { data } = await getSyncManager()!.getServerRecords({ query });
      const found = data.done ? (data.records as unknown as ClosedOrder[]) : [];
      return found.map((order) => ({ ...rowOf(order), online: "true" }));
    }

    protected override recover(failure: unknown): OnlineFailure {
      // The two flags come last, so that they win over fields of the same names in the failure.
      return { ...(failure as object), isSuccess: false, isConnectivityError: false };
    }
  };
}

function keyOf(order: Record<string, unknown>, name: string): string {
  return String(storedPart(order[name]) ?? "");
}

/** An order gets its date from the server. Until it is sent, all others are earlier. */
function creationOf(order: Record<string, unknown>): string {
  return keyOf(order, "CreatedDate") || DatetimeUtil.getCurrentDatetimeGMT();
}

interface ClosedOrder {
  Id: string;
  Name: string;
  CreatedDate: string;
  [description: string]: string | undefined;
}

/** Both the device and the server refuse fields that the office hides from technicians. */
async function columnsOfOrders(): Promise<string[]> {
  const description = packageName("Problem_Description__c");
  // Only the description depends on what the technician may see. If it is hidden, it isn't
  // queried, and rowOf puts an empty text in its place.
  const isShown = (await shareFields(packageName("Service_Order__c"))).some(({ name }) => name === description);
  return ["Id", "Name", "CreatedDate", ...(isShown ? [description] : [])];
}

function rowOf(order: ClosedOrder): HistoryRow {
  const productDesc = order[packageName("Problem_Description__c")] ?? "";
  return { Id: order.Id, name: order.Name, productDesc, createdDate: order.CreatedDate };
}

const operations = KLOR.Package("com.tarvonel.client.offline.sal.model.dpxdelivery.operations");
operations.Class("GetProductHistory", GetProductHistory);
operations.Class("GetAccountHistory", GetAccountHistory);
operations.Class("GetOnlineProductHistory", GetOnlineProductHistory);
operations.Class("GetOnlineAccountHistory", GetOnlineAccountHistory);
