/** The commands for the requests about a product. Each only passes its request on to its operation. */
import { KLOR } from "#lib/utils";
import { callBack, relay } from "#modules/com.tarvonel.client.mvc/src/api";
import type {} from "#modules/com.tarvonel.client.offline.sal.model/src/troubleshootdeliveryoperations";

const commands = KLOR.Package("com.tarvonel.client.troubleshootdelivery.commands");
// `DeliveryEngineImpl` sends its requests under these same names, so a name changed here must
// change there too.
commands.Class("GetFeedInfo", relay("TROUBLESHOOTDELIVERY.GET_FEED_INFO"));
commands.Class("SaveFeedInfo", relay("TROUBLESHOOTDELIVERY.SAVE_FEED_INFO"));
commands.Class("GetProductDocuments", relay("TROUBLESHOOTDELIVERY.GET_PRODUCT_DOCUMENTS"));
commands.Class("GetProductManual", relay("TROUBLESHOOTDELIVERY.GET_PRODUCT_MANUAL"));
commands.Class("GetAllDocuments", relay("TROUBLESHOOTDELIVERY.GET_ALL_DOCUMENTS"));
commands.Class("DownloadDocumentOnDemand", relay("TROUBLESHOOTDELIVERY.DOWNLOAD_DOCUMENT_ON_DEMAND"));
// The responder's name is the request's name plus "Responder": "GetFeedInfo" gives
// "GetFeedInfoResponder". `GetProductDocuments` and `GetProductManual` are not in this list.
for (const request of ["GetFeedInfo", "SaveFeedInfo", "GetAllDocuments", "DownloadDocumentOnDemand"]) {
  commands.Class(`${request}Responder`, callBack());
}
