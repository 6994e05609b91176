import { automatic, fieldName, flag, key, objectName, oneOf, table, text, textWith } from "./table.ts";

/** Configured transactions, checklists, documents and wizards. Rows are shown and applied in the order of the table. */
export const processTables = {
  SFProcess: table("config", {
    /** The server's id, by which other configuration refers to the process. */
    process_id: key,
    /** The id that screens and requests mean by "process id". */
    process_unique_id: text,
    process_type: textWith(
      "VIEW RECORD",
      "STANDALONE EDIT",
      "STANDALONE CREATE",
      "SOURCE TO TARGET ALL",
      "SOURCE TO TARGET CHILD",
      "CHECKLIST",
      "OUTPUT DOCUMENT",
    ),
    process_name: text,
    process_description: text,
    page_layout_id: text,
    doc_template_id: text,
  }),

  /** The objects that a process works on. */
  SFProcessComponent: table(
    "config",
    {
      Id: key,
      process_id: text,
      /** "TARGET" is the header, and every process has exactly one; a "TARGETCHILD" stands for each line section. */
      component_type: oneOf("TARGET", "SOURCE", "TARGETCHILD", "SOURCECHILD"),
      object_name: objectName,
      layout_id: text,
      /** The field of a line that holds the id of its header. */
      parent_column: fieldName,
      parent_object: text,
      /** The expression that a record has to meet for this process; empty if any record may. */
      expression_id: text,
      object_mapping_id: text,
      /** Applies before the object mapping. */
      value_mapping_id: text,
      /** The header's name in formulas. */
      target_object_label: text,
      enable_attachment: flag,
      doc_template_detail_id: text,
      /** JSON with the sort order of lines. */
      advanced_options: text,
    },
    { indexes: ["process_id"] },
  ),

  SFPageLayout: table("config", { page_layout_id: key, page_data: text }),

  /** Processes that are offered on the lines of another process. */
  SFLinkedProcess: table("config", { source_header: text, source_detail: text, target_header: text }),

  SFObjectMappingComponent: table(
    "config",
    {
      local_id: automatic,
      object_mapping_id: text,
      target_field_name: text,
      /** Empty for a fixed value. */
      source_field_name: text,
      /** Further source fields, for when the one before is empty. */
      preference_2: text,
      preference_3: text,
      /** A text, or a word such as "Today" or "KLOR.CURRENTUSER". */
      mapping_value: text,
      mapping_component_type: text,
      mapping_value_flag: text,
    },
    { indexes: ["object_mapping_id"] },
  ),

  /** What a finished process writes back into the record that it started from. */
  SFSourceUpdate: table("config", {
    process: text,
    target_process_node: text,
    configuration_type: textWith("Source Update"),
    /** The field that changes. */
    source_field_name: text,
    /** The field of the saved record that gives the value; without one it is `display_value`. */
    target_field_name: text,
    display_value: text,
    action: oneOf("Set", "Increase", "Decrease"),
  }),

  SFQuestionBank: table("config", {
    Id: key,
    Name: text,
    Question: text,
    QuestionID: text,
    Short_Name: text,
    Response_Type: text,
    Response_Set: text,
    QuestionJSON: text,
    Description: text,
    Help_URL: text,
    Length: text,
    Precision: text,
    Scale: text,
    CreatedBy: text,
    LastModifiedBy: text,
    CurrencyIsoCode: text,
  }),

  /** "Yes;No" */
  SFQBResponseSet: table("config", { Id: key, Response_Set_Values: text }),

  SFWizard: table("config", {
    local_id: automatic,
    wizard_id: text,
    wizard_name: text,
    wizard_description: text,
    object_name: objectName,
    sequence: text,
    expression_id: text,
    is_active: flag,
  }),

  /** The steps of wizards. */
  SFWizardComponent: table("config", {
    local_id: automatic,
    wizard_id: text,
    action_name: text,
    action_description: text,
    sequence: text,
    action_type: oneOf("DPX", "OUTPUT_DOCUMENT", "CHECKLIST", "OTHERS"),
    process_id: text,
    /** A step that doesn't qualify is shown, but disabled. */
    expression_id: text,
    customActionType: oneOf("", "url", "web-service"),
    customUrl: text,
    class_name: text,
    method_name: text,
    perform_sync: flag,
  }),

  CustomActionParams: table("config", {
    /** The step's `process_id`. */
    DispatchProcessId: text,
    ParameterName: text,
    ParameterType: oneOf("Field Name", "Value"),
    ParameterValue: text,
  }),

  /** The template's text is the attachment of this record. */
  SFDocTemplate: table("config", { Id: key, media_resources: text }),

  /** The objects that a document shows. */
  SFDocTemplateDetail: table("config", {
    Id: key,
    doc_template: text,
    alias: text,
    type: oneOf("Header_Object", "Detail_Object"),
    object_name: objectName,
    /** The column that holds the id of the document's record. */
    header_ref_fld: text,
    /** JSON with the fields to read. */
    fields: text,
  }),
};
