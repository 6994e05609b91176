import { packageName } from "#lib/utils";
import type { SqlValue } from "#lib/utils/sql-literal";
import type { Pair, SaveRequest } from "#modules/com.tarvonel.client.offline.sal.model/src/targetrecord";

/** What the lines on a page ask the price lists for. A line that doesn't say what it is about counts as one that asks for null. */
export interface PricedOrder {
  id: string | undefined;
  /** Empty where the org has only one. */
  currency: string;
  /** Products of parts lines. */
  parts: SqlValue[];
  /** Kinds of work of labour lines. */
  activities: SqlValue[];
  /** Products that labour lines are about. */
  serviced: SqlValue[];
}

export function pricedOrder({ headerRecord, detailRecords }: SaveRequest): PricedOrder {
  const [header] = headerRecord.records;
  const lines = (detailRecords ?? [])
    .flatMap((section) => section?.records ?? [])
    .flatMap((line) => (line?.targetRecordAsKeyValue ? [line.targetRecordAsKeyValue] : []));
  const linesOf = (type: string) => lines.filter((line) => storedValue(line, packageName("Line_Type__c")) === type);
  const named = (name: string, of: Pair[][]) => [...new Set(of.map((line) => storedValue(line, packageName(name))))];
  const labour = linesOf("Labor");
  return {
    id: header?.targetRecordId,
    currency: String(storedValue(header?.targetRecordAsKeyValue ?? [], "CurrencyIsoCode") ?? ""),
    parts: named("Product__c", linesOf("Parts")),
    activities: named("Activity_Type__c", labour),
    serviced: named("Product__c", labour).filter(Boolean),
  };
}

function storedValue(fields: Pair[], name: string): SqlValue {
  return (fields.find((field) => field?.key === name)?.value as SqlValue) ?? null;
}
