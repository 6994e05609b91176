/** Which rules a page has, and which part of the page each of them is about. */
import { packageField } from "#lib/utils";
import type { FieldTypes, RuleSet, RuleSets } from "#modules/com.tarvonel.client.dpxbizrules/src/impl/rules";
import type {
  PageDescription,
  PageLayoutDocument,
  TransactionDescribe,
} from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import type { RuleEntry } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations/page-layout";
import { getIdForTable } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/object-maps";
import { withRepeatedRules } from "../checklists/repeated-questions.ts";
import { type Describes, objectNameIn } from "../layout-fields.ts";
import { parentFieldOf } from "../lines/parent-field.ts";

/** The types of all fields, for rules and formulas. */
export function fieldTypesOf(objects: Describes): FieldTypes {
  const described = Object.entries(objects) as [string, TransactionDescribe][];
  return Object.fromEntries(
    described.map(([objectName, { fields }]) => [
      objectName,
      Object.fromEntries(
        fields.map(({ name, dataType, type }) => [name, (dataType === "question" && type) || dataType || (type ?? "")]),
      ),
    ]),
  );
}

/** The rules of one kind, by the part of the page that they are about. */
export function ruleSets(layout: PageLayoutDocument, objects: Describes, isOfKind: (rule: RuleEntry) => boolean) {
  const { header, details } = layout.page;
  const sets: RuleSets & Record<"header", RuleSet> = {
    header: { key: "", id: packageField(header.headerLayout, "Page_Layout_ID__c"), rules: [] },
  };
  const hasObjects = Boolean(getIdForTable(objectNameIn(header.headerLayout))); // on a device, where each object has a table
  for (const section of details) {
    const { dtlLayoutId, DetailLayout } = section;
    const id = packageField(DetailLayout, "Page_Layout_ID__c")!;
    const isGone = hasObjects && !getIdForTable(objectNameIn(DetailLayout)); // the office may have hidden it later
    const isHidden = isGone || parentFieldOf(section, layout, objects)?.isMissing; // a sum without the lines would be 0
    sets[id] = { key: dtlLayoutId, id, name: packageField(DetailLayout, "Name__c"), isHidden, rules: [] };
  }
  for (const rule of rulesIn(layout.page, isOfKind)) (sets[rule.aliasName ?? ""] ?? sets.header).rules.push(rule);
  return sets;
}

export function rulesIn(page: PageDescription, isOfKind: (rule: RuleEntry) => boolean): RuleEntry[] {
  return withRepeatedRules(page).filter(isOfKind);
}

/** The names of all fields that conditions and formulas may read. Every word of a formula counts as one. */
export function fieldsIn(sets: RuleSets): Set<string> {
  const conditions = Object.values(sets).flatMap(({ rules }) =>
    rules.flatMap(({ ruleInfo }) => ruleInfo.bizRuleDetails),
  );
  const names = conditions.flatMap((each) => [
    packageField(each, "Field_Name__c"),
    packageField(each, "Operand__c"),
    ...(packageField(each, "Formula__c")?.match(/\w+/g) ?? []),
  ]);
  return new Set(names.map(String));
}

/** A rule may be a business rule and a formula at once. */
export function isBusinessRule(rule: RuleEntry): boolean {
  return !hasFormulaType(rule) || firstStepOf(rule) === "Business_Rule";
}

export function isFormula(rule: RuleEntry): boolean {
  return hasFormulaType(rule) || firstStepOf(rule) === "Field_Update_Rule";
}

function hasFormulaType({ ruleInfo }: RuleEntry): boolean {
  return packageField(ruleInfo.bizRule, "Rule_Type__c") === "Field Update Rule";
}

function firstStepOf({ ruleInfo }: RuleEntry): string | null | undefined {
  return packageField(ruleInfo.bizRuleDetails[0], "Expression_Type__c");
}
