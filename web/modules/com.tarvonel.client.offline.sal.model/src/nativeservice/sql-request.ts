import { KLOR, type Outcome } from "#lib/utils";
import type { Sql } from "#lib/utils/sql";
import { bindSqlValues, type SqlValue, withoutSqlValues } from "#lib/utils/sql-literal";
import type { Command } from "./abstract-client.ts";
import { Facade } from "./facade.ts";
import { ServiceRequest } from "./service-request.ts";
import { readJsonWithLineBreaks, type ServiceResponse } from "./service-response.ts";

/** Plain scripts may also pass texts in place of `Sql`. */
export interface Statement {
  query?: Sql;
  /** The values for each "?" of the query, in order. A list fills one "?", as in `IN (?)`. */
  queryBinds?: readonly (SqlValue | readonly SqlValue[])[];
  /**
   * Texts for each "{{name}}" of the query. They are inserted into the SQL as they are, so use them for names of tables,
   * never for values.
   */
  queryParams?: Record<string, unknown>;
  /** Statements that run in one transaction, in place of the query. */
  queryArray?: readonly Sql[];
  /** Whether a failing statement undoes the others of its transaction; otherwise only that statement is skipped. */
  doRollBack?: boolean;
  /** The value of `total_changes()` when the data were read: the statements only run if nobody has written since. */
  writesBefore?: number;
  async?: boolean;
}

/** A row by the column names of its SELECT. */
export type SqlRow = Record<string, string | number | null>;

let writes = 0;

/** How many of this page's requests may have changed something, including those still under way. */
export function writesSent(): number {
  return writes;
}

/**
 * Runs SQL on the local database. `data` holds the rows of a SELECT, and a text from the container after any other
 * statement.
 */
export class SQLRequest extends ServiceRequest<Statement, { data: SqlRow[] }> {
  override execute<Row extends object = SqlRow>(statement: Statement): Outcome<ServiceResponse & { data: Row[] }> {
    return super.execute(statement) as Outcome<ServiceResponse & { data: Row[] }>;
  }

  override _commandFor(statement: Statement): Command {
    const { query, queryBinds, queryParams, queryArray, doRollBack, writesBefore, async } = statement;
    let text = query && String(query);
    if (text && queryParams) text = KLOR.string.substitute(text, queryParams);
    if (text && queryBinds) text = bindSqlValues(text, queryBinds);
    if (queryArray?.length || !isSelect(text)) writes++;
    return {
      type: "SQL",
      parameters: {
        query: text,
        queryArray: (queryArray || []).map(String),
        doRollBack: doRollBack || false,
        writesBefore,
        async,
      },
    };
  }

  override _read(response: ServiceResponse): ServiceResponse {
    const { data, parameters } = response;
    const isText = typeof data === "string" && isSelect(parameters?.["query"]);
    return isText ? { ...response, data: readJsonWithLineBreaks(data) } : response;
  }

  /** A screen may be waiting for the handler that fails here, so this failure has an event of its own. */
  override _executeSuccess(response: ServiceResponse): void {
    try {
      super._executeSuccess(response);
    } catch (error) {
      console.error(error);
      const query = withoutSqlValues(String(response.parameters?.["query"]));
      Facade.logger.error(`Error in event handler: ${error} when processing result from query (${query})`);
      this._executeCallbackError({ data: String(error) });
    }
  }
}

function isSelect(query: unknown): boolean {
  return /^\s*select/i.test(String(query));
}

KLOR.Package("com.tarvonel.client.offline.sal.model.nativeservice").Class("SQLRequest", SQLRequest);
