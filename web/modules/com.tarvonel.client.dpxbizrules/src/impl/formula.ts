import { packageField } from "#lib/utils";
import { type Expression, parseExpression } from "#modules/com.tarvonel.client.runtime/src/jsee";
import type { RuleSet } from "./rules.ts";

const CLOCK = /^\$(F\.)?(NOW|TODAY)$/;

/** A field, and the formula that fills it. */
export class Formula {
  constructor(
    readonly field: string,
    readonly text: string,
  ) {}

  /** Whether it only completes its field's present value, for example by rounding a typed number. */
  get readsItself(): boolean {
    return this.#has((part) => "path" in part && part.path.at(-1) === this.field);
  }

  /** Whether it reads the clock, so that a second run would give a different time. */
  get readsClock(): boolean {
    return this.#has((part) => "name" in part && CLOCK.test(part.name));
  }

  #has(isWanted: (part: Expression) => boolean): boolean {
    const isIn = (part: Expression): boolean => isWanted(part) || ("operands" in part && part.operands.some(isIn));
    try {
      return isIn(parseExpression(this.text));
    } catch {
      return false; // an invalid formula never has a result
    }
  }
}

export function formulasIn(rules?: RuleSet): Formula[] {
  const steps = (rules?.rules ?? []).flatMap(({ ruleInfo }) => ruleInfo.bizRuleDetails);
  return steps
    .map((step) => new Formula(packageField(step, "Field_Name__c") ?? "", packageField(step, "Formula__c") ?? ""))
    .filter(({ field, text }) => field && text);
}
