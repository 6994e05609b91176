/** Messages from Ferrodesk to a stand-alone explorer, and how the explorer reacts to them. */
import type { Event } from "#lib/api";
import { KLOR, withFallback } from "#lib/utils";
import { alert } from "#modules/com.tarvonel.client.asterwell.ui.components/src/widgets";
import { translate, translateWords } from "#modules/com.tarvonel.client.asterwell.utils/src/translation";
import { Facade } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";
import {
  type SentRecords,
  updateExternalLocalRecords,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/writing/external-records";
import type { LaunchMessage } from "../launch-message.ts";
import type { Application } from "./application.ts";

const HANDLER = "takeExternalMessage";

/** Shown if Ferrodesk gives no reason, which means that it is busy with another sync. */
const REFUSED = "The other application can't send its new records now. Changes that refer to them are sent later.";

type Answer = SentRecords & { error?: { type: string; message?: string } };

/** Listens to Ferrodesk. The container has kept the messages that it sent before the page was loaded. */
export function hearFerrodesk(application: Application): void {
  KLOR.getClient().bind("EXTERNAL_MESSAGE", ({ data }: Event) => {
    void followFerrodesk(application, KLOR.toObject<LaunchMessage>(data));
  });
  const take = (text: string) => application.announce(KLOR.toObject<LaunchMessage>(text));
  Object.assign(globalThis, { [HANDLER]: take });
  withFallback(Facade.createSetExternalHandlerRequest().execute({ handler: HANDLER }), () => undefined);
}

export async function followFerrodesk(
  application: Application,
  { action, operation, type, data }: LaunchMessage,
): Promise<void> {
  if (action !== "SYNC") return;
  const root = application.getRootContainer();
  if (operation === "INITIAL") return root.handleFindAndGet({ syncType: "initial" });
  if (type === "REQUEST") {
    if (operation !== "INSERT_LOCAL_RECORDS") return;
    const { recordIds } = data as { recordIds: string[] };
    root.handleInsertRecordsSync(recordIds);
    return;
  }
  const { error, insertRecordsMap, unsent } = (data ?? {}) as Answer;
  if (operation === "INSERT_LOCAL_RECORDS") {
    if (error && !root.__syncs.isAutomatic) await tell(error);
    await updateExternalLocalRecords({ insertRecordsMap });
    root.__syncs.handleAnsweredInsert(Object.keys(insertRecordsMap ?? {}).length > 0, unsent);
  } else if (operation === "INCREMENTAL" && type === "RESPONSE" && !error) root.handleIncrementalSync();
}

/** Shows why Ferrodesk could not sync. */
export function tell({ type, message }: NonNullable<Answer["error"]>): PromiseLike<unknown> {
  const title = translate(type === "SYNC_FAILED" ? "GRLENS001_TAG057" : "GRLENS001_TAG056");
  return alert({ title, message: message || translateWords(REFUSED) });
}
