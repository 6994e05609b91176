/*
 * Turns the stored rules of a process into the page's `businessRules`. Three queries run together
 * and are joined in memory: each use of a rule finds its rule, and the rule its conditions. The
 * columns then get the names that the checks expect, after field names in the conditions have been
 * spelled as the page's objects spell them.
 */
import { packageField, packageName } from "#lib/utils";
import { type Sql, sql } from "#lib/utils/sql";
import type { Row } from "../../tables.ts";
import type { DescribedField } from "../../utils/meta-data/describes.ts";
import type { PageDescription, RuleEntry } from "../page-layout.ts";
import { readOrRetry } from "../query.ts";
import { fieldsOnPage, spelled } from "./field-names.ts";
import type { SectionsByComponent } from "./sections.ts";

type Rule = Row<"SFBusinessRule">;
type Condition = Row<"SFExpressionComponent">;

/** The names that the rule checks use for the columns. */
const RULE_FIELDS: Record<string, keyof Rule> = {
  ProcessID__c: "process_ID",
  Description__c: "description",
  Source_Object_Name__c: "source_object_name",
  Parent_Error_Msg__c: "error_msg",
  Advance_Expression__c: "advanced_expression",
  Message_Type__c: "message_type",
  Rule_Type__c: "rule_type",
};
const CONDITION_FIELDS: Record<string, keyof Condition> = {
  Expression_Rule__c: "expression_id",
  Field_Name__c: "source_field_name",
  Operator__c: "operator",
  Operand__c: "value",
  Display_Type__c: "field_type",
  Sequence__c: "sequence",
  Parameter_Type__c: "parameter_type",
  Expression_Type__c: "expression_type",
  Formula__c: "formula",
  Action_Type__c: "action_type",
};

/** Adds the rules that prevent a save, and the formulas that fill fields. */
export async function addRules(page: PageDescription, processId: string, sections: SectionsByComponent): Promise<void> {
  const read = <Found extends object>(query: Sql) => readOrRetry<Found>({ query });
  // This condition is also part of `isUsed`, so all three queries are limited to the same process.
  const isOfProcess = sql`target_manager = ${processId}`;
  const isUsed = sql`IN (SELECT business_rule FROM SFProcessBusinessRule WHERE ${isOfProcess})`;
  const [uses, rules, conditions] = await Promise.all([
    read<Row<"SFProcessBusinessRule">>(sql`SELECT * FROM SFProcessBusinessRule WHERE ${isOfProcess} ORDER BY rowid`),
    read<Rule>(sql`SELECT * FROM SFBusinessRule WHERE Id ${isUsed}`),
    read<Condition>(sql`SELECT * FROM SFExpressionComponent WHERE expression_id ${isUsed}
      AND expression_type IN ('Business_Rule', 'Field_Update_Rule') ORDER BY rowid`),
  ]);
  // Without any uses, `businessRules` stays as the page had it, and no fields are read.
  if (uses.length === 0) return;
  const fields = await fieldsOnPage(page);
  // if a row is repeated, the last one counts, but in the place of the first
  const distinct = new Map(
    conditions.map((row, at) => [`${row.expression_id} ${row.sequence || `without number ${at}`}`, row]),
  );
  // There is one entry for each use, so a rule used for two sections appears twice, each time with
  // its own message and sequence.
  page.businessRules = uses.flatMap((use): RuleEntry | [] => {
    const rule = rules.find(({ Id }) => Id === use.business_rule);
    // A use whose rule isn't stored is left out.
    if (!rule) return [];
    // The order matters, since advanced expressions count conditions by position. Rows numbered 1,
    // 2, 1 come out as the third row, then the second. Rows without a number have their position
    // in the key and are all kept.
    const ownConditions = [...distinct.values()].filter(({ expression_id }) => expression_id === rule.Id);
    return {
      aliasName: packageField(sections.get(use.process_node_object)?.DetailLayout, "Page_Layout_ID__c") ?? null,
      sequence: use.sequence,
      message: use.error_msg,
      ruleInfo: {
        bizRule: { ...withFields(rule, RULE_FIELDS), Name: rule.name },
        bizRuleDetails: ownConditions.map((condition) =>
          withFields(withSpelledFields(condition, fields), CONDITION_FIELDS),
        ),
      },
    };
  });
}

/** Spells the fields of a condition as their objects do: a rule on an unknown field would never apply. */
function withSpelledFields(condition: Condition, fields: readonly DescribedField[]): Condition {
  // The value is a field name only if the parameter type is "Field Value"; otherwise it is left as
  // it was entered. In formulas, only names that end in `__c` are looked up: `qty__c * 2` becomes
  // `Qty__c * 2` if the object spells it that way, and unknown names stay.
  const { source_field_name, parameter_type, value, formula } = condition;
  return {
    ...condition,
    source_field_name: spelled(source_field_name, fields),
    value: parameter_type === "Field Value" ? spelled(value, fields) : value,
    formula: formula?.replace(/\w+__c\b/gi, (name) => spelled(name, fields)),
  };
}

/**
 * The row's own columns remain next to the renamed ones.
 */
function withFields<Stored extends object>(row: Stored, fields: Record<string, keyof Stored>): object {
  return {
    ...row,
    ...Object.fromEntries(Object.entries(fields).map(([name, column]) => [packageName(name), row[column]])),
  };
}
