import type { Crm } from "#org/crm/crm";
import { objectOf } from "#org/crm/objects";
import type { CrmRecord } from "#org/crm/records";
import { wordsFor } from "#org/crm/words";

/** Whether a file is the text of a document template. */
export function isTemplateFile({ ParentId }: CrmRecord): boolean {
  return objectOf(String(ParentId))?.name === "ZAVAZ__Doc_Template__c";
}

/** What stands between tags, or in quotes in an expression; but not the names of signatures, by which programs find them. */
const TEXTS = /(?<=>)[^<>{}]+|(?<=[(,]')(?<!SIGNATURE\(')[^']+/g;

/** Translates a template into a person's language. */
export function templateInWords(template: Buffer, crm: Crm): Buffer {
  return Buffer.from(template.toString().replace(TEXTS, wordsFor(crm)));
}
