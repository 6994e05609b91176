/**
 * Facts about all objects that are available without waiting. They are read when the framework loads, and again after a
 * new configuration.
 */

import { AbstractExtension } from "#lib/api";
import type { Outcome } from "#lib/utils";
import { withFallback } from "#lib/utils";
import { type Sql, sql } from "#lib/utils/sql";
import type { Row, TableName } from "../../tables.ts";
import { logger, readOrRetry } from "../query.ts";

interface KeyPrefix {
  prefix: string;
  label: string;
}

const NAME_FIELDS: Record<string, string> = {
  Case: "CaseNumber",
  Event: "Subject",
  Solution: "SolutionName",
  PartnerNetworkConnection: "ConnectionName",
  Task: "Subject",
};

let tablesInDatabase: Record<string, true> | undefined;
let viewableObjects = new Set<string>();
let recordTypeNames = new Map<string, string>();
let objectsByPrefix = new Map<string, string>();
let prefixesByObject = new Map<string, KeyPrefix>();
let objectsWithoutName = new Map<string, string>();

export function isTableInDatabase(table: string, callback?: (isThere: boolean) => void): boolean {
  const isThere = tablesInDatabase?.[table] === true;
  callback?.(isThere);
  return isThere;
}

/** Notes that a table exists. If the list of tables hasn't been read yet, it will contain this one. */
export function registerNewTableInDatabase(table: string): void {
  if (tablesInDatabase) tablesInDatabase[table] = true;
}

/** Logs that a table can't be read. Before the first sync there are no tables, so that isn't reported. */
export function reportUnreadable(table: TableName, reason: unknown): void {
  if (isTableInDatabase(table)) logger().error(`${table} cannot be read: ${reason}`);
}

export function getTablesInDatabase(): Readonly<Record<string, true>> {
  return tablesInDatabase ?? {};
}

export function doesObjectHaveViewProcess(objectName: string): boolean {
  return viewableObjects.has(objectName);
}

export function getRecordTypeNameFromId(recordTypeId: string): string | undefined {
  return recordTypeNames.get(recordTypeId);
}

/** The object that a record belongs to. This also works for records made on the device. */
export function getTableForId(
  recordId: string | null | undefined,
  callback?: (objectName: string | undefined) => void,
): string | undefined {
  // some objects have no prefix, so no id belongs to them
  const objectName = recordId ? objectsByPrefix.get(recordId.slice(0, 3)) : undefined;
  callback?.(objectName);
  return objectName;
}

export function getIdForTable(objectName: string): string | undefined {
  return prefixesByObject.get(objectName)?.prefix;
}

/** The field that names the records of an object, usually `Name`. */
export function getNameField(objectName: string, callback?: (fieldName: string) => void): string {
  const fieldName = NAME_FIELDS[objectName] ?? objectsWithoutName.get(objectName) ?? "Name";
  callback?.(fieldName);
  return fieldName;
}

export class SetupTableInDBExtension extends AbstractExtension {
  override perform(): Outcome<void> {
    return load<{ name: string }>("__setupTableInDBData", sql`SELECT name FROM sqlite_master`, (rows) => {
      tablesInDatabase = Object.fromEntries(rows.map(({ name }) => [name, true]));
    });
  }
}

export class CacheObjectsWithViewProcessesExtension extends AbstractExtension {
  override perform(): Outcome<void> {
    const query = sql`SELECT object_name FROM SFProcess
      LEFT JOIN SFProcessComponent ON SFProcessComponent.process_id = SFProcess.process_id
      WHERE process_type = 'VIEW RECORD' GROUP BY object_name`;
    return load<Row<"SFProcessComponent">>("__setupObjectsWithViewProcesses", query, (rows) => {
      viewableObjects = new Set(rows.map(({ object_name }) => object_name));
    });
  }
}

export class CacheRecordTypeIdsExtension extends AbstractExtension {
  override perform(): Outcome<void> {
    return load<Row<"RecordType">>("__setupRecordTypeIds", sql`SELECT Name, Id FROM RecordType`, (rows) => {
      recordTypeNames = new Map(rows.map(({ Id, Name }) => [Id, Name]));
    });
  }
}

export class SetupTableIdPrefixExtension extends AbstractExtension {
  override perform(): Outcome<void> {
    const query = sql`SELECT object_name, key_prefix, label FROM SFObjectDescribe`;
    const use = (rows: Row<"SFObjectDescribe">[]) => {
      objectsByPrefix = new Map(rows.map(({ key_prefix, object_name }) => [key_prefix, object_name]));
      prefixesByObject = new Map(
        rows.map(({ object_name, key_prefix: prefix, label }) => [object_name, { prefix, label }]),
      );
    };
    return load("__setupTableIdPrefixes", query, use, "FATAL ERROR: setupTableIdPrefixes");
  }
}

/**
 * Reads which objects have another field than `Name`: a contract has a number, and a record that only joins two others
 * has neither.
 */
export class SetupNameFieldExtension extends AbstractExtension {
  override perform(): Outcome<void> {
    const query = sql`SELECT object_api_name, max(CASE name_field WHEN 'true' THEN api_name END) AS api_name
      FROM SFObjectField GROUP BY object_api_name HAVING max(api_name = 'Name') = 0`;
    return load<Row<"SFObjectField">>("__setupNameFields", query, (rows) => {
      objectsWithoutName = new Map(rows.map(({ object_api_name, api_name }) => [object_api_name, api_name || "Id"]));
    });
  }
}

/**
 * Reads a table of metadata. The application must start even if that fails, since there is no such table before the
 * first sync.
 */
function load<Found extends object>(
  name: string,
  query: Sql,
  use: (rows: Found[]) => void,
  failure = `ERROR: ${name}`,
): Outcome<void> {
  // tries twice, since the data would otherwise be missing until the next start
  const read = readOrRetry<Found>({ query }).then((rows) => {
    try {
      use(rows);
    } catch (error) {
      logger().error(`SERIOUS ERROR IN ${name}: ${error}`);
    }
  });
  return withFallback(read, () => {
    const hint = "this error is expected prior to initial sync and is serious if it occurs after sync";
    logger().error(`${failure} failed; ${hint}`);
  });
}
