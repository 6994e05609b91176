/** Fields whose choices depend on the value of another one. */
import type { Values } from "#modules/com.tarvonel.client.asterwell.offline.model/src/requests";
import type {
  Choice,
  TransactionField,
} from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations/transaction-describe";

/** What can be chosen in a field as the record is now. */
export function choicesFor(field: TransactionField, record: Values, fields: readonly TransactionField[]): Choice[] {
  const controlling = fields.find(({ name }) => field.dependentPicklist && name === field.controllerName);
  if (!controlling) return field.picklistValues;
  const value = String(record[controlling.name] || (controlling.type === "boolean" ? "false" : ""));
  const { dependendPicklist = [] } = controlling.picklistValues.find((choice) => choice.value === value) ?? {};
  const positions = dependendPicklist.find(({ fieldAPIName }) => fieldAPIName === field.name)?.value.split(";") ?? [];
  return positions.flatMap((position) => field.picklistValues[Number(position)] ?? []);
}

/** All fields whose choices change with that of another one, however far away. */
export function dependentsOf(name: string, fields: readonly TransactionField[]): string[] {
  const dependents = fields.filter(
    ({ dependentPicklist, controllerName }) => dependentPicklist && controllerName === name,
  );
  return dependents.flatMap((field) => [field.name, ...dependentsOf(field.name, fields)]);
}
