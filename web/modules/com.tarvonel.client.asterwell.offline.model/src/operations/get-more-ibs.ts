import { KLOR } from "#lib/utils";
import { type Ask, Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import type { Machine } from "../requests.ts";
import { partsOf } from "../tree/machines.ts";

type Name = "ASTERWELL.GET_MORE_IBS";

/** Reads a machine's direct parts when it is opened in the tree. */
export class GetMoreIBs extends Operation<Name> {
  protected override perform({ parentIBId, filters }: Ask<Name>): Promise<Machine[]> {
    return partsOf(parentIBId, filters);
  }
}

KLOR.Package("com.tarvonel.client.asterwell.offline.model.operations").Class("GetMoreIBs", GetMoreIBs);
