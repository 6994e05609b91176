/*
 * Gathers what a document's expressions read. Object descriptions are requested first, because
 * shaping the records needs them; then descriptions and records go into the expression engine
 * under each detail's alias. The engine's `initialize` must already have created the roots `$M`
 * and `$D`, or `addContext` drops what it is given without an error.
 */
import { request } from "#modules/com.tarvonel.client.mvc/src/api";
import type {
  DocumentData,
  DocumentMetadata,
} from "#modules/com.tarvonel.client.offline.sal.model/src/dpxopdocdeliveryoperations";
import type { ObjectDescribe } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { Constants } from "../constants.ts";
import type { DeliveryEngineImpl } from "./delivery-engine.ts";
import { describeFields } from "./field-descriptions.ts";
import type { JSExpressionEngine } from "./js-expression-engine.ts";
import { shapeRecords } from "./record-shaping.ts";
import { detailsOf, imageIdsOf, objectsIn } from "./template-details.ts";

type Describes = Map<string, Partial<ObjectDescribe>>;

/** Fills the contexts of a document's expressions: `$D`, its records, and `$M`, the descriptions of their fields. */
export async function fillContexts(
  engine: DeliveryEngineImpl,
  jsee: JSExpressionEngine,
  metadata: DocumentMetadata,
  { DocumentData: records = [] }: DocumentData,
): Promise<Describes> {
  const details = detailsOf(metadata);
  jsee.setProperty(Constants.IMAGENAMEID, imageIdsOf(metadata));
  const describes = await describeObjects(engine, objectsIn(details));
  const fields = describeFields(describes);
  for (const detail of details) {
    const descriptions = fields.get(detail.objectName);
    if (descriptions) jsee.addContext({ [detail.alias]: descriptions }, "$M");
    const stored = records.find(({ Key }) => Key === detail.alias);
    // Without an entry in `$D`, `__hasData` returns false for this alias.
    if (!stored) continue;
    const shaped = shapeRecords(detail, stored, descriptions ?? {}, engine.getDisplayFormats());
    // A header is a single record, as in `$D.WO.Name`; other details stay lists, even with one
    // record.
    jsee.addContext({ [detail.alias]: detail.isHeader ? shaped[0] : shaped }, "$D");
  }
  return describes;
}

async function describeObjects(engine: DeliveryEngineImpl, names: string[]): Promise<Describes> {
  const describes = names.map((objectName) => request(engine, "DPXOPDOCDELIVERY.DESCRIBE_OBJECT", { objectName }));
  // Answers keep the order of `names`, whichever request ends first, so the index pairs them. One
  // failed request rejects the whole call before any context is added.
  const answers = await Promise.all(describes);
  return new Map(names.map((name, index) => [name, answers[index]!]));
}
