import type { Rows } from "#org/configuration/row";
import { findObject } from "#org/crm/objects";
import { readData } from "#org/data-files";

/** The fields of one object that a document shows. The first detail is the document's own record. */
interface Detail {
  alias: string;
  object: string;
  /** The field that refers to the document's record. */
  belongsBy?: string;
  only?: string;
  fields: string[];
}

const documents = readData<Record<string, Record<string, Detail>>>("configuration/documents");

export function documentDetails(template = ""): (Detail & { id: string })[] {
  return Object.entries(documents[template] ?? {}).map(([id, detail]) => ({ ...detail, id }));
}

export function documentRows(): Rows<"SFDocTemplate"> {
  return Object.keys(documents).map((Id) => ({ Id }));
}

export function documentDetailRows(): Rows<"SFDocTemplateDetail"> {
  return Object.keys(documents).flatMap((template) =>
    documentDetails(template).map(({ id, alias, object, belongsBy, fields }) => ({
      Id: id,
      doc_template: template,
      alias,
      type: belongsBy ? "Detail_Object" : "Header_Object",
      object_name: object,
      header_ref_fld: belongsBy ?? "Id",
      fields: JSON.stringify({ Metadata: fields.map((field) => fieldOf(object, field)) }),
    })),
  );
}

/** "Name", or "ZAVAZ__Company__c.Name" for the name of the record that the field refers to. */
function fieldOf(object: string, path: string) {
  const [name = "", otherName] = path.split(".");
  const field = findObject(object)!.field(name)!;
  const plain = { OBJ: object, FN: name, TYP: field.type };
  if (!otherName) return plain;
  const other = findObject(field.referenceTo.at(-1)!)!;
  const RTYP = other.field(otherName)!.type;
  return { ...plain, RLN: field.relationshipName, ROBJ: other.name, RFN: otherName, RTYP };
}
