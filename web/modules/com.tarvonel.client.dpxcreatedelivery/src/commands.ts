/** The commands for the requests about new records. Each only passes its request on to its operation. */
import { KLOR } from "#lib/utils";
import { relay, tellCaller } from "#modules/com.tarvonel.client.mvc/src/api";
import type {} from "#modules/com.tarvonel.client.offline.sal.model/src/dpxcreatedeliveryoperations";

const commands = KLOR.Package("com.tarvonel.client.dpxcreatedelivery.commands");
commands.Class("GetCreateInfo", relay("DPXCREATEDELIVERY.GET_CREATE_PROCESSES_INFO"));
commands.Class("GetProcessId", relay("DPXCREATEDELIVERY.GET_PROCESS_ID"));
commands.Class("GetRecentsInfo", relay("DPXCREATEDELIVERY.GET_RECENTS_INFO"));
commands.Class("AddToRecents", relay("DPXCREATEDELIVERY.ADD_TO_RECENTS"));

KLOR.Package("com.tarvonel.client.dpxcreatedelivery.responders").Class(
  "GetCreateInfoResponder",
  tellCaller("onGetCreateInfoCompleted"),
);
