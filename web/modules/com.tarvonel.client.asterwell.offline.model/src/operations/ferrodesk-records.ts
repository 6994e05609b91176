/** Reads from Ferrodesk, whose work orders say which places and customers matter to the technician. */
import { KLOR, packageName } from "#lib/utils";
import type { Answer } from "#modules/com.tarvonel.client.mvc/src/api";
import { conditionsFor } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query-literal";
import { isLocalId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";
import { ExplorerOperation } from "../explorer-operation.ts";
import { readFromFerrodesk } from "../ferrodesk.ts";
import { Http, RequestCanceled } from "../org/http.ts";
import { placesAround } from "../org/places-around.ts";
import type { PartOfSync, Values } from "../requests.ts";
import { explorerSync } from "../sync-service.ts";

/** What foreign screens hear if Ferrodesk couldn't be asked: an empty list would mean that it has nothing. */
const UNKNOWN = {};

/** The places of the work orders, and all places around them. Undefined if they can't be determined. */
export class GetFDTopLevelIBs extends ExplorerOperation<"ASTERWELL.GET_FD_TOP_LEVEL_IBS"> {
  protected override async perform({ http }: PartOfSync): Promise<string[]> {
    const places = await valuesOfWorkOrders("Site__c");
    return places.length > 0 ? placesAround(places, http) : [];
  }

  protected override recover(reason: unknown): undefined {
    unlessCanceled(reason);
  }

  protected override answersTo(_: object, places?: string[]): unknown[] {
    return [places ?? UNKNOWN];
  }
}

type Customers = "ASTERWELL.GET_FD_ACCOUNTS_LOCATIONS";

export class GetFDAccountsLocations extends ExplorerOperation<Customers> {
  protected override async perform({ http = new Http() }: PartOfSync): Promise<Answer<Customers>> {
    const accountIds = await valuesOfWorkOrders("Company__c");
    const found = conditionsFor(packageName("Account__c"), accountIds).map((condition) =>
      http.findAllowed<{ Id: string }>(`SELECT Id FROM ${packageName("Site__c")} WHERE ${condition}`),
    );
    return { accountIds, locationIds: (await Promise.all(found)).flat().map(({ Id }) => Id) };
  }

  protected override recover(reason: unknown): undefined {
    unlessCanceled(reason);
  }

  protected override answersTo(_: object, found: Answer<Customers>): unknown[] {
    return [found?.accountIds ?? [], found?.locationIds ?? []];
  }
}

export class GetFDProducts extends ExplorerOperation<"ASTERWELL.GET_FD_PRODUCTS"> {
  protected override async perform(): Promise<Values[]> {
    const describe = await explorerSync().getSObjectInfo("Product2");
    return describe
      ? readFromFerrodesk(
          "Product2",
          describe.fields.map(({ name }) => name),
          "Id",
        )
      : [];
  }

  protected override recover(): undefined {}

  protected override answersTo(_: object, products?: Values[]): unknown[] {
    return [products ?? UNKNOWN];
  }
}

/** Other failures leave the answer open, but a technician who cancels wants to end the whole request. */
function unlessCanceled(reason: unknown): void {
  if (reason instanceof RequestCanceled) throw reason;
}

/** Leaves out ids of new records that Ferrodesk hasn't sent yet, since the org refuses any query that contains one. */
async function valuesOfWorkOrders(field: string): Promise<string[]> {
  const name = packageName(field);
  const rows = await readFromFerrodesk(packageName("Service_Order__c"), [name], name);
  return [...new Set(rows.flatMap((row) => row[name] || []))].filter((id) => !isLocalId(id));
}

const operations = KLOR.Package("com.tarvonel.client.asterwell.offline.model.operations");
operations.Class("GetFDTopLevelIBs", GetFDTopLevelIBs);
operations.Class("GetFDAccountsLocations", GetFDAccountsLocations);
operations.Class("GetFDProducts", GetFDProducts);
