/** Fields whose choices depend on the value of another one. */
import type { Values } from "#modules/com.tarvonel.client.asterwell.offline.model/src/requests";
import type {
  Choice,
  TransactionField,
} from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations/describes/transaction-describe";

/** The choices that a field offers with the record's current values. */
export function choicesFor(field: TransactionField, record: Values, fields: readonly TransactionField[]): Choice[] {
  const controlling = fields.find(({ name }) => field.dependentPicklist && name === field.controllerName);
  if (!controlling) return field.picklistValues;
  const value = String(record[controlling.name] || (controlling.type === "boolean" ? "false" : ""));
  const { dependendPicklist = [] } = controlling.picklistValues.find((choice) => choice.value === value) ?? {};
  const positions = dependendPicklist.find(({ fieldAPIName }) => fieldAPIName === field.name)?.value.split(";") ?? [];
  return positions.flatMap((position) => field.picklistValues[Number(position)] ?? []);
}

/**
 * The fields that an edit clears. If it replaces another choice, all fields that depend on it are cleared, directly or
 * indirectly. If nothing was chosen before, values that are still offered stay, so that clearing a field by mistake and
 * choosing again loses nothing else.
 */
export function clearedBy(edit: Values, record: Values, fields: readonly TransactionField[]): Values {
  const cleared: Values = {};
  for (const name of Object.keys(edit).filter((name) => edit[name] !== "")) {
    const hadChoice = (record[name] ?? "") !== "";
    for (const field of dependentsOf(name, fields)) {
      const choices = choicesFor(field, { ...record, ...edit, ...cleared }, fields);
      const chosen =
        field.type === "multipicklist" ? String(record[field.name] ?? "").split(";") : [record[field.name]];
      const isOffered = chosen.every((each) => choices.some(({ value }) => value === each));
      if (hadChoice || !isOffered) cleared[field.name] = "";
    }
  }
  return cleared;
}

function dependentsOf(name: string, fields: readonly TransactionField[]): TransactionField[] {
  const dependents = fields.filter(
    ({ dependentPicklist, controllerName }) => dependentPicklist && controllerName === name,
  );
  return dependents.flatMap((field) => [field, ...dependentsOf(field.name, fields)]);
}
