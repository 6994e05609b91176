import { packageName } from "#lib/utils";
import type { SqlValue } from "#lib/utils/sql-literal";
import type { Pair, SaveRequest } from "#modules/com.tarvonel.client.offline.sal.model/src/targetrecord";
import { allIdsOf, currentIdOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";

/** The values of a page that are looked up in the price lists. A line without a product or a kind of work looks up null. */
export interface PricedOrder {
  /** Several, since a new work order may just be getting its id from the server. */
  ids: string[];
  /** The values on its page, by field. */
  values: Record<string, unknown>;
  /** Undefined if the org has only one currency; empty while the org hasn't given a new work order its own. */
  currency?: string;
  /** The products of parts lines. */
  parts: SqlValue[];
  /** The kinds of work of labour lines. */
  activities: SqlValue[];
  /** The products that labour lines are about: their own, or that of the work order. */
  serviced: SqlValue[];
  /** For each line on the page, the line of the serviced product that it belongs to, or an empty text. */
  owners: Map<string, string>;
  /** The lines that the technician has deleted on the page. */
  deleted: string[];
}

export function pricedOrder({ headerRecord, detailRecords }: SaveRequest): PricedOrder {
  const [header] = headerRecord.records;
  const lines = (detailRecords ?? [])
    .flatMap((section) => section?.records ?? [])
    .flatMap((line) => (line?.targetRecordAsKeyValue ? [line.targetRecordAsKeyValue] : []));
  const linesOf = (type: string) => lines.filter((line) => storedValue(line, packageName("Line_Type__c")) === type);
  const named = (name: string, of: Pair[][]) => [...new Set(of.map((line) => storedValue(line, packageName(name))))];
  const labour = linesOf("Labor");
  const order = header?.targetRecordAsKeyValue ?? [];
  const orderProduct = storedValue(order, packageName("Product__c"));
  const currency = order.find((field) => field?.key === "CurrencyIsoCode");
  const id = header?.targetRecordId;
  return {
    ids: id ? allIdsOf(id) : [],
    values: Object.fromEntries(order.flatMap((field) => (field ? [[field.key, field.value]] : []))),
    currency: currency && String(currency.value ?? ""),
    parts: named("Product__c", linesOf("Parts")),
    activities: named("Activity_Type__c", labour),
    serviced: named("Product__c", labour).flatMap((product) => product || orderProduct || []),
    owners: new Map(
      lines.flatMap((line) => {
        const lineId = storedValue(line, "Id");
        const owner = line.find((field) => field?.key === packageName("Work_Detail__c"))?.value;
        // null if the technician has just removed the line from its product
        return lineId && owner !== undefined ? [[currentIdOf(String(lineId)), currentIdOf(String(owner ?? ""))]] : [];
      }),
    ),
    deleted: (detailRecords ?? []).flatMap((section) => (section?.deleteRecID ?? []).map(currentIdOf)),
  };
}

function storedValue(fields: Pair[], name: string): SqlValue {
  return (fields.find((field) => field?.key === name)?.value as SqlValue) ?? null;
}
