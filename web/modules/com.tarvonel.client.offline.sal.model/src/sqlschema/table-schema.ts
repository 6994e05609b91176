import { type Column, type Table, tables } from "../tables.ts";

export interface ColumnDefinition extends Column {
  not_null?: true;
}

/** What the sync engine knows about a local table. */
export interface TableSchema {
  table: string;
  /** In the order in which the table is created. */
  fields: Record<string, ColumnDefinition>;
  /** Rebuilt by every initial sync. */
  createAlways?: true;
  /** Created when it is missing, and then left alone by syncs. */
  createIfMissing?: true;
  /** Columns that have an index of their own. */
  indexes?: readonly string[];
}

/** What an object's describe says about its table. */
export interface ObjectFields {
  name: string;
  fields: readonly { name: string; type?: string | null }[];
}

const NUMBERS = ["currency", "double", "percent"];

/** The tables that are the same in every org. Those of CRM objects follow from their describes. */
export function fixedSchemas(catalogue: Record<string, Table> = tables): Record<string, TableSchema> {
  const schemas = Object.entries(catalogue)
    .filter(([, { isObject, life }]) => !isObject && life !== "never")
    .map(([table, { life, columns, indexes }]): [string, TableSchema] => [
      table,
      {
        table,
        fields: columns,
        ...(life === "once" ? { createIfMissing: true } : { createAlways: true }),
        indexes,
      },
    ]);
  return Object.fromEntries(schemas);
}

/** The table of a CRM object: `Id`, and then a column for each other field of its describe. */
export function objectSchema({ name: table, fields }: ObjectFields, namespace: string): TableSchema {
  if (!isPlainName(table)) throw new Error(`"${table}" is no name of an object`);
  const columns: Record<string, ColumnDefinition> = {
    Id: { type: "VARCHAR", not_null: true, primary: true, unique: true },
  };
  for (const { name, type } of fields) {
    if (!isPlainName(name)) continue;
    const sftype = type ?? "";
    columns[name] ??= { type: NUMBERS.includes(sftype) ? "DOUBLE" : "VARCHAR", sftype };
  }
  const inNamespace = (name: string) => name.replace(/^ZAVAZ__/, `${namespace}__`);
  const [, known] = Object.entries<Table>(tables).find(([name]) => inNamespace(name) === table) ?? [];
  const indexes = (known?.indexes ?? []).map(inNamespace).filter((name) => name in columns);
  return { table, fields: columns, indexes };
}

/** Whether a text can be the name of an object or a field. Any other text could change the SQL statement. */
function isPlainName(name: string): boolean {
  return /^\w+$/.test(name);
}
