import { BaseObject } from "#lib/api";
import { KLOR } from "#lib/utils";
import type { RuleEntry } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations/page-layout";
import type { TransactionRecord } from "#modules/com.tarvonel.client.offline.sal.model/src/impl/page-data";
import { RuleCheck } from "./rule-check.ts";
import type { Issue, RulesRequest, Verdicts } from "./rules.ts";

declare module "#lib/utils" {
  interface Classes {
    "com.tarvonel.client.dpxbizrules.impl.BusinessRuleValidator": typeof BusinessRuleValidator;
  }
}

type BrokenRule = RuleEntry & Pick<Issue, "line">;

/** Checks a record and its lines against rules. A rule describes a mistake, so it is broken when its conditions are met. */
export class BusinessRuleValidator extends BaseObject {
  /** Returns each message once, in the order of the rules. In each section, the check stops at the first line with an error. */
  evaluateBusinessRules({ rules, data, fields, recordTypeMaps, isLocked }: RulesRequest): Verdicts {
    const errors = new Map<string, BrokenRule>();
    const warnings = new Map<string, BrokenRule>();

    const check = (key: string, records: TransactionRecord[]) => {
      const section = Object.values(rules).find((each) => (each.key || "header") === key);
      const checks = (section?.rules ?? [])
        .map((rule) => new RuleCheck(rule, section?.name, fields, recordTypeMaps ?? {}))
        .filter(({ messageType }) => messageType);
      for (const [place, record] of records.entries()) {
        if (key !== "header" && isLocked?.(record)) continue;
        for (const each of checks) {
          const message = each.objectionTo(record);
          if (message === undefined) continue;
          const isError = each.messageType === "Error";
          const line = key === "header" ? undefined : { section: key, id: record.Id, place };
          report(isError ? errors : warnings, message, { ...each.rule, line });
          if (isError && key !== "header") return;
        }
      }
    };

    check("header", [data]);
    for (const [key, { lines }] of Object.entries(data.details ?? {})) check(key, lines);
    return { errors: issues(errors), warnings: issues(warnings) };
  }
}

/** If several rules have the same message, the last one counts. */
function report(issues: Map<string, BrokenRule>, message: string, rule: BrokenRule): void {
  issues.delete(message);
  issues.set(message, rule);
}

function issues(reported: Map<string, BrokenRule>): Issue[] {
  return [...reported]
    .map(([message, rule]) => ({ ...KLOR.cloneObject(rule), message }))
    .sort((a, b) => placeOf(a) - placeOf(b));
}

function placeOf({ sequence }: RuleEntry): number {
  return Number.parseInt(String(sequence), 10) || 0;
}

KLOR.Package("com.tarvonel.client.dpxbizrules.impl").Class("BusinessRuleValidator", BusinessRuleValidator);
