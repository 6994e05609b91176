import { packageField, setPackageField } from "#lib/utils";
import { fieldNamed, shareFields } from "../../utils/meta-data/describes.ts";
import type { PageDescription } from "../page-layout.ts";
import { fieldsIn } from "./sections.ts";

/** Names the fields as their object does. */
export async function spellFieldNames({ header, details }: PageDescription): Promise<void> {
  await Promise.all([
    spell(header.headerLayout, header.sections),
    ...details.map((section) => spell(section.DetailLayout, [section])),
  ]);
}

async function spell(layout: object, sections: Parameters<typeof fieldsIn>[0]): Promise<void> {
  const known = await shareFields(packageField(layout, "Object_Name__c") ?? "");
  for (const field of fieldsIn(sections)) {
    const name = fieldNamed(known, packageField(field, "Field_API_Name__c"))?.name;
    if (name) setPackageField(field, "Field_API_Name__c", name);
  }
}
