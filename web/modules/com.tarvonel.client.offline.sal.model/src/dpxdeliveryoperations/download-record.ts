import { KLOR } from "#lib/utils";
import { type Answer, type Ask, Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import { getSyncManager } from "../utils/colleagues.ts";

type Download = "DPXDELIVERY.DOWNLOAD_RECORD_ON_DEMAND";

/** Fetches a record that isn't on the device. A caller that cancels the download gets no answer. */
export class DownloadRecordOnDemand extends Operation<Download> {
  protected override perform(request: Ask<Download>): PromiseLike<Answer<Download>> {
    return getSyncManager()!.downloadRecordOnDemand(request);
  }
}

KLOR.Package("com.tarvonel.client.offline.sal.model.dpxdelivery.operations").Class(
  "DownloadRecordOnDemand",
  DownloadRecordOnDemand,
);
