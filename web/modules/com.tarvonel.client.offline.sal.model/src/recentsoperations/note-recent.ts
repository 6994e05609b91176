import { Event } from "#lib/api";
import { DatetimeUtil } from "#lib/datetimeutils";
import { KLOR } from "#lib/utils";
import type { RequestData } from "#modules/com.tarvonel.client.mvc/src/api";
import { getConsole } from "../utils/colleagues.ts";
import { MetaData } from "../utils.ts";
import type { Access } from "./requests.ts";

/** Adds a record to the recent ones. Nobody waits for it, and phones, which have no such list, ignore it. */
export function noteRecent(recordId: string, type: Access, objectName = MetaData.getTableForId(recordId) ?? ""): void {
  const lastAccessed = DatetimeUtil.getCurrentDatetimeGMT();
  const logger = KLOR.getLoggingService().getLogger("dpxsearch");
  const data: RequestData<"RECENTS.ADD_RECENTS"> = {
    request: { recordId, objectName, lastAccessed, nameField: MetaData.getNameField(objectName), type },
    responder: { result: () => logger.info("Added Record to Recents"), fault() {} },
  };
  getConsole()!.triggerEvent(new Event("RECENTS.ADD_RECENTS", undefined, data));
}
