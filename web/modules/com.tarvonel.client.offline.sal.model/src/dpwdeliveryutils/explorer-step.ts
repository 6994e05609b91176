import { KLOR, packageName } from "#lib/utils";
import { Facade } from "../nativeservice.ts";
import { getIdForTable } from "../utils/meta-data/object-maps.ts";
import { selectFrom } from "../utils/statements.ts";
import { allIdsOf, currentIdOf } from "../utils/sync-data/open-records.ts";
import { execQuery, OfflineRecord } from "../utils.ts";
import { installedProductsOf, PRODUCTS_SERVICED } from "./installed-base.ts";
import { processIdOf, type TappedStep } from "./tapped-step.ts";

/** Shows the record, or the machines that are worked on, in the explorer of the installed base. */
export async function showInExplorer(step: TappedStep): Promise<void> {
  if (!KLOR.getClient().getApplicationParameter("InstallBase")) return;
  const { recordId, record } = step.getRoot();
  const products = processIdOf(step) === PRODUCTS_SERVICED && record ? await servicedProducts(record) : [];
  const object = record?.attributes.type;
  const message =
    products.length > 0
      ? { action: "VIEW", recordIds: products, object, sourceRecordName: record?.["Name"] || "" }
      : { action: "VIEW", recordIds: [currentIdOf(recordId)], object };
  await Facade.createSendExternalRequest().execute({ appName: "Asterwell", externalRequest: JSON.stringify(message) });
}

/** Those of the order and of its lines, each once. */
async function servicedProducts(order: OfflineRecord): Promise<string[]> {
  const table = packageName("Service_Order_Line__c");
  if (!getIdForTable(table)) return installedProductsOf(order); // the technician may not see lines
  const ids = allIdsOf(String(order["Id"]));
  const rows = await execQuery<Record<string, string>>({
    query: selectFrom(table, { [packageName("Service_Order__c")]: ids }),
  });
  const lines = await Promise.all(rows.map((row) => withFields(OfflineRecord.ofRow(row, table))));
  return [...new Set([order, ...lines].flatMap(installedProductsOf))];
}

function withFields(record: OfflineRecord): Promise<OfflineRecord> {
  return new Promise((resolve) => record.onReady(() => resolve(record)));
}
