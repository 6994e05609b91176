/*
 * Answers with the Id and Name of customers that own a topmost machine or a place on the device.
 * One query collects the owners' ids from both tables, and readCustomers turns these ids into
 * records.
 */
import { KLOR } from "#lib/utils";
import { sql } from "#lib/utils/sql";
import { ExplorerOperation } from "../explorer-operation.ts";
import { columnOf, type StoredRecord, tableOf } from "../records.ts";
import { readCustomers } from "../tree/customers.ts";
import { makeRoomForHiddenFields, readTree } from "../tree/hidden-fields.ts";

/** Reads the names of the customers that have places or machines. */
export class FetchToplevelAccounts extends ExplorerOperation<"ASTERWELL.FETCH_TOPLEVEL_ACCOUNTS"> {
  protected override readonly failure = [];

  protected override async perform(): Promise<StoredRecord[]> {
    await makeRoomForHiddenFields(); // the tree is read after the customers, and needs these columns
    // COALESCE makes a NULL parent count like an empty one, so either marks a machine as topmost.
    const isTopmost = sql`COALESCE(${columnOf("Top_Level__c")}, '') = ''`;
    // UNION drops duplicates: a customer with two topmost machines and one place yields its id
    // once.
    const owners = sql`SELECT ${columnOf("Company__c")} AS id FROM ${tableOf("IB")} WHERE ${isTopmost}
      UNION SELECT ${columnOf("Account__c")} FROM ${tableOf("LOCATION")}`;
    const ids = (await readTree<{ id: string }>(owners)).map(({ id }) => id);
    return readCustomers(ids, sql`Id, Name`);
  }
}

const operations = KLOR.Package("com.tarvonel.client.asterwell.offline.model.operations");
operations.Class("FetchToplevelAccounts", FetchToplevelAccounts);
