import { sqlName } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { compare } from "./comparison.ts";
import type { FilterExpression } from "./configuration.ts";

/** The fields of a record by their names in small letters. A reference field has the object that it leads to. */
export type FilterFields = ReadonlyMap<string, string | undefined>;

/**
 * What a filter asks of a record, as SQL; empty when it asks nothing. A reference is compared by the name of the record
 * that it leads to; one that leads nowhere has an empty name. A field that the device doesn't have asks nothing.
 */
export function filterCondition({ children = [], operator }: FilterExpression, fields: FilterFields): string {
  const word = operator === "Or" || operator === "Not Or" ? "OR" : "AND";
  return children
    .map((child) => conditionOf(child, fields))
    .filter(Boolean)
    .join(` ${word} `);
}

function conditionOf(child: FilterExpression, fields: FilterFields): string {
  if (child.exprType === "expression") return comparison(child, fields);
  const inner = filterCondition(child, fields);
  if (!inner) return "";
  return child.operator?.startsWith("Not") ? `NOT (${inner})` : `(${inner})`;
}

function comparison({ field = "", condition, value }: FilterExpression, fields: FilterFields): string {
  if (!fields.has(field.toLowerCase())) return "";
  const object = fields.get(field.toLowerCase());
  const compared = compare(condition, sqlName(object ? "Name" : field), value ?? "");
  if (!object || !compared) return compared;
  const isNone = `COALESCE(${sqlName(field)}, '') = '' AND ${compare(condition, "''", value ?? "")}`;
  return `(${sqlName(field)} IN (SELECT Id FROM ${sqlName(object)} WHERE ${compared}) OR ${isNone})`;
}
