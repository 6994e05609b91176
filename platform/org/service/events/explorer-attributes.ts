/*
 * Builds two sync events from one function, listsOf, which differ only in the objects they read.
 * The first request of a run notes through beginExplorer since when changes are wanted, and later
 * pages read that time from the run. Changed ids come in pages, while the ids of deleted records
 * come in full with each page.
 */
import { deletedAmong } from "#org/service/changes";
import { entryOf } from "#org/service/envelope";
import { beginExplorer, isChanged } from "#org/service/events/explorer-data";
import type { Call, SyncEvent } from "#org/service/sync-event";

/** The measurements that products can have. */
export const productAttributes = listsOf({
  ATTRIBUTE_TEMPLATE: "ZAVAZ__SM_Attributes_Template__c",
  PRODUCT_ATTRIBUTE: "ZAVAZ__SM_Product_Attributes__c",
});

/** The measurements of the installed products that the request names, and of their parts. */
export const installedAttributes = listsOf({
  IB_ATTRIBUTE_HISTORY: "ZAVAZ__SM_IB_Attributes_History__c",
  IB_ATTRIBUTE: "ZAVAZ__SM_IB_Attributes_Template_Instance__c",
});

function listsOf(objects: Record<string, string>): SyncEvent {
  return (call) => {
    const { request, crm, run, state } = call;
    const continued = entryOf(request.valueMap, "CALL_BACK");
    if (!continued) beginExplorer(run, request.valueMap);
    // All lists share one offset. With a page size of 20 and lists of 50 and 10 ids, the pages
    // hold 20 and 10, then 20 and 0, then 10 and 0, and the last one says "false".
    const start = Number(continued?.values?.[0] ?? 0);
    const end = start + state.switches.pageSize;
    const lists = Object.entries(objects).map(([key, object]): [string, string[]] => [
      key,
      recordsOf(object, call)
        .filter((record) => isChanged(record, run))
        .map(({ Id }) => Id),
    ]);
    const isLonger = lists.some(([, ids]) => ids.length > end);
    return {
      valueMap: [
        ...lists.map(([key, ids]) => ({ key, values: ids.slice(start, end) })),
        ...Object.entries(objects).map(([key, object]) => ({
          key: `${key}_DELETED`,
          values: deletedAmong([object], run.explorerSince, crm).map(({ Id }) => Id),
        })),
        // the client sends this entry back, and the place with it
        { key: "CALL_BACK", value: String(isLonger), ...(isLonger && { values: [String(end)] }) },
      ],
    };
  };
}

function recordsOf(object: string, { request, crm }: Call) {
  // Without this entry, all records of the object count. The lists are built anew for each page,
  // so later requests need to name the same products for the offset to fit.
  const products = entryOf(request.valueMap, "TOP_LEVEL_IB_IDS");
  if (!products) return crm.all(object);
  const topmost = products.values ?? [];
  const parts = crm.whereAny("ZAVAZ__Installed_Product__c", "ZAVAZ__Top_Level__c", topmost).map(({ Id }) => Id);
  return crm.whereAny(object, "ZAVAZ__SM_Installed_Product_Id__c", [...topmost, ...parts]);
}
