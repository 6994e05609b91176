import { KLOR } from "#lib/utils";
import { type Ask, Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import { replyOf, type WizardReply } from "../dpwdeliveryutils/wizard-reply.ts";
import { Utils } from "../dpwdeliveryutils.ts";
import { Data, type OfflineRecord } from "../utils.ts";

type Request = "DPWDELIVERY.GET_WIZARD_INFO";

declare module "#modules/com.tarvonel.client.mvc/src/api" {
  interface Requests {
    "DPWDELIVERY.GET_WIZARD_INFO": {
      ask: {
        RecordId: string;
        /** The record itself, if whoever asks has it already. */
        Record?: OfflineRecord | null;
        objectName?: string;
        ActionTypes?: string[];
      };
      answer: WizardReply;
    };
  }
}

/** Tells what can be done with a record: its wizards with their steps, as far as the device knows them. */
export class GetWizardInfo extends Operation<Request> {
  protected override async perform({ RecordId, Record }: Ask<Request>): Promise<WizardReply> {
    const record = await readRecord(RecordId, Record);
    return { DPWs: replyOf(await Utils.processWizardRawData(record)), RecordId, Record: record };
  }
}

async function readRecord(Id: string, known?: OfflineRecord | null): Promise<OfflineRecord> {
  try {
    return await Data.getRecord({ Id, record: known ?? undefined, convertPicklists: true });
  } catch (reason) {
    const logger = KLOR.getLoggingService().getLogger("com.tarvonel.client.offline.sal.model.dpwdelivery");
    logger.error(`Failed to get record for dpw:${reason}`);
    throw reason;
  }
}

KLOR.Package("com.tarvonel.client.offline.sal.model.dpwdelivery.operations").Class("GetWizardInfo", GetWizardInfo);
