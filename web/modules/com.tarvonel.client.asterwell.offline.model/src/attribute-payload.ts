import { packageName } from "#lib/utils";
import type { Values } from "./requests.ts";

/** Where a record has its technical attributes: templates have a column of their own for them. */
export function payloadColumn(record: Values): string {
  const ofTemplate = packageName("SM_Template_Json__c");
  return ofTemplate in record ? ofTemplate : packageName("SM_Attr_Payload__c");
}
