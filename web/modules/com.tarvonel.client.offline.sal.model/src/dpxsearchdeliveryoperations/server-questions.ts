/** Requests that need the server. */
import { KLOR } from "#lib/utils";
import { type Answer, type Ask, Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import { getSyncManager } from "../utils/colleagues.ts";

type Search = "DPXSEARCHDELIVERY.GET_ONLINE_RESULTS";
type Download = "DPXSEARCHDELIVERY.DOWNLOAD_RECORD_ON_DEMAND";

/** Searches the server for records that aren't on the device. */
export class GetOnlineResults extends Operation<Search> {
  protected override async perform(question: Ask<Search>): Promise<Answer<Search>> {
    return (await getSyncManager()!.getOnlineSearchResults({ data: question })).data;
  }

  /** After a failure, the device's own results stay as they are. */
  protected override recover(): undefined {}
}

/** Downloads a found record. A caller that cancels the download gets no answer. */
export class DownloadRecordOnDemand extends Operation<Download> {
  protected override perform(request: Ask<Download>): PromiseLike<Answer<Download>> {
    return getSyncManager()!.downloadRecordOnDemand(request);
  }
}

const operations = KLOR.Package("com.tarvonel.client.offline.sal.model.dpxsearchdelivery.operations");
operations.Class("GetOnlineResults", GetOnlineResults);
operations.Class("DownloadRecordOnDemand", DownloadRecordOnDemand);
