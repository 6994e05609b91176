/** The explorer's requests to its database. The log shows each statement without its values. */

import { KLOR, type Outcome } from "#lib/utils";
import { statementsIn, withinQuotes, withoutSqlValues } from "#lib/utils/sql-literal";
import {
  type ServiceResponse,
  SQLRequest,
  type SqlRow,
  type Statement,
} from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";
import type { Command } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice/abstract-client";

const SHOWN = 150;

/** Replaces the application's request of the same name on the explorer's page. */
class ExplorerSQLRequest extends SQLRequest {
  /** Repeated failures are logged only once, since the log may itself be stored in the database that fails. */
  static #lastFailure = "";
  #text = "";

  override execute<Row extends object = SqlRow>(statement: Statement): Outcome<ServiceResponse & { data: Row[] }> {
    this.#text = [statement.query ?? statement.queryArray ?? []].flat().join("; ");
    logger().info(() => `Executing QUERY: ${withoutSqlValues(this.#text).slice(0, SHOWN)}`);
    return super.execute<Row>(statement);
  }

  /**
   * An office's own code writes quotes around each parameter in its statements, so the values have to fit inside these. It may
   * also write several statements into one text.
   */
  override _commandFor(statement: Statement): Command {
    const { queryParams } = statement;
    const command = super._commandFor({ ...statement, queryParams: queryParams && withinQuotes(queryParams) });
    const queryArray = statementsIn(String(command.parameters?.["query"] ?? ""));
    if (queryArray.length < 2) return command;
    return { ...command, parameters: { ...command.parameters, query: queryArray.at(-1), queryArray } };
  }

  override _executeError(response: ServiceResponse): void {
    const failure = `Error QUERY: ${withoutSqlValues(this.#text)}`;
    if (failure !== ExplorerSQLRequest.#lastFailure) {
      ExplorerSQLRequest.#lastFailure = failure;
      // an explorer that was never filled has no tables yet
      if (/no such table/.test(String(response.data))) logger().info(failure);
      else logger().error(failure);
    }
    super._executeError(response);
  }
}

function logger() {
  return KLOR.getLoggingService().getLogger();
}

KLOR.Package("com.tarvonel.client.offline.sal.model.nativeservice").Class("SQLRequest", ExplorerSQLRequest);
