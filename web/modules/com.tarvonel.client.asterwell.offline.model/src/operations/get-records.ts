import { KLOR } from "#lib/utils";
import { type Ask, Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import { explorer } from "../explorer.ts";
import type { Values } from "../requests.ts";
import { addFromFerrodesk, byName, searchDevice } from "../search/record-search.ts";

type Name = "ASTERWELL.GET_RECORDS";

/** Finds the records that a field may refer to. */
export class GetRecords extends Operation<Name> {
  protected override async perform(search: Ask<Name>): Promise<Values[]> {
    const limit = explorer().getSearchResultsLimit();
    const own = await searchDevice(search);
    const isComplete = !search.doQueryQDL || search.objectName === "SFRecordName" || own.length === limit;
    const found = isComplete ? own : await addFromFerrodesk(own, search);
    return found.slice(0, limit).sort(byName);
  }

  protected override recover(): Values[] {
    return [];
  }
}

KLOR.Package("com.tarvonel.client.asterwell.offline.model.operations").Class("GetRecords", GetRecords);
