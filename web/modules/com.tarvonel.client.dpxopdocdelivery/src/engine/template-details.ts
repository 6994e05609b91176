/** The contents of a template: its aliases, their objects, and the fields that it reads of them. */
import { KLOR, packageField, packageName } from "#lib/utils";
import type {
  DocumentMetadata,
  TemplateDetail,
  TemplateField,
  TemplateFields,
} from "#modules/com.tarvonel.client.offline.sal.model/src/dpxopdocdeliveryoperations";
import { Constants } from "../constants.ts";
import type { JSExpressionEngine } from "./js-expression-engine.ts";

declare module "#lib/utils" {
  interface PackageFields {
    Alias__c: string;
    Fields__c: string | null;
    Type__c: string;
    /** The images of a template as JSON: a list of objects with `DeveloperName` and `Id`. */
    Media_Resources__c: string | null;
  }
}

/** An alias of a template. */
export interface AliasDetail {
  alias: string;
  objectName: string;
  /** Whether the alias is one record rather than a list. */
  isHeader: boolean;
  /** Fields that reach furthest into related records come first. */
  fields: TemplateField[];
}

export function detailsOf({ AllObjectInfo: details = [] }: Partial<DocumentMetadata>): AliasDetail[] {
  const found = details.filter((detail) => packageField(detail, "Fields__c")).map(readDetail);
  return [...new Map(found.map((detail) => [detail.alias, detail])).values()];
}

/** The records that a template names, but that nobody has chosen for it. The customer would sign empty places. */
export function aliasesWithoutData(markup: string, jsee: JSExpressionEngine): string[] {
  const named = markup.replace(/<!--.*?-->/gs, "").matchAll(/\$D\.([\p{L}_$][\p{L}\d_$]*)/gu);
  return [...named].flatMap(([, alias]) => (jsee.__hasData(alias!) ? [] : alias!));
}

/** The names of all objects that any field belongs to, without duplicates. */
export function objectsIn(details: readonly AliasDetail[]): string[] {
  const names = details.flatMap(({ fields }) => fields.flatMap(({ ROBJ2, ROBJ, OBJ }) => [ROBJ2, ROBJ, OBJ]));
  return [...new Set(names.filter((name): name is string => Boolean(name)))];
}

/** The ids of images, by the names that the template uses for them. */
export function imageIdsOf(metadata: object): Record<string, string> {
  const { TemplateRecord: [template] = [] } = metadata as { TemplateRecord?: object[] };
  const images = packageField(template, "Media_Resources__c");
  const list = images ? KLOR.toObject<{ DeveloperName: string; Id: string }[]>(images) : [];
  return Object.fromEntries(list.map(({ DeveloperName, Id }) => [DeveloperName, Id]));
}

/** The alias under which a template reads its checklists. Nobody has chosen any if it is "CHECKLIST". */
export function checklistAlias({ AllObjectInfo: details = [] }: Partial<DocumentMetadata>): string {
  const isChecklist = (detail: TemplateDetail) =>
    packageField(detail, "Type__c") === Constants.TYPE_DETAIL &&
    packageField(detail, "Object_Name__c") === packageName("Checklist__c");
  return packageField(details.findLast(isChecklist), "Alias__c") || "CHECKLIST";
}

function readDetail(detail: TemplateDetail): AliasDetail {
  const fields = KLOR.toObject<TemplateFields>(packageField(detail, "Fields__c")).Metadata ?? [];
  return {
    alias: packageField(detail, "Alias__c") ?? "",
    objectName: packageField(detail, "Object_Name__c") ?? "",
    isHeader: packageField(detail, "Type__c") === Constants.TYPE_HEADER,
    fields: [2, 1, 0].flatMap((level) => fields.filter((field) => levelOf(field) === level)),
  };
}

/** How many references there are between the alias's object and the field. */
function levelOf({ OBJ, ROBJ, ROBJ2 }: TemplateField): number {
  return [OBJ, ROBJ, ROBJ2].findLastIndex(Boolean);
}
