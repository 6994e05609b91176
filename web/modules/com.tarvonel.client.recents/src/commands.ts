/*
 * Registers four command classes in one package: two made by relay with the name of a RECENTS
 * action, and two responders made by callBack.
 */
import { KLOR } from "#lib/utils";
import { callBack, relay } from "#modules/com.tarvonel.client.mvc/src/api";
import type {} from "#modules/com.tarvonel.client.offline.sal.model/src/recentsoperations";

const commands = KLOR.Package("com.tarvonel.client.recents.commands");
commands.Class("AddRecents", relay("RECENTS.ADD_RECENTS"));
commands.Class("GetRecents", relay("RECENTS.GET_RECENTS"));
commands.Class("AddRecentsResponder", callBack());
commands.Class("GetRecentsResponder", callBack());
