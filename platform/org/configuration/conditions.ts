/*
 * Turns the expressions of a data file, whose conditions are short phrases, into rows for two
 * local tables: one row per expression and one per condition. `conditionRow` does the parsing and
 * takes each field's type from the CRM's objects, so an unknown object or field fails while the
 * rows are made.
 */
import type { Rows } from "#org/configuration/row";
import { findObject } from "#org/crm/objects";
import { readData } from "#org/data-files";

interface Expression {
  object?: string;
  logic?: string;
  error?: string;
  conditions: string[];
}

const expressions = readData<Record<string, Expression>>("configuration/expressions");
const USUAL_OBJECT = "ZAVAZ__Service_Order__c";

export function expressionRows(): Rows<"SFExpression"> {
  return Object.entries(expressions).map(([expression_id, { logic, error }]) => ({
    expression_id,
    advance_expression: logic,
    error_message: error,
  }));
}

export function expressionConditionRows(): Rows<"SFExpressionComponent"> {
  return Object.entries(expressions).flatMap(([id, { object = USUAL_OBJECT, conditions }]) =>
    conditions.map((words, at) => {
      const row = conditionRow(id, object, words, at);
      if (row.parameter_type !== "Field Value") return row;
      throw new Error(`${id}: only rules compare two fields, so "${words}" would never hold`);
    }),
  );
}

/** Turns "Priority__c eq Critical" into a row. A last word "constant" or "field" says that the value names a day or a field. */
export function conditionRow(id: string, object: string, words: string, at: number) {
  // The value may contain spaces or be missing: "Status__c eq Work Complete" gives the value "Work
  // Complete" and no kind, hence "Value". It matches as little as possible, so that a last word
  // "constant" or "field" is left for the kind.
  const [, name = "", operator = "", value = "", kind] = /^(\S+) (\S+) ?(.*?)(?: (constant|field))?$/.exec(words)!;
  return {
    expression_id: id,
    sequence: String(at + 1),
    source_field_name: name,
    field_type: findObject(object)!.field(name)!.type,
    operator,
    value,
    parameter_type: ({ constant: "Constant", field: "Field Value" } as const)[kind as "constant" | "field"] ?? "Value",
  };
}
