/*
 * Handles the fields of a page that refer to other records. One part compares the objects they
 * refer to with those described in the device's database and makes the rest read-only; the other
 * lists, for the header and each line section, which column to show for a reference.
 */
import { packageField, setPackageField } from "#lib/utils";
import { sql } from "#lib/utils/sql";
import type { Row } from "../../tables.ts";
import type { DisplayFields } from "../../utils/data/reading/record-query.ts";
import type { LayoutRecord, LookupDisplayFields, PageDescription } from "../page-layout.ts";
import { readOrRetry } from "../query.ts";
import { fieldsIn } from "./sections.ts";

/** Locks the fields that refer to objects unknown to the device. */
export async function lockUnknownReferences({ header, details }: PageDescription): Promise<void> {
  // Questions of a checklist stay as they are, even if their data type is a reference.
  const references = [...fieldsIn(header.sections), ...fieldsIn(details)].filter(
    (field) => isReference(field) && packageField(field, "Detail_Type__c") !== "Question",
  );
  if (references.length === 0) return;
  const names = [...new Set(references.map(referredObject))];
  const query = sql`SELECT object_name FROM SFObjectDescribe WHERE object_name IN (${names})`;
  const rows = await readOrRetry<Row<"SFObjectDescribe">>({ query });
  const known = new Set(rows.map(({ object_name }) => object_name));
  // This only adds locks: a field that the configuration has made read-only stays so even if its
  // object is known.
  for (const field of references) if (!known.has(referredObject(field))) setPackageField(field, "Readonly__c", true);
}

export function lookupDisplayFields({ header, details }: PageDescription): LookupDisplayFields {
  return {
    head: displayFields(fieldsIn(header.sections)),
    details: Object.fromEntries(
      details.map((section) => [section.DetailLayout.Id ?? section.dtlLayoutId, displayFields(fieldsIn([section]))]),
    ),
  };
}

/** Leaves out questions, which aren't fields of the record. */
function displayFields(fields: LayoutRecord[]): DisplayFields {
  return Object.fromEntries(
    fields.flatMap((field) => {
      const name = packageField(field, "Field_API_Name__c");
      const column = packageField(packageField(field, "Named_Search__r"), "Default_Lookup_Column__c");
      // A reference without a default column stays in the result with an empty text, while other
      // types of field are left out. If a name occurs twice, the last field counts.
      return name && isReference(field) ? [[name, column ?? ""]] : [];
    }),
  );
}

function isReference(field: LayoutRecord): boolean {
  return packageField(field, "DataType__c") === "reference";
}

/**
 * Gives an empty text instead of null, so that the result can go straight into lists of object
 * names.
 */
export function referredObject(field: LayoutRecord): string {
  return packageField(field, "Related_Object_Name__c") ?? "";
}
