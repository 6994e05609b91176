import { KLOR } from "#lib/utils";
import type { NamedField } from "#modules/com.tarvonel.client.asterwell.offline.model/src/configuration";
import type { FieldDescribes } from "#modules/com.tarvonel.client.asterwell.offline.model/src/requests";
import type { FieldDescribe } from "#modules/com.tarvonel.client.data/src/impl";
import type { Column } from "#toolkit/toolkit";

/** What a search asks for, and how its records are shown. */
export interface FoundRecords {
  /** What the object's records are called. */
  title: string;
  fields: string[];
  searchFields: string[];
  fieldsDescribe: FieldDescribes;
  columns: Column[];
}

/** Fields that the device doesn't know are left out: a search for them would find nothing. */
export async function foundRecordsOf(
  objectName: string,
  shown: readonly NamedField[],
  searched: readonly NamedField[],
): Promise<FoundRecords> {
  const sync = KLOR.getClient().getServiceInstance("com.tarvonel.client.asterwell.sync")!;
  const describe = await sync.getSObjectInfo(objectName);
  const known = new Map<string, FieldDescribe>([["name", { name: "Name", label: "Name" }]]);
  for (const field of describe?.fields ?? []) known.set(field.name.toLowerCase(), field);
  const describesOf = (fields: readonly NamedField[]) => {
    return new Set((fields.length > 0 ? fields : NAME).flatMap(({ name }) => known.get(name.toLowerCase()) ?? []));
  };
  const columns = [...describesOf(shown)].filter(({ name }) => name !== "Id");
  return {
    title: String(describe?.["labelPlural"] ?? describe?.label ?? objectName),
    fields: [...new Set(["Id", "Name", ...columns.map(({ name }) => name)])],
    searchFields: [...describesOf(searched)].map(({ name }) => name),
    fieldsDescribe: Object.fromEntries([...known.values()].map((field) => [field.name, field])),
    columns: columns.map(({ name, label }) => ({
      text: label ?? name,
      dataIndex: name,
      minWidth: 175,
      flex: name === "Name" ? 2 : 1,
    })),
  };
}

const NAME: readonly NamedField[] = [{ name: "Name" }];
