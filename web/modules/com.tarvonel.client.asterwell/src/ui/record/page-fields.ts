/** Chooses the fields of a record's page, and their order. */
import type { PriorityField } from "#modules/com.tarvonel.client.asterwell.offline.model/src/configuration/explorer-configuration";
import { ORGS_OWN_FIELDS } from "#modules/com.tarvonel.client.asterwell.offline.model/src/records";
import type { TransactionField } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations/describes/transaction-describe";

export interface PageField {
  describe: TransactionField;
  readOnly: boolean;
  required: boolean;
}

/** The fields that the office has listed, in its order. Without a list, all fields, sorted by label. */
export function pageFields(
  described: readonly TransactionField[],
  listed: readonly PriorityField[] = [],
  isReadOnly = false,
): PageField[] {
  const fields = described
    .filter(({ name, type }) => type !== "id" && !ORGS_OWN_FIELDS.includes(name))
    .toSorted((a, b) => labelOf(a).localeCompare(labelOf(b)));
  const shown = listed.length === 0 ? fields : inOrder(fields, listed);
  return shown.map((describe) => {
    const readOnly = isReadOnly || !describe.updateable || !describe["createable"];
    const isListedAsRequired = listed.some(({ name, required }) => required && name === describe.name);
    return { describe, readOnly, required: !readOnly && (isListedAsRequired || isRequiredByOrg(describe)) };
  });
}

/**
 * Sorts by priority, starting with 1. If several fields have the same priority, the last one counts. Priorities greater than
 * the length of the list are ignored.
 */
function inOrder(fields: TransactionField[], listed: readonly PriorityField[]): TransactionField[] {
  return listed.flatMap((_, index) => {
    const names = listed.filter(({ priority }) => priority === index + 1).map(({ name }) => name);
    return fields.findLast(({ name }) => names.includes(name)) ?? [];
  });
}

function labelOf({ label, name }: TransactionField): string {
  return (label ?? name).toLowerCase();
}

function isRequiredByOrg({ nillable, type, ...describe }: TransactionField): boolean {
  return nillable === false && type !== "boolean" && !describe["autoNumber"];
}
