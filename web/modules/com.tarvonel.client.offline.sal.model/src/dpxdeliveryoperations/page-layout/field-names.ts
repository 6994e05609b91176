import { packageField, setPackageField } from "#lib/utils";
import { type DescribedField, fieldNamed, shareFields } from "../../utils/meta-data/describes.ts";
import type { PageDescription } from "../page-layout.ts";
import { fieldsIn } from "./sections.ts";

/** Spells the names of a page's fields as their object does: configurations may differ in letter case. */
export async function spellFieldNames({ header, details }: PageDescription): Promise<void> {
  await Promise.all([
    spell(header.headerLayout, header.sections),
    ...details.map((section) => spell(section.DetailLayout, [section])),
  ]);
}

/** The fields of all objects on a page. */
export function fieldsOnPage({ header, details }: PageDescription): Promise<DescribedField[]> {
  const layouts = [header.headerLayout, ...details.map(({ DetailLayout }) => DetailLayout)];
  return fieldsOfObjects(layouts.map((layout) => packageField(layout, "Object_Name__c") ?? ""));
}

export async function fieldsOfObjects(objectNames: readonly string[]): Promise<DescribedField[]> {
  return (await Promise.all([...new Set(objectNames)].map(shareFields))).flat();
}

/** Returns a field's name as its object spells it. */
export function spelled<Name extends string | null>(name: Name, fields: readonly DescribedField[]): Name | string {
  return fields.some((field) => field.name === name) ? name : (fieldNamed(fields, name)?.name ?? name);
}

async function spell(layout: object, sections: Parameters<typeof fieldsIn>[0]): Promise<void> {
  const known = await shareFields(packageField(layout, "Object_Name__c") ?? "");
  for (const field of fieldsIn(sections)) {
    const name = fieldNamed(known, packageField(field, "Field_API_Name__c"))?.name;
    if (name) setPackageField(field, "Field_API_Name__c", name);
  }
}
