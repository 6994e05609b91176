import type { SpecialField, TemplateField } from "../dpxopdocdeliveryoperations/requests.ts";
import { relatedField, type SortCriterion } from "./sort-records.ts";

/** What to read for the records that a template refers to by one alias. */
export interface AliasPlan {
  columns: string[];
  references: Reference[];
  /** Fields with dates or times: "Name", or "Relation.Name" for a field of a related record. */
  times: Pick<SpecialField, "Key" | "Info">[];
}

export interface Reference {
  /** The field with the related record's id. */
  field: string;
  /** The member in which the related record is stored. */
  member: string;
  table: string;
  columns: string[];
  /** The related record's own references. */
  references: Reference[];
}

/**
 * Groups a template's fields by the records that they belong to. Adds the fields by which records are sorted, even if
 * the template doesn't show them.
 */
export function planAlias(fields: readonly TemplateField[], criteria: readonly SortCriterion[]): AliasPlan {
  const columns = new Set(fields.flatMap(({ FN }) => FN ?? []));
  const references: Reference[] = [];
  const times = new Map<string, SpecialField["Info"]>();
  for (const { FN, TYP, RLN, ROBJ, RFN, RTYP, RLN2, ROBJ2, RFN2 } of fields) {
    if (!FN) continue;
    if (isTime(TYP)) times.set(FN, TYP);
    if (TYP !== "reference" || !RLN || !ROBJ || !RFN) continue;
    const related = findOrAdd(references, { field: FN, member: RLN, table: ROBJ }, RFN);
    if (isTime(RTYP)) times.set(`${RLN}.${RFN}`, RTYP);
    if (RTYP !== "reference" || !RLN2 || !ROBJ2 || !RFN2) continue;
    findOrAdd(related.references, { field: RFN, member: RLN2, table: ROBJ2 }, RFN2);
  }
  for (const criterion of criteria) {
    const [relation, field] = relatedField(criterion) ?? [];
    if (field) references.find(({ member }) => member === relation)?.columns.push(field);
  }
  return { columns: [...columns, "Id"], references, times: [...times].map(([Key, Info]) => ({ Key, Info })) };
}

function isTime(type?: string): type is SpecialField["Info"] {
  return type === "date" || type === "datetime";
}

function findOrAdd(
  references: Reference[],
  place: Pick<Reference, "field" | "member" | "table">,
  column: string,
): Reference {
  const known = references.find(({ field, member }) => field === place.field && member === place.member);
  const reference = known ?? { ...place, columns: ["Id"], references: [] };
  if (!known) references.push(reference);
  if (!reference.columns.includes(column)) reference.columns.push(column);
  return reference;
}
