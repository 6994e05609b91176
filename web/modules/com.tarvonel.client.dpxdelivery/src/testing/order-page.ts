import "#lib/framework";
import { type Event, EventDispatcher, type Responds } from "#lib/api";
import { KLOR } from "#lib/utils";
import type { RuleEntry } from "#modules/com.tarvonel.client.dpxbizrules/src/impl/rules";
import type { PageLayoutDocument } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import { DPXDeliveryData, type TransactionRecord } from "#modules/com.tarvonel.client.offline.sal.model/src/impl";
import { layoutOf } from "#org/configuration/processes";
import type { DeliveryEngineImpl } from "../engine/delivery-engine.ts";
import { DPXPageMetaModel } from "../engine/page-meta-model.ts";

export const ORDER = "ZAVAZ__Service_Order__c";
export const LINE = "ZAVAZ__Service_Order_Line__c";
const PARTS = "DL_WO_EDIT_PARTS";

interface Order {
  /** Types of fields by object. */
  types: Record<string, Record<string, string>>;
  header: TransactionRecord;
  parts?: TransactionRecord[];
  rules?: RuleEntry[];
  /** What the data layer answers. */
  answers?: Record<string, unknown>;
}

/** The page on which the demonstration org's orders are edited, without a database below it or a screen above. */
export async function openOrder({ types, header, parts = [], rules, answers }: Order) {
  KLOR.OrgNamespace = "ZAVAZ";
  KLOR.getLoggingService().setTargetSettings({});
  const bus = new EventDispatcher();
  const describe = ({ objectName }: { objectName: string }) => ({
    fields: Object.entries(types[objectName] ?? {}).map(([name, type]) => ({ name, type, dataType: type })),
  });
  const known = { "DPXDELIVERY.DESCRIBE_OBJECT": describe, "DPXDELIVERY.GET_RECORD_TYPES": [], ...answers };
  for (const [name, answer] of Object.entries(known)) {
    bus.bind(name, ({ data }: Event<{ request: { objectName: string }; responder: Responds }>) => {
      data!.responder.result(typeof answer === "function" ? answer(data!.request) : answer);
    });
  }
  const layout = {
    response: { dpxProcessType: "STANDALONE EDIT" },
    page: { ...layoutOf("WO_EDIT"), businessRules: rules },
  };
  const engine = { getEventBus: () => bus, isFieldUpdatesEnabled: () => true } as DeliveryEngineImpl;
  const page = new DPXPageMetaModel(layout as unknown as PageLayoutDocument, {}, engine);
  await page.initialize();

  const recordOf = (type: string, values: TransactionRecord) => ({ sobjectinfo: { attributes: { type }, ...values } });
  const detailDataSet = { aliasName: PARTS, pageDataSet: parts.map((part) => recordOf(LINE, part)) };
  const data = new DPXDeliveryData({ pageDataSet: recordOf(ORDER, header), detailDataSet });
  return { page, model: page.getDataModel(), data, bus, path: `details.${PARTS}` };
}
