/*
 * Replaces the ids in the reference fields of records by names, either as plain text or as a pair
 * of id and name. The id of the first record decides the table, and the table's describe tells
 * which fields are references. These fields are handled side by side, each writing only to itself:
 * its ids are brought into one form, the names are looked up for all records together, and the
 * results go back into the same objects.
 */
import { Answer, type Outcome, withFallback } from "#lib/utils";
import { sql, sqlName } from "#lib/utils/sql";
import { wrap } from "#modules/com.tarvonel.client.data/src/impl";
import { type ObjectDescribe, shareDescribe } from "../../meta-data/describes.ts";
import { getNameField, getTableForId } from "../../meta-data/object-maps.ts";
import { execQuery, logger } from "../../query.ts";
import { wholeId } from "../../whole-id.ts";
import { inWords } from "../in-words.ts";
import type { ReferenceValue } from "./read-record.ts";

type AnyRecord = Record<string, unknown>;

export interface ReferencesRequest<Item extends AnyRecord> {
  /** Records of one table. They are changed in place. */
  data: Item[];
  /** Replaces the ids by plain names. */
  replaceReferenceWithString?: boolean;
  /** Wraps choices too. */
  convertPicklists?: boolean;
  onSuccess?(data: Item[]): void;
  onError?(reason: string): void;
}

interface KnownName {
  value: string;
  /** The name comes from the table of names, not from the record itself. */
  isNameSyncData?: true;
}

/**
 * Adds the names to all references in a list of records, with at most two statements a field. References with unknown
 * names remain ids.
 */
export function getAllReferences<Item extends AnyRecord>(request: ReferencesRequest<Item>): Outcome<Item[]> {
  return Answer.of(inWords(resolveReferences(request))).tell(request);
}

async function resolveReferences<Item extends AnyRecord>(request: ReferencesRequest<Item>): Promise<Item[]> {
  const { data, convertPicklists, replaceReferenceWithString } = request;
  const records: AnyRecord[] = data;
  const [first] = records;
  if (!first) return data;
  const table = getTableForId(first["Id"] as string);
  if (!table) {
    logger().error(`FATAL ERROR: Could not find table for Id ${first["Id"]} in getAllReferences`);
    throw new Error("Could not find table");
  }

  const describe = await shareDescribe(table);
  if (convertPicklists) {
    for (const { name, type } of describe.fields) {
      if (type === "picklist") for (const record of records) record[name] = wrap(name, record[name]);
    }
  }
  const references = describe.fields.filter(({ referenceTo }) => referenceTo?.length);
  await Promise.all(
    references.map(async ({ name: field }) => {
      // This has to come before the lookup: names are kept by the ids that the statements return,
      // and the loop below finds them by what the record holds by then.
      for (const record of records) {
        const id = record[field];
        if (typeof id === "string") record[field] = wholeId(id);
      }
      const names = await findNames(field, records, describe);
      // Without a single name the field is left alone, so empty values aren't turned into
      // references either.
      if (names.size === 0) return;
      for (const record of records) {
        const key = record[field];
        // An empty text or a missing field gets an empty name. Null stays null, because its typeof
        // is "object", as is that of a value that is already wrapped.
        const known = key ? names.get(key) : { value: "" };
        if (!known || typeof key === "object") continue;
        const reference = { fieldvalue: { key, ...known }, fieldapiname: field } satisfies ReferenceValue;
        record[field] = replaceReferenceWithString ? known.value : reference;
      }
    }),
  );
  return data;
}

/** The names of the records that a field refers to, as far as they are known. */
async function findNames(
  field: string,
  data: readonly AnyRecord[],
  { recordTypeInfos }: Readonly<ObjectDescribe>,
): Promise<Map<unknown, KnownName>> {
  const ids = [...new Set(data.map((record) => record[field]))].filter(
    (id) => typeof id === "string" && id,
  ) as string[];
  if (field === "RecordTypeId") {
    // Record types need no statement, since the describe lists them. An unknown one gets its id as
    // its name.
    return new Map(
      ids.map((id) => [id, { value: recordTypeInfos.find(({ recordTypeId }) => recordTypeId === id)?.name ?? id }]),
    );
  }
  const names = new Map<unknown, KnownName>();
  // The first id picks the table for all. With two ids of orders and then one of a customer, the
  // customer isn't found among the orders and is looked up in SFRecordName below.
  const table = getTableForId(ids[0]);
  if (table) for (const { Id, value } of await readNames(table, getNameField(table), ids)) names.set(Id, { value });
  const nameless = ids.filter((id) => !names.has(id));
  for (const { Id, value } of await readNames("SFRecordName", "Name", nameless)) {
    names.set(Id, { value, isNameSyncData: true });
  }
  return names;
}

async function readNames(table: string, nameField: string, ids: string[]): Promise<{ Id: string; value: string }[]> {
  if (ids.length === 0) return [];
  const query = sql`SELECT Id, ${sqlName(nameField)} AS value FROM ${sqlName(table)} WHERE Id IN (${ids})`;
  const rows = execQuery<{ Id: string; value: string }>({ query });
  // A failed read counts as one that found nothing: ids that their own table can't name are still
  // looked up in SFRecordName, and the other fields go on.
  return withFallback(rows, (reason) => {
    logger().error(`Names from ${table} cannot be read: ${reason}`);
    return [];
  });
}
