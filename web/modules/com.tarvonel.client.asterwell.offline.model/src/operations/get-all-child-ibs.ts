/*
 * Works in two steps: familyOf gives the ids of the machine and its parts, and machinesOf reads
 * the records for these ids. The filters apply only in the second step, so the family is gathered
 * without regard to them.
 */
import { KLOR } from "#lib/utils";
import type { Ask } from "#modules/com.tarvonel.client.mvc/src/api";
import { ExplorerOperation } from "../explorer-operation.ts";
import type { Machine } from "../requests.ts";
import { familyOf } from "../tree/family.ts";
import { machinesOf } from "../tree/machines.ts";

type Name = "ASTERWELL.GET_ALL_CHILD_IBS";

/** Reads a machine with all of its parts. */
export class GetAllChildIBs extends ExplorerOperation<Name> {
  protected override async perform({ targetId, filters }: Ask<Name>): Promise<Machine[]> {
    // The node type tells familyOf that the id is that of a machine.
    const family = await familyOf({ Id: targetId, nodeType: "IB" });
    return machinesOf(
      family.map(({ Id }) => Id),
      filters,
    );
  }

  protected override recover(): Machine[] {
    return [];
  }
}

KLOR.Package("com.tarvonel.client.asterwell.offline.model.operations").Class("GetAllChildIBs", GetAllChildIBs);
