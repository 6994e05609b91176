/*
 * Searches the device first and turns to addFromFerrodesk only if more records are wanted and
 * could be found. The list is cut to the configured limit and sorted by name.
 */
import { isTrue, KLOR } from "#lib/utils";
import type { Ask } from "#modules/com.tarvonel.client.mvc/src/api";
import { explorer } from "../explorer.ts";
import { ExplorerOperation, type ForeignRequest } from "../explorer-operation.ts";
import type { Values } from "../requests.ts";
import { addFromFerrodesk, byName, searchDevice } from "../search/record-search.ts";

type Name = "ASTERWELL.GET_RECORDS";

/** Finds the records that a field may refer to. */
export class GetRecords extends ExplorerOperation<Name> {
  protected override async perform(search: Ask<Name>): Promise<Values[]> {
    const limit = explorer().getSearchResultsLimit();
    const own = await searchDevice(search);
    // A full list needs no additions: with a limit of 50, 50 own records end the search, while 49
    // let it go on if doQueryQDL is set.
    const isComplete = !isTrue(search.doQueryQDL) || search.objectName === "SFRecordName" || own.length === limit;
    const found = isComplete ? own : await addFromFerrodesk(own, search);
    // The cut comes before the sort, so names order the kept records but don't decide which are
    // kept.
    return found.slice(0, limit).sort(byName);
  }

  protected override recover(): Values[] {
    return [];
  }

  /**
   * The receiver gets three separate values: the records, whether there are any, and the node they
   * were asked for.
   */
  protected override answersTo({ parentNodeId }: ForeignRequest, records: Values[]): unknown[] {
    return [records, records.length > 0, parentNodeId];
  }
}

KLOR.Package("com.tarvonel.client.asterwell.offline.model.operations").Class("GetRecords", GetRecords);
