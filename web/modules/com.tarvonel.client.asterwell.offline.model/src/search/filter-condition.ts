import type { Sql } from "#lib/utils/sql-literal";
import { not } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations/lookup/criteria/sql";
import { mappedReference } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/mapping/mapping-words";
import { getNameField } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/object-maps";
import { sqlName } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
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
 * A filter as an SQL condition on a record; empty if everything passes. References are compared by the name of the referenced
 * record, which is empty if there is none. Fields that the device doesn't have are ignored.
 */
export function filterCondition({ children = [], operator }: FilterExpression, fields: FilterFields): Sql {
  const word = operator === "Or" || operator === "Not Or" ? "OR" : "AND";
  return children
    .map((child) => conditionOf(child, fields))
    .filter(Boolean)
    .join(` ${word} `);
}

function conditionOf(child: FilterExpression, fields: FilterFields): Sql {
  if (child.exprType === "expression") return comparison(child, fields);
  const inner = filterCondition(child, fields);
  if (!inner) return "";
  return child.operator?.startsWith("Not") ? not(`(${inner})`) : `(${inner})`;
}

function comparison({ field = "", condition, value }: FilterExpression, fields: FilterFields): Sql {
  const known = fields.get(field.toLowerCase());
  if (!known) return "";
  const person = known.object && mappedReference(String(value).toUpperCase());
  if (person) return compare(condition, sqlName(field), person.key);
  const column = known.object ? nameBehind(sqlName(field), known.object) : sqlName(field);
  return compareByType(known.type, condition, column, String(value ?? ""));
}

/**
 * The name of a referenced record. If the device doesn't have the record, it often still knows the name; otherwise the id is
 * used. The inner columns are renamed, so that `reference` always means a column of the outer record.
 */
function nameBehind(reference: string, object: string): Sql {
  const names = [object, "SFRecordName"].map((table) => {
    const named = `SELECT Id AS knownId, ${sqlName(getNameField(table))} AS knownName FROM ${sqlName(table)}`;
    return `(SELECT NULLIF(knownName, '') FROM (${named}) WHERE knownId = ${reference})`;
  });
  return `COALESCE(${names}, ${reference})`;
}
