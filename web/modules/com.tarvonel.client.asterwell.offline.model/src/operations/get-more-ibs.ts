import { KLOR } from "#lib/utils";
import type { Ask } from "#modules/com.tarvonel.client.mvc/src/api";
import { ExplorerOperation } from "../explorer-operation.ts";
import type { Machine } from "../requests.ts";
import { partsOf } from "../tree/machines.ts";

type Name = "ASTERWELL.GET_MORE_IBS";

/** Reads a machine's direct parts when it is opened in the tree. */
export class GetMoreIBs extends ExplorerOperation<Name> {
  protected override readonly failure = [];

  protected override async perform({ parentIBId, filters, page, fields }: Ask<Name>): Promise<Machine[]> {
    return (page ?? 1) > 1 ? [] : partsOf(parentIBId, filters, fields); // the first page has them all
  }
}

KLOR.Package("com.tarvonel.client.asterwell.offline.model.operations").Class("GetMoreIBs", GetMoreIBs);
