/*
 * Translates the question into the arguments of the shared lookUp and reduces its result to what a
 * list needs: a description of the search, the rows with their shown columns, the names of these
 * columns, and the filters. answersTo then adds the tree node that the request came with.
 */
import { KLOR } from "#lib/utils";
import type { Answer, Ask } from "#modules/com.tarvonel.client.mvc/src/api";
import { shownFilters } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations/lookup/filters";
import { describeSearch } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations/lookup/get-lookup-config";
import { lookUp } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations/lookup/look-up";
import { ExplorerOperation, type ForeignRequest } from "../explorer-operation.ts";
import type { Values } from "../requests.ts";

type Name = "ASTERWELL.GET_LOOKUPCONFIG";

/** Finds records with the search that the office has configured for their object, as the application's own lookups do. */
export class GetLookupConfig extends ExplorerOperation<Name> {
  protected override async perform(question: Ask<Name>): Promise<Answer<Name>> {
    // The two query switches arrive as text, and only the exact text "true" turns them on; a
    // missing value counts as off. A missing callType becomes "BOTH".
    const found = await lookUp({
      ObjectName: question.objectName,
      KeyWord: question.keyword,
      SearchOperator: question.searchOperator,
      callType: question.callType ?? "BOTH",
      LookupRecordId: question.LookupRecordId,
      RecordId: question.recordId,
      searchesNeighbour: question.doQueryQDL === "true",
      searchOnlineRecord: question.doQueryOnline === "true",
    });
    // Without a result from the lookup the answer is an empty object, the same as recover gives,
    // so callers have one case to handle.
    if (!found) return {};
    const displayCols = found.search.shown.map(({ field }) => field.name);
    const data = found.records.map(({ FieldMap }) => {
      // Keeps an entry only if it is of type "Result" and its column is shown. With Name and City
      // shown, a "Result" entry for Phone is dropped, and so is a Name entry of another type.
      const shown = FieldMap.filter(({ ftype, key }) => ftype === "Result" && displayCols.includes(key));
      return Object.fromEntries(shown.map(({ key, value }) => [key, value])) as Values;
    });
    return {
      namesearchinfo: describeSearch(found.search),
      data,
      displayCols,
      advFilters: shownFilters(found.search.filters),
    };
  }

  /** The device has no describe of the object. */
  protected override recover(): Answer<Name> {
    return {};
  }

  /**
   * Hands parentNodeId back with the result, since perform leaves it out of its answer.
   */
  protected override answersTo({ parentNodeId }: ForeignRequest, found: Answer<Name>): unknown[] {
    return [{ ...found, parentNodeId }];
  }
}

KLOR.Package("com.tarvonel.client.asterwell.offline.model.operations").Class("GetLookupConfig", GetLookupConfig);
