import type { Row } from "../../tables.ts";
import { storedFileName } from "./stored-file-name.ts";

type Document = Pick<Row<"Product_Troubleshoot_Documents">, "Id" | "Name" | "Type">;

/** The path under which the device keeps a document of a product. */
export function productDocumentFile(document: Document): string {
  return `{TroubleshootDocumentDirectory}/${storedFileName(document.Id, nameWithEnding(document))}`;
}

/** Many documents are named by their title alone, but no device opens a file without an extension. */
export function nameWithEnding({ Name, Type }: Omit<Document, "Id">): string {
  const ending = `.${Type}`;
  return Type && !Name.toLowerCase().endsWith(ending.toLowerCase()) ? Name + ending : Name;
}
