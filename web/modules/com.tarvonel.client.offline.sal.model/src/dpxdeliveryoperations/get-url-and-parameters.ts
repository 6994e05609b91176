/*
 * Looks up what a wizard's step calls by reading two tables with the same process id: one for the
 * target, one for the parameters. Both reads run at once, and if either fails, the answer is
 * empty.
 */
import { KLOR } from "#lib/utils";
import { sql } from "#lib/utils/sql";
import { type Answer, type Ask, Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import { execQuery } from "./query.ts";

type Request = "DPXDELIVERY.GET_URL_AND_PARAMETERS";
type Call = Answer<Request>;

/** Finds the address or service that a wizard's step calls, and the values that it sends. */
export class GetUrlAndParameters extends Operation<Request> {
  protected override async perform({ processId }: Ask<Request>): Promise<Call> {
    // Only the first row counts as the target. Without a row, urlData is an empty object and not
    // undefined.
    const [[urlData = {}], customUrlParams] = await Promise.all([
      execQuery<Call["urlData"]>({
        query: sql`SELECT customUrl, class_name, method_name FROM SFWizardComponent WHERE process_id = ${processId}`,
      }),
      execQuery<Call["customUrlParams"][number]>({
        query: sql`SELECT ParameterName AS name, ParameterValue AS value, ParameterType AS type FROM CustomActionParams
          WHERE DispatchProcessId = ${processId}`,
      }),
    ]);
    return { urlData, customUrlParams };
  }

  /**
   * Has the same shape as the answer for a process without any entries, so callers can't tell the
   * two apart.
   */
  protected override recover(): Call {
    return { urlData: {}, customUrlParams: [] };
  }
}

KLOR.Package("com.tarvonel.client.offline.sal.model.dpxdelivery.operations").Class(
  "GetUrlAndParameters",
  GetUrlAndParameters,
);
