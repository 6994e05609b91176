import { KLOR } from "#lib/utils";
import { Facade } from "../nativeservice.ts";
import { currentIdOf } from "../utils/sync-data/open-records.ts";
import { PRODUCTS_SERVICED } from "./installed-base.ts";
import { machinesOf } from "./machines.ts";
import { sfProcessIdOf, type TappedStep } from "./tapped-step.ts";

/** Shows the record, or the machines that are worked on, in the explorer. */
export async function showInExplorer(step: TappedStep): Promise<void> {
  if (!KLOR.getClient().getApplicationParameter("InstallBase")) return;
  const { recordId, record } = step.getRoot();
  const products = sfProcessIdOf(step) === PRODUCTS_SERVICED && record ? await machinesOf(record) : [];
  const object = record?.attributes.type;
  const message =
    products.length > 0
      ? { action: "VIEW", recordIds: products, object, sourceRecordName: record?.["Name"] || "" }
      : { action: "VIEW", recordIds: [currentIdOf(recordId)], object };
  await Facade.createSendExternalRequest().execute({ appName: "Asterwell", externalRequest: JSON.stringify(message) });
}
