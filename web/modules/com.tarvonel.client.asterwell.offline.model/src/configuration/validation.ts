/** Checks a record against the rules that the office has set up for its object. */
import { packageFields } from "#lib/utils";
import { BusinessRuleValidator } from "#modules/com.tarvonel.client.dpxbizrules/src/impl/business-rule-validator";
import type { Verdicts } from "#modules/com.tarvonel.client.dpxbizrules/src/impl/rules";
import type { RuleEntry } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations/page-layout";
import { shareDescribe } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/describes";
import { getNameField } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/object-maps";
import { selectFrom } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { readRows } from "../read-rows.ts";
import type { PageFieldInfo, SaveQuestion, ValidationRule, Values } from "../requests.ts";

type Question = Pick<SaveQuestion, "objectName" | "meta" | "record" | "dataValidationRules">;

/** A rule describes what is wrong. It compares references by the names of the records that they refer to. */
export async function checkRules({ objectName, meta, record, dataValidationRules }: Question): Promise<Verdicts> {
  if (!dataValidationRules?.length) return { errors: [], warnings: [] };
  const names = await namesOfReferences(meta, record, dataValidationRules);
  const { recordTypeInfos } = await shareDescribe(objectName);
  // a stand-alone explorer knows record types only from the describe until a record uses them, so their names stand in
  const recordTypes = recordTypeInfos.map((type) => ({ ...type, fixedName: type.fixedName ?? type.name }));
  const types = Object.fromEntries(meta.map(({ name, type }) => [name, type ?? "string"]));
  // the device keeps columns of fields that the office has since hidden, and nobody here could fill those
  const shown = Object.entries({ ...record, ...names }).filter(([name]) => Object.hasOwn(types, name));
  return BusinessRuleValidator.create().evaluateBusinessRules({
    rules: { header: { rules: dataValidationRules.map(ruleEntry) } },
    data: Object.fromEntries(shown),
    fields: { [objectName]: types },
    recordTypeMaps: { [objectName]: recordTypes },
  });
}

function ruleEntry({ header, details }: ValidationRule, sequence: number): RuleEntry {
  const bizRule = packageFields({
    Source_Object_Name__c: header.objectName,
    Advance_Expression__c: header.advExpr ?? "",
    Message_Type__c: header.messageType,
  });
  const bizRuleDetails = details.map(({ field, operator, value, parameterType }) =>
    packageFields({
      Field_Name__c: field,
      Operator__c: operator,
      Operand__c: value,
      Parameter_Type__c: parameterType as "Value",
    }),
  );
  return { aliasName: null, sequence, message: header.errorMessage, ruleInfo: { bizRule, bizRuleDetails } };
}

/**
 * The names of referenced records, by field. Fields with the same value all get the name, since a rule may compare two of them.
 * If the name is unknown, the id is used.
 */
async function namesOfReferences(meta: PageFieldInfo[], record: Values, rules: ValidationRule[]): Promise<Values> {
  const compared = new Set(
    rules.flatMap(({ details }) => details.flatMap(({ fieldType, field }) => (fieldType === "REFERENCE" ? field : []))),
  );
  const tellsValues = rules.some(({ header }) => header.errorMessage?.includes("{{"));
  const references = meta.filter(
    ({ name, type }) => record[name] && (compared.has(name) || (tellsValues && type === "reference")),
  );
  const found = references.map(async (field) => [record[field.name], await nameOf(field, record)] as const);
  const names = new Map(await Promise.all(found));
  return Object.fromEntries(
    Object.entries(record).flatMap(([field, id]) => (names.has(id) ? [[field, names.get(id)]] : [])),
  );
}

/** The device knows the names of some records that it doesn't have. */
async function nameOf({ name, referenceTo }: PageFieldInfo, record: Values): Promise<Values[string]> {
  const [id, [objectName = ""] = []] = [record[name], referenceTo ?? undefined];
  for (const table of [objectName, "SFRecordName"]) {
    const [referred] = await readRows(selectFrom<string>(table, { Id: id }));
    const known = referred?.[getNameField(table)];
    if (known) return known;
  }
  return id;
}
