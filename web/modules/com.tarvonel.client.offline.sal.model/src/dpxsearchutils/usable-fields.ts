/*
 * Matches configured field rows with the describes, and logs those that have no match. A missing
 * field that is only shown or searched costs just itself, but a missing condition empties the
 * whole list, upon which the caller drops the object.
 */
import { packageField, packageFields } from "#lib/utils";
import { type DescribedField, fieldNamed, type ObjectDescribe } from "../utils/meta-data/describes.ts";
import type { ConfigurationRow, SearchFieldRow } from "./definition-format.ts";
import { logger } from "./logger.ts";

/**
 * Holds the searched objects and those that their fields refer to.
 */
type Describes = ReadonlyMap<string, Readonly<ObjectDescribe>>;

/**
 * Returns the fields of a searched object that the technician may see. If a condition can't be checked, there are none:
 * without the condition, the search would show records that should be hidden.
 */
export function usableFields(
  rows: readonly ConfigurationRow[],
  label: string,
  target: Readonly<ObjectDescribe>,
  describes: Describes,
): SearchFieldRow[] {
  const fields: SearchFieldRow[] = [];
  for (const row of rows) {
    const fldDescribe = findField(row, target, describes);
    const isCondition = Boolean(packageField(row, "Operator__c"));
    if (fldDescribe) {
      // The order of the spreads matters: the describe's field name replaces the configured one.
      fields.push({ ...row, ...packageFields({ Field_Name__c: fldDescribe.name }), fldDescribe });
      continue;
    }
    const uses = `'${label}' Uses the field '${packageField(row, "Field_Name__c")}' which is not available to this user`;
    logger().error(
      `${isCondition ? "Major" : "Minor"} Error in Search: ${uses}${isCondition ? "; search skipped" : ""}.`,
    );
    // Also discards the fields collected so far, so the position of the condition among the rows
    // makes no difference.
    if (isCondition) return [];
  }
  return fields;
}

function findField(
  row: ConfigurationRow,
  target: Readonly<ObjectDescribe>,
  describes: Describes,
): DescribedField | undefined {
  const name = packageField(row, "Field_Name__c");
  const fieldOf = (object?: Readonly<ObjectDescribe>) => fieldNamed(object?.fields ?? [], name);
  // A row with a lookup field means a field of the related object. The target may have a field of
  // the same name, so it isn't asked.
  const own = packageField(row, "Lookup_Field_API_Name__c") ? undefined : fieldOf(target);
  return own ?? fieldOf(describes.get(packageField(row, "Object_Name2__c") ?? ""));
}
