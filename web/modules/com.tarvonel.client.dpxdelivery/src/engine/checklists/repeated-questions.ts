import { packageField, packageName } from "#lib/utils";
import type {
  HeaderDescription,
  PageDescription,
  RuleEntry,
} from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations/page-layout";
import { questionIn } from "./questions.ts";

/** One round of the same questions: each question's name and section in this round, by its name in the first one. */
type Time = Map<string, { name: string; section: string | null }>;

/**
 * A checklist may ask the same questions in several sections, such as one for each floor. Its page holds their rules and
 * formulas once, since it is stored with each checklist. This repeats them for the other sections.
 */
export function withRepeatedRules({ header, businessRules }: PageDescription): RuleEntry[] {
  const rules = businessRules ?? [];
  const [first, ...later] = rules.length > 0 ? timesAsked(header) : [];
  if (!first || later.length === 0) return rules;
  return rules.flatMap((rule) => {
    const again = later.flatMap((time) => ruleAt(time, rule));
    return again.length > 0 ? [...ruleAt(first, rule), ...again] : rule;
  });
}

function timesAsked({ sections }: HeaderDescription): Time[] {
  const times: Time[] = [];
  const asked = new Map<string, string[]>();
  for (const { sectionDetail, fields } of sections ?? []) {
    for (const field of fields ?? []) {
      const [id, name] = [packageField(field.fieldDetail, "Question__c"), questionIn(field)?.name];
      const names = asked.get(id ?? "") ?? [];
      if (!id || !name || names.includes(name)) continue;
      asked.set(id, [...names, name]);
      times[names.length] ??= new Map();
      times[names.length]!.set(names[0] ?? name, { name, section: packageField(sectionDetail, "Title__c") ?? null });
    }
  }
  return times;
}

/**
 * Rewrites a rule for the questions of one round, and adds their section to its message. Returns nothing if the rule concerns
 * none of them.
 */
function ruleAt(time: Time, rule: RuleEntry): RuleEntry[] {
  const askedBy = (condition: object) => time.get(packageField(condition, "Field_Name__c") ?? "");
  const isConcerned = (condition: object) => !packageField(condition, "Formula__c") || askedBy(condition);
  const conditions = rule.ruleInfo.bizRuleDetails.filter(isConcerned);
  const place = conditions.map(askedBy).find(Boolean);
  if (!place) return [];
  const nameOf = (name: string) => time.get(name)?.name ?? name;
  const bizRuleDetails = conditions.map((condition) => ({
    ...condition,
    [packageName("Field_Name__c")]: nameOf(packageField(condition, "Field_Name__c") ?? ""),
    [packageName("Formula__c")]: packageField(condition, "Formula__c")?.replace(/\w+/g, nameOf),
    ...(packageField(condition, "Parameter_Type__c") === "Field Value" && {
      [packageName("Operand__c")]: nameOf(packageField(condition, "Operand__c") ?? ""),
    }),
  }));
  const message = rule.message?.replace(/(?<={{).*?(?=}})/g, nameOf);
  const told = place.section && message ? `${place.section}: ${message}` : message;
  return [{ ...rule, message: told, ruleInfo: { ...rule.ruleInfo, bizRuleDetails } }];
}
