import { KLOR } from "#lib/utils";
import { type Ask, Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import { partsOf } from "../machines.ts";
import type { Machine } from "../requests.ts";

type Name = "ASTERWELL.GET_MORE_IBS";

/** Reads the machines that a machine is made of, when it is opened. */
export class GetMoreIBs extends Operation<Name> {
  protected override perform({ parentIBId, filters }: Ask<Name>): Promise<Machine[]> {
    return partsOf(parentIBId, filters);
  }
}

KLOR.Package("com.tarvonel.client.asterwell.offline.model.operations").Class("GetMoreIBs", GetMoreIBs);
