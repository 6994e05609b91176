/** The commands with which screens ask about syncs. */
import { KLOR } from "#lib/utils";
import { relay } from "#modules/com.tarvonel.client.mvc/src/api";
import "#modules/com.tarvonel.client.offline.sal.model/src/syncoperations";

KLOR.Package("com.tarvonel.client.sync.commands").Class("GetSyncStatus", relay("SYNC.GET_SYNC_STATUS"));
