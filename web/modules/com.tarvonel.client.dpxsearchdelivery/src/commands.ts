/** The commands for the requests of searches. All but one only pass their request on to its operation. */
import { KLOR } from "#lib/utils";
import type { FeatureEngine } from "#modules/com.tarvonel.client.dpxconsole/src/api";
import type { StateRequest } from "#modules/com.tarvonel.client.dpxconsole/src/impl/messages";
import { Command, relay, tellCaller } from "#modules/com.tarvonel.client.mvc/src/api";
import type {} from "#modules/com.tarvonel.client.offline.sal.model/src/dpxsearchdeliveryoperations";

/**
 * Adds this request to the shared Requests type, so that Command can be given its name and its
 * argument is typed. The key must match the name used by the class below.
 */
declare module "#modules/com.tarvonel.client.mvc/src/api" {
  interface Requests {
    "DPXSEARCHDELIVERY.CHANGE_APP_STATE": { ask: { deliveryEngine: FeatureEngine; state: StateRequest } };
  }
}

/**
 * The request carries the engine that it concerns, so the command calls that engine directly
 * instead of relaying to an operation.
 */
class ChangeApplicationState extends Command<"DPXSEARCHDELIVERY.CHANGE_APP_STATE"> {
  override executeAsync({ deliveryEngine, state }: { deliveryEngine: FeatureEngine; state: StateRequest }): void {
    deliveryEngine.changeApplicationState(state);
  }
}

/**
 * Commands are registered under text names, so the compiler won't notice if a renamed class no
 * longer matches a lookup by name.
 */
const commands = KLOR.Package("com.tarvonel.client.dpxsearchdelivery.commands");
// Each relay ties a class name to the request that it passes on; the two must be changed as a
// pair.
commands.Class("GetSearchInfo", relay("DPXSEARCHDELIVERY.GET_SEARCH_INFO"));
commands.Class("GetSearchResults", relay("DPXSEARCHDELIVERY.GET_SEARCH_RESULTS"));
commands.Class("GetUserInfo", relay("DPXSEARCHDELIVERY.GET_USERINFO"));
commands.Class("GetOnlineResults", relay("DPXSEARCHDELIVERY.GET_ONLINE_RESULTS"));
commands.Class("DownloadRecordOnDemand", relay("DPXSEARCHDELIVERY.DOWNLOAD_RECORD_ON_DEMAND"));
commands.Class("GetSearchResultLimitSettings", relay("DPXSEARCHDELIVERY.GET_SEARCH_RESULT_LIMIT_SETTINGS"));
commands.Class("ChangeApplicationState", ChangeApplicationState);

// Of the requests above, only GET_SEARCH_INFO gets a responder here, which is given the name of
// the callback as text.
KLOR.Package("com.tarvonel.client.dpxsearchdelivery.responders").Class(
  "GetSearchInfoResponder",
  tellCaller("onGetSearchInfoCompleted"),
);
