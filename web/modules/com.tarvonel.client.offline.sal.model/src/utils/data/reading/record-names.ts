/** Names of records that others refer to, in the table `SFRecordName`. The records themselves need not be on the device. */

import { Deferred, type Outcome } from "#lib/utils";
import { type Sql, sql, sqlName } from "#lib/utils/sql";
import type { Row } from "../../../tables.ts";
import { execQuery, logger } from "../../query.ts";
import { insertInto, selectFrom } from "../../statements.ts";

/** What a reference shows, if that is another column than the name. */
export interface ReferenceDisplay {
  RefName: string | null;
  /** The name of the record, if `RefName` is an id. */
  DisplayName: string | null;
  DefaultName?: string | null;
}

export function getFromRecordNameTable(recordIds: string[]): Outcome<Row<"SFRecordName">[]> {
  if (recordIds.length === 0) return new Deferred<Row<"SFRecordName">[]>().resolve([]).promise();
  return execQuery<Row<"SFRecordName">>({ query: selectFrom("SFRecordName", { Id: recordIds }) });
}

/** Stores the name of a record, and with `key` its new id. This runs in the background. */
export function insertUpdateRecordIntoNameTable(
  recordId: string,
  reference: { key?: string | null; value?: string | null },
): void {
  getFromRecordNameTable([recordId])
    .then(([known]) => {
      reference.value ||= known?.Name;
      const row = { Id: reference.key || recordId, Name: reference.value ?? "" };
      const query = known
        ? sql`UPDATE OR REPLACE SFRecordName SET Id = ${row.Id}, Name = ${row.Name} WHERE Id = ${recordId}`
        : nameStatement(row, Boolean(row.Name)); // without a name, a known one must stay
      return execQuery({ query });
    })
    .fail((reason) => logger().error(`The name of ${recordId} was not written: ${reason}`));
}

/** The statement that stores a name, by default in place of an earlier one. */
export function nameStatement(row: Row<"SFRecordName">, replaces = true): Sql {
  return insertInto("SFRecordName", row, replaces ? sql`INSERT OR REPLACE` : sql`INSERT OR IGNORE`);
}

export function getRefDisplayValue(
  recordId: string,
  column: string,
  table: string,
  nameField?: string | null,
): Outcome<ReferenceDisplay[]> {
  const defaultName = nameField ? sql`, ref.${sqlName(nameField)} AS DefaultName` : sql``;
  return execQuery<ReferenceDisplay>({
    query: sql`SELECT ref.${sqlName(column)} AS RefName, rn.Name AS DisplayName${defaultName} FROM ${sqlName(table)} AS ref
      LEFT JOIN SFRecordName AS rn ON rn.Id = ref.${sqlName(column)} WHERE ref.Id = ${recordId}`,
  });
}
