import { key, objectName, oneOf, table, text, textWith } from "./table.ts";

/** Conditions: which records qualify for something, what must not be saved, and which fields follow from others. */
export const ruleTables = {
  SFExpression: table("config", {
    expression_id: key,
    /** "1 AND (2 OR NOT 3)"; empty for all conditions. */
    advance_expression: text,
    /** Shown when a record doesn't qualify. */
    error_message: text,
  }),

  /** The conditions of expressions, business rules and field updates. */
  SFExpressionComponent: table(
    "config",
    {
      /** An expression or a business rule. */
      expression_id: text,
      /** A whole number. */
      sequence: text,
      source_field_name: text,
      field_type: text,
      operator: text,
      value: text,
      parameter_type: oneOf("", "Value", "Constant", "Field Value"),
      expression_type: textWith("Business_Rule", "Field_Update_Rule"),
      formula: text,
      action_type: text,
    },
    { indexes: ["expression_id"] },
  ),

  /** Rules that describe invalid data: a save warns of a record that meets the conditions, or refuses it. */
  SFBusinessRule: table("config", {
    Id: key,
    name: text,
    process_ID: text,
    description: text,
    source_object_name: objectName,
    advanced_expression: text,
    /** "Error" stops a save, another text warns, an empty one says nothing. */
    message_type: textWith("Error"),
    rule_type: textWith("Field Update Rule"),
    error_msg: text,
  }),

  SFProcessBusinessRule: table("config", {
    /** `process_id` of the process. */
    target_manager: text,
    business_rule: text,
    process_node_object: text,
    sequence: text,
    error_msg: text,
  }),
};
