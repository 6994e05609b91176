import type { Sql } from "#lib/utils/sql-literal";
import { not } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations/lookup/criteria/sql";
import { mappedReference } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/mapping/mapping-words";
import { getNameField } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/object-maps";
import { sqlName } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import type { FilterExpression } from "../configuration/explorer-configuration.ts";
import { compare } from "./comparison.ts";
import { compareByType } from "./time-comparison.ts";

/** The fields of a record by their names in small letters. */
export type FilterFields = ReadonlyMap<string, FilterField>;

interface FilterField {
  type: string;
  /** What a reference leads to. */
  object?: string;
}

/**
 * What a filter asks of a record, as SQL; empty when it asks nothing. A reference is compared by the name of the record
 * that it leads to; one that leads nowhere has an empty name. A field that the device doesn't have asks nothing.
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
 * The record need not be on the device: often its name is known all the same, and else its id stands for it. The columns have
 * names that no record has, since the reference is the outer record's.
 */
function nameBehind(reference: string, object: string): Sql {
  const names = [object, "SFRecordName"].map((table) => {
    const named = `SELECT Id AS knownId, ${sqlName(getNameField(table))} AS knownName FROM ${sqlName(table)}`;
    return `(SELECT NULLIF(knownName, '') FROM (${named}) WHERE knownId = ${reference})`;
  });
  return `COALESCE(${names}, ${reference})`;
}
