/*
 * Reads the machine first, because its row names its place, and then the customer, the customer's
 * places and the machine's own place side by side. The answer is true only if the machine, the
 * customer and at least one place are found.
 */
import { KLOR, packageName } from "#lib/utils";
import type { Ask } from "#modules/com.tarvonel.client.mvc/src/api";
import { selectFrom } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { ExplorerOperation } from "../explorer-operation.ts";
import { readRows } from "../read-rows.ts";
import { objectOf } from "../records.ts";

type Name = "FIND_SELECTED_IB_IN_LOCAL_DB";

/** Whether the device has what the tree needs to show a machine: the machine, its customer, and a place. */
export class FindSelectedIBRecordInLocalDB extends ExplorerOperation<Name> {
  protected override readonly failure = false;

  protected override async perform({ selectedIBId, accountId }: Ask<Name>): Promise<boolean> {
    const [machine] = await readRows(selectFrom(objectOf("IB"), { Id: selectedIBId }));
    // Without the machine there is no place to look up, and the other three reads are spared.
    if (!machine) return false;
    const site = machine[packageName("Site__c")] as string | null;
    const [customers, places, itsPlace] = await Promise.all([
      readRows(selectFrom(objectOf("ACCOUNT"), { Id: accountId })),
      readRows(selectFrom(objectOf("LOCATION"), { [packageName("Account__c")]: accountId })),
      readRows(selectFrom(objectOf("LOCATION"), { Id: site })),
    ]);
    // Either kind of place will do: a customer without places whose machine has one gives 0 + 1 >
    // 0, which is true. A place alone is not enough if the customer is missing.
    return customers.length > 0 && places.length + itsPlace.length > 0;
  }
}

const operations = KLOR.Package("com.tarvonel.client.asterwell.offline.model.operations");
operations.Class("FindSelectedIBRecordInLocalDB", FindSelectedIBRecordInLocalDB);
