/*
 * Reads one record of a given object by any of the ids that the change log holds for it, and
 * answers with the first row found.
 */
import { KLOR } from "#lib/utils";
import { type Ask, Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import { readOrRetry } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";
import { selectFrom } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { changeLog } from "../edits/change-log.ts";
import type { StoredRecord } from "../records.ts";

type Name = "ASTERWELL.GET_PAGEDATA";

/** Reads a record with all its columns. */
export class GetPageData extends Operation<Name> {
  protected override async perform({ objectName, id }: Ask<Name>): Promise<StoredRecord | undefined> {
    // The id asked for need not be the one the row is stored under, so the query takes the whole
    // list of ids. Without a match, record is undefined.
    const [record] = await readOrRetry<StoredRecord>({
      query: selectFrom<string>(objectName, { Id: changeLog().allIdsOf(id) }),
    });
    return record;
  }

  protected override recover(): undefined {}
}

KLOR.Package("com.tarvonel.client.asterwell.offline.model.operations").Class("GetPageData", GetPageData);
