/*
 * Looks up records by the ids in the request and answers each Object_Name entry with one of the
 * same name, in the same order. A Parent_Reference_Field decides whether the id means the record
 * itself or the parent of the wanted lines. Single records also pass through coverOf, which adds
 * the pricing data.
 */
import type { CrmRecord } from "#org/crm/records";
import { type Entry, textOf } from "#org/service/envelope";
import { recordText } from "#org/service/record-text";
import type { Call, SyncEvent } from "#org/service/sync-event";

/** One record that a technician asks for, or its lines. A work order comes with its entitlements and warranties. */
export const dataOnDemand: SyncEvent = (call) => {
  const { crm, request } = call;
  const objects = request.valueMap?.filter(({ key }) => key === "Object_Name") ?? [];
  return {
    valueMap: objects.map(({ value: object = "", valueMap: asked }) => {
      const id = textOf(asked, "Id") ?? "";
      const parentField = textOf(asked, "Parent_Reference_Field");
      const entry = (valueMap: Entry[]) => ({ key: "Object_Name", value: object, valueMap });
      if (parentField) {
        const lines = crm.whereAny(String(object), parentField, [id]);
        return entry(lines.map((line) => ({ key: "Child_Record", value: recordText(crm, line) })));
      }
      const record = crm.find(id);
      // An id that isn't found still gets its entry, with an empty valueMap. coverOf runs for a
      // record of any object and adds nothing if no entitlement history refers to it.
      return entry(record ? [{ key: "Parent_Record", value: recordText(crm, record) }, ...coverOf(record, call)] : []);
    }),
  };
};

function coverOf({ Id }: CrmRecord, { crm }: Call): Entry[] {
  const histories = crm.whereAny("ZAVAZ__Entitlement_History__c", "ZAVAZ__Service_Order__c", [Id]);
  // Histories whose warranty isn't found add nothing here, but stay in their own list.
  const warranties = histories.flatMap((history) => crm.find(history["ZAVAZ__Warranty__c"]) ?? []);
  const lists = { ZAVAZ__Entitlement_History__c: histories, ZAVAZ__Warranty__c: warranties };
  const filled = Object.entries(lists).filter(([, records]) => records.length > 0);
  if (filled.length === 0) return [];
  return [
    {
      key: "PRICING_DATA",
      valueMap: filled.map(([key, records]) => ({
        key,
        valueMap: records.map((record) => ({ value: recordText(crm, record) })),
      })),
    },
  ];
}
