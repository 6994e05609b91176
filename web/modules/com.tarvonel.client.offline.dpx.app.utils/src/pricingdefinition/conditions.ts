import { packageField, packageName, setPackageField } from "#lib/utils";
import { joined, sql } from "#lib/utils/sql";
import { fieldNamed, shareFields } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/describes";
import type { PricingEntry } from "./pricing-definition.ts";
import { orgName, orgSql, read, select } from "./read.ts";
import { selections } from "./selections.ts";

declare module "#lib/utils" {
  interface PackageFields {
    Advance_Expression__c: string | null;
    Expression_Rule__c: string;
  }
}

/**
 * The conditions of a contract's rules, each group under the expression that joins them. Empty if no rule names an expression.
 */
export async function readConditions(expressions: string[]): Promise<PricingEntry[]> {
  if (expressions.length === 0) return [];
  const named = [...new Set(expressions)];
  // a rule may name the expression by the short form of its id, which is the beginning of the long one
  const beginsWithOne = (column: string) => {
    const begins = named.map((id) => sql`instr(${orgName(column)}, ${id}) = 1`);
    return sql`(${joined(begins, " OR ")})`;
  };
  const [found, conditions] = await Promise.all([
    select(selections.expression, beginsWithOne("Id")),
    select(selections.condition, beginsWithOne("ZAVAZ__Expression_Rule__c")),
  ]);
  const fields = await shareFields(packageName("Service_Order__c"));
  for (const condition of conditions) {
    // the office may have changed the capitals in the field's name since
    const field = fieldNamed(fields, packageField(condition, "Field_Name__c"));
    if (field) setPackageField(condition, "Field_Name__c", field.name);
  }
  const ruleOf = (condition: object) => packageField(condition, "Expression_Rule__c")!;
  const groups = [...new Set(conditions.map(ruleOf))].flatMap((key) => {
    const expression = found.find(({ Id }) => Id === key);
    if (!expression) return [];
    const value = packageField(expression, "Advance_Expression__c") ?? "";
    return [{ key, value, data: conditions.filter((condition) => ruleOf(condition) === key) }];
  });
  return [{ key: "RULES", valueMap: groups }];
}

/**
 * Returns the rules, or none if the office hides which of them have conditions: a discount for a few customers mustn't apply to
 * all. If the office has no conditions of prices at all, every rule counts.
 */
export async function withKnownConditions<Rule extends object>(rules: Rule[]): Promise<Rule[]> {
  const isHidden = rules.some((rule) => packageField(rule, "Named_Expression__c") === undefined);
  return isHidden && (await hasConditions()) ? [] : rules;
}

/** The same tables also contain searches. An expression that belongs to a search names its module. */
async function hasConditions(): Promise<boolean> {
  const found = await read(
    orgSql`SELECT 1 FROM ZAVAZ__Tarvonel_Config_Data__c AS condition JOIN ZAVAZ__Tarvonel_Processes__c AS expression
      ON expression.Id = condition.ZAVAZ__Expression_Rule__c
      WHERE ifnull(expression.ZAVAZ__Module__c, '') = '' LIMIT 1`,
  );
  return found.length > 0;
}
