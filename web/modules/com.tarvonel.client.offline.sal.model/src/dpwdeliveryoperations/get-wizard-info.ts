/*
 * Answers the request for the wizards of a record. The record is obtained first, from the caller
 * or by its id, then `Utils` finds its wizards and `replyOf` turns them into the form of the
 * reply. The class is registered with KLOR under its package name when the module loads.
 */
import { KLOR } from "#lib/utils";
import { type Ask, Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import { replyOf, type WizardReply } from "../dpwdeliveryutils/wizard-reply.ts";
import { Utils } from "../dpwdeliveryutils.ts";
import { Data, type OfflineRecord } from "../utils.ts";

type Request = "DPWDELIVERY.GET_WIZARD_INFO";

/**
 * Adds the request to the shared interface, from which `Ask` derives the type of the argument of
 * `perform`.
 */
declare module "#modules/com.tarvonel.client.mvc/src/api" {
  interface Requests {
    "DPWDELIVERY.GET_WIZARD_INFO": {
      ask: {
        RecordId: string;
        /** The record itself, if the caller already has it. */
        Record?: OfflineRecord | null;
        objectName?: string;
        ActionTypes?: string[];
      };
      answer: WizardReply;
    };
  }
}

/** Returns the wizards of a record with their steps, as far as the device knows them. */
export class GetWizardInfo extends Operation<Request> {
  protected override async perform({ RecordId, Record }: Ask<Request>): Promise<WizardReply> {
    const record = await Data.getRecord({
      Id: RecordId,
      record: Record ?? undefined,
      convertPicklists: true,
      onError: (reason) => logger().error(`Failed to get record for dpw:${reason}`),
    });
    // Returns the record that the wizards were found for, as `Data.getRecord` delivered it, and
    // not the one the caller passed in.
    return { DPWs: replyOf(await Utils.processWizardRawData(record)), RecordId, Record: record };
  }
}

function logger() {
  return KLOR.getLoggingService().getLogger("com.tarvonel.client.offline.sal.model.dpwdelivery");
}

KLOR.Package("com.tarvonel.client.offline.sal.model.dpwdelivery.operations").Class("GetWizardInfo", GetWizardInfo);
