import { objectOf } from "#org/crm/objects";
import type { CrmRecord } from "#org/crm/records";
import { belongings, changedBelongings, changesOf, hasChanged, idsOf, lastSyncOf } from "#org/service/changes";
import { heldAmong } from "#org/service/device-records";
import { type Entry, entryOf, textOf } from "#org/service/envelope";
import { RecordSet } from "#org/service/record-set";
import type { Call, SyncEvent } from "#org/service/sync-event";

const [HISTORY, LINE, ORDER] = ["Entitlement_History", "Service_Order_Line", "Service_Order"].map(
  (name) => `ZAVAZ__${name}__c`,
) as [string, string, string];

/** Objects that hold the prices of contracts. */
const CONTRACT_OBJECTS = [
  "Service_Contract",
  "Service_Contract_Services",
  "Custom_Coverage",
  "Pricing_Rule",
  "Travel_Policy",
  "Mileage_Tiers",
  "Zone_Pricing",
  "Parts_Pricing",
  "Parts_Discount",
  "Labor_Pricing",
  "Expense_Pricing",
].map((name) => `ZAVAZ__${name}__c`);

/** The records from which prices are computed, in three passes that devices request at the same time. */
export const priceData: SyncEvent = (call) => {
  const pass = textOf(call.request.valueMap, "LAST_INDEX") ?? "0";
  const selected = new RecordSet([entitlements, contracts, priceLists][Number(pass)]?.(call));
  // the last pass lists records, the others ids
  const listOf = (ids: string[]): Partial<Entry> =>
    pass === "2" ? { values: ids.map((Id) => JSON.stringify({ Id })) } : { value: JSON.stringify(ids) };
  return {
    valueMap: [
      {
        key: "PRICE",
        valueMap: [
          { key: "LAST_INDEX", value: pass },
          { key: "CALL_BACK", value: "false" },
          ...Array.from(selected.ids(), ([key, ids]) => ({ key, ...listOf(ids) })),
        ],
      },
    ],
  };
};

/** The technician's work orders with their entitlements, and the warranties that cover them or the products on their lines. */
function entitlements(call: Call): CrmRecord[] {
  const { crm } = call;
  const changed = changedBelongings([HISTORY, LINE], ORDER, call);
  const renewed = idsOf(changesOf("ZAVAZ__Warranty__c", call));
  const coveredAnew = [
    ...crm.whereAny(HISTORY, "ZAVAZ__Warranty__c", renewed),
    ...crm.whereAny(LINE, "ZAVAZ__Product_Warranty__c", renewed),
  ];
  const warranties = [...changed, ...belongings(coveredAnew, ORDER, call)].flatMap(
    (cover) => crm.find(cover["ZAVAZ__Warranty__c"] ?? cover["ZAVAZ__Product_Warranty__c"]) ?? [],
  );
  const histories = changed.filter(({ Id }) => objectOf(Id)!.name === HISTORY);
  return [...histories, ...warranties, ...heldAmong(changesOf(ORDER, call), call)];
}

function contracts(call: Call): CrmRecord[] {
  // a first download names no price books, and would otherwise never get their entries
  const isFirst = lastSyncOf(call.request) === undefined;
  return [...CONTRACT_OBJECTS, ...(isFirst ? ["PricebookEntry"] : [])].flatMap((object) => changesOf(object, call));
}

/** Prices for the named kinds of work, and for parts in the named price books. */
function priceLists(call: Call): CrmRecord[] {
  const { request, crm } = call;
  const work = entryOf(request.valueMap, "LABOR")?.values ?? [];
  const since = lastSyncOf(request) ?? "";
  const books = entryOf(request.valueMap, "CurrencyISO")?.valueMap?.map(({ value = "" }) => value) ?? [];
  return [
    ...crm.whereAny("ZAVAZ__Service_Pricebook_Entry__c", "ZAVAZ__Activity_Type__c", work),
    ...crm.whereAny("PricebookEntry", "Pricebook2Id", books),
  ].filter((record) => hasChanged(record, since));
}
