import { packageName } from "#lib/utils";
import type { WrappedValue } from "#modules/com.tarvonel.client.data/src/impl";
import { nameStatement } from "../utils/data/record-names.ts";
import type { PlannedWrite } from "../utils/data/write-intent.ts";
import type { WriteRequest } from "../utils/data/write-record.ts";
import type { Describes } from "./page-records.ts";

/** Technicians also find these at the server. Then the device has no record that could tell the name. */
const FOUND_ONLINE = ["Installed_Product__c", "Site__c"];

/** Keeps the names of such records where a write refers to one. */
export function namesOfReferences(
  writes: readonly PlannedWrite[],
  requests: readonly WriteRequest[],
  describes: Describes,
): string[] {
  const objects = FOUND_ONLINE.map(packageName);
  return writes.flatMap(({ Id, objectName, values = {} }) => {
    const fields = describes.get(objectName)?.fields.filter(({ name, type, referenceTo }) => {
      return type === "reference" && values[name] && referenceTo?.some((object) => objects.includes(object));
    });
    if (!fields?.length) return [];
    const record = requests.find(({ data }) => data.Id === Id)?.data;
    return fields.flatMap(({ name }) => {
      const { fieldvalue } = (record?.[name] ?? {}) as Partial<WrappedValue>;
      if (!fieldvalue?.value || fieldvalue.value === fieldvalue.key) return [];
      return nameStatement({ Id: String(values[name]), Name: String(fieldvalue.value) });
    });
  });
}
