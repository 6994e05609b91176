import { packageField, setPackageField } from "#lib/utils";
import { shareFields } from "../../utils/meta-data/describes.ts";
import type { PageDescription } from "../page-layout.ts";
import { fieldsIn } from "./sections.ts";

/** Names the fields as their object does. Layouts may hold another letter case, as the org itself allows. */
export async function spellFieldNames({ header, details }: PageDescription): Promise<void> {
  await Promise.all([
    spell(header.headerLayout, header.sections),
    ...details.map((section) => spell(section.DetailLayout, [section])),
  ]);
}

async function spell(layout: object, sections: Parameters<typeof fieldsIn>[0]): Promise<void> {
  const known = await shareFields(packageField(layout, "Object_Name__c") ?? "");
  const names = new Map(known.map(({ name }) => [name.toLowerCase(), name]));
  for (const field of fieldsIn(sections)) {
    const name = names.get(packageField(field, "Field_API_Name__c")?.toLowerCase() ?? "");
    if (name) setPackageField(field, "Field_API_Name__c", name);
  }
}
