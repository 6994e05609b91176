/*
 * Sets up an order page whose field types, rules and data layer answers come from the test. The
 * answers are registered in the callback of `openDemonstrationPage`, and the records are then
 * wrapped in the form that DPXDeliveryData takes. The data is returned beside the page's model and
 * isn't put into it here, so a test decides when to do that.
 */
import "#lib/framework";
import type { RequestName } from "#modules/com.tarvonel.client.mvc/src/api";
import type { TransactionDescribe } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import type { RuleEntry } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations/page-layout";
import { DPXDeliveryData, type TransactionRecord } from "#modules/com.tarvonel.client.offline.sal.model/src/impl";
import { openDemonstrationPage } from "./demonstration-page.ts";

export const ORDER = "ZAVAZ__Service_Order__c";
export const LINE = "ZAVAZ__Service_Order_Line__c";
const PARTS = "DL_WO_EDIT_PARTS";

interface Order {
  /** Types of fields by object. */
  types: Record<string, Record<string, string>>;
  header: TransactionRecord;
  parts?: TransactionRecord[];
  rules?: RuleEntry[];
  /** The data layer's answers by request. */
  answers?: Record<string, unknown>;
}

/** The page for editing orders, with fields chosen by the test. */
export async function openOrder({ types, header, parts = [], rules, answers = {} }: Order) {
  const { root: page, engine } = await openDemonstrationPage("WO_EDIT", (layout, engine) => {
    layout.businessRules = rules;
    engine.answer("DPXDELIVERY.DESCRIBE_OBJECT", ({ objectName }) => {
      // An object that the test doesn't list is described with no fields, and only currency fields
      // get a scale.
      const fields = Object.entries(types[objectName] ?? {}).map(([name, type]) => ({
        name,
        type,
        dataType: type,
        scale: type === "currency" ? 2 : undefined,
      }));
      return { fields } as TransactionDescribe;
    });
    for (const [name, answer] of Object.entries(answers)) engine.answer(name as RequestName, () => answer as never);
  });
  const recordOf = (type: string, values: TransactionRecord) => ({ sobjectinfo: { attributes: { type }, ...values } });
  const detailDataSet = { aliasName: PARTS, pageDataSet: parts.map((part) => recordOf(LINE, part)) };
  // The parts' data set is there even without parts, as an empty list, under the same alias that
  // the returned `path` uses.
  const data = new DPXDeliveryData({ pageDataSet: recordOf(ORDER, header), detailDataSet });
  return { page, model: page.getDataModel(), data, bus: engine.getEventBus(), path: `details.${PARTS}` };
}
