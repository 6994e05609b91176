import { conditionRow } from "#org/configuration/conditions";
import { componentRows } from "#org/configuration/processes";
import type { Rows } from "#org/configuration/row";
import { readData } from "#org/data-files";

/** A rule about what must not be saved, or a formula for a field. */
interface Rule {
  /** A process or one of its line sections. */
  at: string;
  says?: string;
  warning?: boolean;
  logic?: string;
  conditions?: string[];
  sets?: string;
  formula?: string;
}

function readRules() {
  const components = componentRows();
  return Object.entries(readData<Record<string, Rule>>("configuration/rules")).map(([id, rule]) => {
    const component = components.find(({ Id }) => Id === `C_${rule.at}`);
    if (!component) throw new Error(`${id}: there is no process or line section ${rule.at}`);
    return { id, ...rule, component, object: component.object_name! };
  });
}

export function ruleRows(): Rows<"SFBusinessRule"> {
  return readRules().map(({ id, object, logic, warning, sets }) => ({
    Id: id,
    name: id,
    source_object_name: object,
    advanced_expression: logic,
    message_type: sets ? "" : warning ? "Warning" : "Error",
    rule_type: sets ? "Field Update Rule" : "Business Rule",
  }));
}

export function processRuleRows(): Rows<"SFProcessBusinessRule"> {
  return readRules().map(({ id, component, says }, at) => ({
    target_manager: component.process_id,
    business_rule: id,
    process_node_object: component.Id,
    sequence: String(at + 1),
    error_msg: says,
  }));
}

export function ruleConditionRows(): Rows<"SFExpressionComponent"> {
  return readRules().flatMap(({ id, object, conditions = [], sets, formula }) =>
    sets
      ? [{ ...conditionRow(id, object, `${sets} eq`, 0), operator: "", expression_type: "Field_Update_Rule", formula }]
      : conditions.map((words, at) => ({ ...conditionRow(id, object, words, at), expression_type: "Business_Rule" })),
  );
}
