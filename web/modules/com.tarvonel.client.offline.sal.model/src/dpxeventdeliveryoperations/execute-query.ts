import { KLOR, type Outcome, withFallback } from "#lib/utils";
import { Sql } from "#lib/utils/sql";
import { execQuery } from "../utils/query.ts";

/**
 * Runs a query for other modules' operations. Replaces names such as "{{ids}}" with values; a list becomes its items
 * with commas between them. The caller has to add the quotes. Returns null if the query fails.
 */
export function executeQuery<Row extends object>(
  text: string,
  binds?: Record<string, unknown>,
): Outcome<{ data: Row[] } | null> {
  const query = new Sql(binds ? KLOR.string.substitute(text, binds) : text);
  return withFallback(
    execQuery<Row>({ query }).then((data) => ({ data })),
    () => null,
  );
}

KLOR.Package("com.tarvonel.client.offline.sal.model.dpxeventdelivery.operations")["executeQuery"] = executeQuery;
