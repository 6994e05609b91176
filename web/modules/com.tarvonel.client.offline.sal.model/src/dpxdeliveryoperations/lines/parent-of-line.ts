import { unwrap } from "#modules/com.tarvonel.client.data/src/impl";
import type { TransactionRecord } from "../../impl/page-data.ts";
import { getNameField } from "../../utils/meta-data/object-maps.ts";

/**
 * Makes a new line belong to the page's record, whatever a mapping has put into that field. Lookups in the line may
 * depend on it.
 */
export function setParent(
  line: TransactionRecord,
  fieldapiname: string,
  header: TransactionRecord,
  held = (field: string) => unwrap(header[field]),
): void {
  if (!header.Id) return;
  const value = held(getNameField(header.attributes?.type ?? "")) ?? "";
  line[fieldapiname] = { fieldapiname, fieldvalue: { key: header.Id, value } };
}
