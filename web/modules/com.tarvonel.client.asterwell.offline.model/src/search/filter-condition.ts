import { joined, type Sql, sql, sqlName } from "#lib/utils/sql";
import { not } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations/lookup/criteria/sql";
import { mappedReference } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/mapping/mapping-words";
import { getNameField } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/object-maps";
import type { FilterExpression } from "../configuration/explorer-configuration.ts";
import { compare } from "./comparison.ts";
import { compareByType } from "./time-comparison.ts";

/** The fields of a record, by name in lower case. */
export type FilterFields = ReadonlyMap<string, FilterField>;

interface FilterField {
  type: string;
  /** For a reference: the object it refers to. */
  object?: string;
}

/**
 * A filter as an SQL condition on a record; undefined if everything passes. References are compared by the name of the
 * referenced record, which is empty if there is none. Fields that the device doesn't have are ignored.
 */
export function filterCondition({ children = [], operator }: FilterExpression, fields: FilterFields): Sql | undefined {
  const conditions = children.flatMap((child) => conditionOf(child, fields) ?? []);
  if (conditions.length === 0) return undefined;
  return joined(conditions, operator === "Or" || operator === "Not Or" ? " OR " : " AND ");
}

function conditionOf(child: FilterExpression, fields: FilterFields): Sql | undefined {
  if (child.exprType === "expression") return comparison(child, fields);
  const inner = filterCondition(child, fields);
  if (!inner) return undefined;
  return child.operator?.startsWith("Not") ? not(sql`(${inner})`) : sql`(${inner})`;
}

function comparison({ field = "", condition, value }: FilterExpression, fields: FilterFields): Sql | undefined {
  const known = fields.get(field.toLowerCase());
  if (!known) return undefined;
  const person = known.object && mappedReference(String(value).toUpperCase());
  if (person) return compare(condition, sqlName(field), person.key);
  const column = known.object ? nameBehind(sqlName(field), known.object) : sqlName(field);
  return compareByType(known.type, condition, column, String(value ?? ""));
}

/**
 * The name of a referenced record. If the device doesn't have the record, it often still knows the name; otherwise the id is
 * used. The inner columns are renamed, so that `reference` always means a column of the outer record.
 */
function nameBehind(reference: Sql, object: string): Sql {
  const names = [object, "SFRecordName"].map((table) => {
    const named = sql`SELECT Id AS knownId, ${sqlName(getNameField(table))} AS knownName FROM ${sqlName(table)}`;
    return sql`(SELECT NULLIF(knownName, '') FROM (${named}) WHERE knownId = ${reference})`;
  });
  return sql`COALESCE(${names}, ${reference})`;
}
