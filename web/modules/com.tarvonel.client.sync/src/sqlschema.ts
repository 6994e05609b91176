/** The schemas of the local tables, and the statements by which a sync creates and fills them. */
export * from "./sqlschema/sql-schema.ts";
export * from "./sqlschema/table-schema.ts";
