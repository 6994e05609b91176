import { KLOR, packageName } from "#lib/utils";
import { Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import type { StoredRecord } from "../records.ts";
import { readCustomers } from "../tree/customers.ts";
import { makeRoomForHiddenFields, readTree } from "../tree/hidden-fields.ts";

/** Reads the names of the customers that have places or machines. */
export class FetchToplevelAccounts extends Operation<"ASTERWELL.FETCH_TOPLEVEL_ACCOUNTS"> {
  protected override async perform(): Promise<StoredRecord[]> {
    await makeRoomForHiddenFields(); // the tree is read after the customers, and needs these columns
    const [machines, topLevel] = [packageName("Installed_Product__c"), packageName("Top_Level__c")];
    const owners = `SELECT ${packageName("Company__c")} AS id FROM ${machines} WHERE COALESCE(${topLevel}, '') = ''
      UNION SELECT ${packageName("Account__c")} FROM ${packageName("Site__c")}`;
    const ids = (await readTree<{ id: string }>(owners)).map(({ id }) => id);
    return readCustomers(ids, "Id, Name");
  }
}

const operations = KLOR.Package("com.tarvonel.client.asterwell.offline.model.operations");
operations.Class("FetchToplevelAccounts", FetchToplevelAccounts);
