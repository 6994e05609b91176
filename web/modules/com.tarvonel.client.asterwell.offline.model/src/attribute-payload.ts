import { packageName } from "#lib/utils";
import type { Values } from "./requests.ts";

/** The column that holds the technical attributes as JSON. Templates and machines use different ones. */
export function payloadColumn(record: Values): string {
  const ofTemplate = packageName("SM_Template_Json__c");
  return ofTemplate in record ? ofTemplate : packageName("SM_Attr_Payload__c");
}
