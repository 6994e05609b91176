/** The office's settings for the explorer. The device stores them as one text. */

export interface ExplorerConfiguration {
  profileId?: string;
  profileName?: string;
  isTechnicalAttributesEnabled?: string | boolean;
  /** The fields that a record's page shows, in this order. Without any, it shows all. */
  ibPriorityFields?: PriorityField[];
  locPriorityFields?: PriorityField[];
  slocPriorityFields?: PriorityField[];
  accPriorityFields?: PriorityField[];
  ibDisplayFields?: NamedField[];
  ibSearchFields?: NamedField[];
  productDisplayFields?: NamedField[];
  productSearchFields?: NamedField[];
  filters?: TreeFilter[];
  actions?: ConfiguredAction[];
  mappings?: FieldUpdateMap[];
  customUrls?: CustomUrl[];
  dataValidationRules?: ConfiguredRule[];
  search?: { searches?: InstalledBaseSearch[] }[];
}

export interface NamedField {
  name: string;
}

export interface PriorityField extends NamedField {
  priority: number;
  required?: boolean;
}

export interface TreeFilter {
  name: string;
  /** Without an expression, every machine passes. */
  expression?: FilterExpression;
}

/** A node of a filter: a group of other nodes, or one comparison. */
export interface FilterExpression {
  exprType: "root" | "operatorroot" | "operator" | "expression";
  children?: FilterExpression[];
  operator?: "And" | "Or" | "Not And" | "Not Or";
  field?: string;
  condition?: string;
  value?: string | number | null;
}

export interface ConfiguredAction {
  name: string;
  /** The name of the field map or the address to use. */
  action: string;
  actionType: "fieldupdate" | "customurl";
  isHidden?: boolean;
}

export interface FieldUpdateMap {
  name: string;
  targetObjectName: string;
  mappingFields?: MappedField[];
}

export interface MappedField {
  targetField: string;
  value: string;
}

export interface CustomUrl {
  name: string;
  sourceObjectName: string;
  targetURL?: string;
  urlParameters?: { name: string; parameterType: "Field Name" | "Value"; value: string }[];
}

export interface ConfiguredRule {
  rule?: RuleHeader;
  lstExpressions?: RuleCondition[];
}

export interface RuleHeader {
  objectName: string;
  errorMessage: string;
  advExpr?: string;
  /** "Error" keeps a record from being saved; everything else is a warning. */
  messageType: string;
}

export interface RuleCondition {
  field: string;
  operator: string;
  value: string;
  parameterType: string;
  /** "REFERENCE" compares the name of the referenced record. */
  fieldType: string;
}

export interface InstalledBaseSearch {
  searchfields?: SearchField[];
  /** How the prefilter's criteria are combined: their numbers with AND, OR and parentheses. */
  advancedExpression?: string;
}

/** A field to search, show or sort by, or a criterion of the prefilter. */
export interface SearchField {
  expressionType: "SRCH_Object_Fields" | "SRCH_Object_Prefilter_Criteria";
  fieldType?: "Search" | "Result" | "OrderBy";
  objectName: string;
  fieldName: string;
  displayType?: string;
  /** A decimal number: the order of columns, or a criterion's number. */
  sequence: string;
  sortOrder?: string;
  operatorValue?: string;
  operand?: string;
  /** The relationship that leads from a machine to another object's field, and that object. */
  lookupFieldAPIName?: string;
  objectName2?: string;
  /** For a reference: the object it refers to, its relationship, and which field of the referenced record to show. */
  relatedObjectName?: string;
  fieldRelationshipName?: string;
  fKeyNameField?: string;
}
