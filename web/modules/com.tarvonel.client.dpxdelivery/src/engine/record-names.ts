import type { PageLayoutDocument } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import type { TransactionRecord } from "#modules/com.tarvonel.client.offline.sal.model/src/impl";
import { MetaData } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { nameOfRecord } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/read-record";
import { getTableForId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/object-maps";
import type { Pair } from "./binding.ts";
import { pairOf } from "./values.ts";

/** The name of what a reference refers to: the page may show another field of that record. */
export async function nameOf({ key, value }: Pair): Promise<unknown> {
  const name = key && (await nameOfRecord(String(key)));
  return name === key ? value : name;
}

/** The records of a page, with names in those of the given fields that it shows otherwise. */
export async function withNames(
  data: TransactionRecord,
  { lookupDisplayFieldMap }: PageLayoutDocument,
  fields: ReadonlySet<string>,
): Promise<TransactionRecord> {
  const names = new Map<unknown, Promise<unknown>>(); // hundreds of lines refer to a handful of records
  const named = async (record: TransactionRecord, columns: Record<string, string> = {}) => {
    const copy = { ...record };
    for (const [field, column] of Object.entries(columns)) {
      const pair = pairOf(record[field]);
      if (!fields.has(field) || !pair.key || !column) continue;
      if (column === MetaData.getNameField(getTableForId(String(pair.key)) ?? "")) continue;
      if (!names.has(pair.key)) names.set(pair.key, nameOf(pair));
      copy[field] = { fieldapiname: field, fieldvalue: { ...pair, value: await names.get(pair.key) } };
    }
    return copy;
  };
  const sections = Object.entries(data.details ?? {}).map(async ([alias, { lines }]) => {
    const columns = lookupDisplayFieldMap?.details[alias];
    return [alias, { lines: await Promise.all(lines.map((line) => named(line, columns))) }] as const;
  });
  const details = Object.fromEntries(await Promise.all(sections));
  return { ...(await named(data, lookupDisplayFieldMap?.head)), details };
}
