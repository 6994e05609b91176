import { KLOR } from "#lib/utils";
import { type Ask, Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import type { Ancestor } from "../requests.ts";
import { ancestorsOf } from "../tree/family.ts";

type Name = "ASTERWELL.GET_ALL_PARENT_IBS";

/** Reads the machines above a machine, so that the tree can open them. */
export class GetAllParentIBs extends Operation<Name> {
  protected override perform({ record }: Ask<Name>): PromiseLike<Ancestor[]> {
    return ancestorsOf(record.Id);
  }

  protected override recover(): Ancestor[] {
    return [];
  }
}

KLOR.Package("com.tarvonel.client.asterwell.offline.model.operations").Class("GetAllParentIBs", GetAllParentIBs);
