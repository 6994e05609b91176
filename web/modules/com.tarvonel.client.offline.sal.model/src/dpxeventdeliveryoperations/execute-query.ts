import { KLOR, type Outcome, withFallback } from "#lib/utils";
import { execQuery } from "../utils/query.ts";

/**
 * For other modules' operations: puts values in the places that the query names, such as "{{ids}}", which takes a list
 * with commas between its items. The caller writes the quotes. Answers null when the query fails.
 */
export function executeQuery<Row extends object>(
  text: string,
  binds?: Record<string, unknown>,
): Outcome<{ data: Row[] } | null> {
  const query = binds ? KLOR.string.substitute(text, binds) : text;
  return withFallback(
    execQuery<Row>({ query }).then((data) => ({ data })),
    () => null,
  );
}

KLOR.Package("com.tarvonel.client.offline.sal.model.dpxeventdelivery.operations")["executeQuery"] = executeQuery;
