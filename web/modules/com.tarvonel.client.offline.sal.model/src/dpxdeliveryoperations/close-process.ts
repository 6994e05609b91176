import { KLOR } from "#lib/utils";
import { type Ask, Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import { removeOpenRecords, setOwnerId } from "../utils/sync-data/open-records.ts";

/** Releases the records that a page held open, so that other pages can edit them. */
export class CloseProcess extends Operation<"DPXDELIVERY.CLOSE_PROCESS"> {
  protected override perform({ requesterId }: Ask<"DPXDELIVERY.CLOSE_PROCESS">): undefined {
    removeOpenRecords(requesterId ?? null);
    setOwnerId(null);
  }
}

/** Does nothing: on a device, technicians choose the next step themselves. */
export class GetNextStepInfo extends Operation<"DPXDELIVERY.GET_NEXTSTEPINFO"> {
  protected override perform(): undefined {}
}

const operations = KLOR.Package("com.tarvonel.client.offline.sal.model.dpxdelivery.operations");
operations.Class("CloseProcess", CloseProcess);
operations.Class("GetNextStepInfo", GetNextStepInfo);
