/*
 * Turns each log call into an insert into a table of the local database, and creates that table
 * along with the first line. The registration at the end lets log settings refer to the class by
 * name and pass the table name as an option.
 */
import { AbstractLogTarget, type LogLine, type LogTargetOptions } from "#lib/services";
import { KLOR } from "#lib/utils";
import { sql, sqlName } from "#lib/utils/sql";
import { isTableInDatabase, registerNewTableInDatabase } from "./meta-data/object-maps.ts";
import { execQuery } from "./query.ts";
import { insertInto } from "./statements.ts";

/** Writes log lines into a table of the local database. */
export class DBLogTarget extends AbstractLogTarget {
  override isDefaultTarget = false;
  override defaultLogLevel = "DEBUG" as const;
  readonly tableName: string;

  constructor(options: LogTargetOptions & { tableName?: string } = {}) {
    super(options);
    this.tableName = options.tableName || "UserLog";
  }

  override log(message: unknown, { type, source, timeStamp }: LogLine): void {
    const line: Record<string, string> = {
      source,
      level: type,
      text: this.textOf(message),
      json: "",
      created_at: timeStamp,
    };
    const queryArray = [insertInto(this.tableName, line)];
    // The creation goes in front of the insert, which needs the table. Its columns come from the
    // keys of the line, so a new key changes both statements together.
    if (!isTableInDatabase(this.tableName)) {
      const columns = Object.keys(line).map((column) => sql`${sqlName(column)} varchar`);
      queryArray.unshift(sql`CREATE TABLE IF NOT EXISTS ${sqlName(this.tableName)} (${columns})`);
      registerNewTableInDatabase(this.tableName);
    }
    execQuery({ queryArray });
  }
}

KLOR.Package("com.tarvonel.client.offline.sal.model.utils").Class("DBLogTarget", DBLogTarget);
