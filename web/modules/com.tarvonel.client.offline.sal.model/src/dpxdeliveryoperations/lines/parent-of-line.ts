import { unwrap } from "#modules/com.tarvonel.client.data/src/impl";
import type { TransactionRecord } from "../../impl/page-data.ts";
import { getNameField } from "../../utils/meta-data/object-maps.ts";

/**
 * Makes the page's record the parent of a new line, even if a mapping has filled that field. Lookups in the line may
 * depend on the parent.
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
