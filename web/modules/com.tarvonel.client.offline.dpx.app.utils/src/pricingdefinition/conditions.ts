import { packageField } from "#lib/utils";
import type { PricingEntry } from "./pricing-definition.ts";
import { select } from "./read.ts";
import { selections } from "./selections.ts";

declare module "#lib/utils" {
  interface PackageFields {
    Advance_Expression__c: string | null;
    Expression_Rule__c: string;
  }
}

/** The conditions of a contract's rules, each group under the expression that joins them. Nothing where none is named. */
export async function readConditions(expressions: string[]): Promise<PricingEntry[]> {
  if (expressions.length === 0) return [];
  const named = [...new Set(expressions)];
  // a rule may name the expression by the short form of its id, with which the long one begins
  const beginsWithOne = (column: string) => `(${named.map(() => `instr(${column}, ?) = 1`).join(" OR ")})`;
  const [found, conditions] = await Promise.all([
    select(selections.expression, beginsWithOne("Id"), named),
    select(selections.condition, beginsWithOne("ZAVAZ__Expression_Rule__c"), named),
  ]);
  const ruleOf = (condition: object) => packageField(condition, "Expression_Rule__c")!;
  const groups = [...new Set(conditions.map(ruleOf))].flatMap((key) => {
    const expression = found.find(({ Id }) => Id === key);
    if (!expression) return [];
    const value = packageField(expression, "Advance_Expression__c") ?? "";
    return [{ key, value, data: conditions.filter((condition) => ruleOf(condition) === key) }];
  });
  return [{ key: "RULES", valueMap: groups }];
}
