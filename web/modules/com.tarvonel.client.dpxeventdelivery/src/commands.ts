/** The commands for the calendar's requests. Each only passes its request on to its operation. */
import { KLOR } from "#lib/utils";
import { relay, tellCaller } from "#modules/com.tarvonel.client.mvc/src/api";
import type {} from "#modules/com.tarvonel.client.offline.sal.model/src/dpxeventdeliveryoperations";

/**
 * DeliveryEngineImpl requests "DPXEVENTDELIVERY.GET_EVENT_DATA" by the same string when it reads
 * the calendar, so a renamed operation has to change in both places.
 */
const commands = KLOR.Package("com.tarvonel.client.dpxeventdelivery.commands");
commands.Class("GetData", relay("DPXEVENTDELIVERY.GET_EVENT_DATA"));
commands.Class("UpdateDate", relay("DPXEVENTDELIVERY.UPDATE_EVENT_DATE"));
commands.Class("DeleteData", relay("DPXEVENTDELIVERY.DELETE_EVENT_DATA"));
commands.Class("SaveNewEvent", relay("DPXEVENTDELIVERY.SAVE_NEW_EVENT"));
commands.Class("GetFirstEventProcess", relay("DPXEVENTDELIVERY.GET_FIRST_EVENT_PROCESS"));
commands.Class("GetEditableObjectNames", relay("DPXEVENTDELIVERY.GET_EDITABLE_OBJECTS"));
commands.Class("GetPriorityColors", relay("DPXEVENTDELIVERY.GET_PRIORITY_COLORS"));
commands.Class("RetrieveMobileSettings", relay("DPXEVENTDELIVERY.RETRIEVE_MOBILE_SETTINGS"));

/**
 * Only reading, deleting and changing a date have a responder here; the other commands above have
 * none beside them.
 */
const responders = KLOR.Package("com.tarvonel.client.dpxeventdelivery.responders");
// The caller's method is named by a string. DeliveryEngineImpl has one of this name, which also
// accepts a call without data and then keeps its present events.
responders.Class("GetEventDataResponder", tellCaller("onGetDataCompleted"));
responders.Class("DeleteEventDataResponder", tellCaller("onDeleteDataCompleted"));
responders.Class("UpdateEventDateResponder", tellCaller("onUpdateDateCompleted"));
