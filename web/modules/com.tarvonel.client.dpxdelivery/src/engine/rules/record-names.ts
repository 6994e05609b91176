import type { PageLayoutDocument } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import type { TransactionRecord } from "#modules/com.tarvonel.client.offline.sal.model/src/impl";
import { MetaData } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { nameOfRecord } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/reading/read-record";
import { getTableForId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/object-maps";
import type { Pair } from "../fields/binding.ts";
import { pairOf } from "../values.ts";

/** The name of the record that a reference points to. The page may show another field of that record. */
export async function nameOf({ key, value }: Pair): Promise<unknown> {
  const name = key && (await nameOfRecord(String(key)));
  return name === key ? value : name;
}

/** Rules and formulas refer to other records by name. If the page shows another field of such a record, this adds its name. */
export async function noteNames(
  data: TransactionRecord,
  { lookupDisplayFieldMap }: PageLayoutDocument,
  fields: ReadonlySet<string>,
): Promise<void> {
  const lookupsIn = (records: readonly TransactionRecord[], shown: Record<string, string> = {}) => {
    const columns = Object.entries(shown).filter(([field, column]) => column && fields.has(field));
    if (columns.length === 0) return []; // true of most pages, some of which have hundreds of lines
    return records.flatMap((record) =>
      columns.flatMap(([field, column]) => {
        const pair = pairOf(record[field]);
        const isNamed = !pair.key || column === MetaData.getNameField(getTableForId(String(pair.key)) ?? "");
        return isNamed || pair.ownName ? [] : [{ record, field, pair }];
      }),
    );
  };
  const lookups = [
    ...lookupsIn([data], lookupDisplayFieldMap?.head),
    ...Object.entries(data.details ?? {}).flatMap(([alias, { lines }]) =>
      lookupsIn(lines, lookupDisplayFieldMap?.details[alias]),
    ),
  ];
  const pairs = new Map(lookups.map(({ pair }) => [pair.key, pair])); // hundreds of lines refer to a handful of records
  const named = [...pairs].map(async ([key, pair]) => [key, String(await nameOf(pair))] as const);
  const names = new Map(await Promise.all(named));
  for (const { record, field, pair } of lookups) {
    record[field] = { fieldapiname: field, fieldvalue: { ...pair, ownName: names.get(pair.key) } };
  }
}
