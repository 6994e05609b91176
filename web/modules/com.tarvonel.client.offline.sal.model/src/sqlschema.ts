/** The schemas of the local tables, and the statements by which a sync creates and fills them. */
export * from "./sqlschema/field-rows.ts";
export * from "./sqlschema/sql-schema.ts";
export * from "./sqlschema/stored-values.ts";
export * from "./sqlschema/table-schema.ts";
