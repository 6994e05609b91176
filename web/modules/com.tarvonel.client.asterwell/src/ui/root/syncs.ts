import { withFallback } from "#lib/utils";
import { ask } from "#modules/com.tarvonel.client.asterwell.offline.model/src/event-bus";
import { FERRODESK } from "#modules/com.tarvonel.client.asterwell.offline.model/src/ferrodesk";
import {
  explorerSync,
  type SyncOrder,
  type SyncType,
} from "#modules/com.tarvonel.client.asterwell.offline.model/src/sync-service";
import { confirm } from "#modules/com.tarvonel.client.asterwell.ui.components/src/widgets";
import { type Tag, translate, translateWords } from "#modules/com.tarvonel.client.asterwell.utils/src/translation";
import type { UnsentReasons } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/awaited-records";
import { application } from "../screen.ts";
import { DataSync } from "./data-sync.ts";
import type { Root } from "./root.ts";

/** Starts the syncs of a stand-alone explorer, and sends messages to Ferrodesk. */
export class Syncs {
  readonly #dataSync = new DataSync(this);

  constructor(private readonly root: Pick<Root, "handleProgress" | "handleFindAndGet">) {}

  startSync(type: SyncType, records: Omit<SyncOrder, "type"> = {}): void {
    const isInBackground = type === "incremental" || type === "insert_local_records";
    if (isInBackground) application().showDataLoading();
    else this.root.handleProgress({ syncType: type });
    explorerSync().start({ type, ...records });
  }

  /** Starts a data sync. Ferrodesk first sends the new records that records here refer to, which may take a while. */
  handleIncrementalSync(isAutomatic = false): void {
    application().showDataLoading();
    void this.#dataSync.start(isAutomatic);
  }

  /** Whether the latest data sync has started by itself, so that nobody wants to hear why it doesn't get on. */
  get isAutomatic(): boolean {
    return this.#dataSync.isAutomatic;
  }

  /** Called when Ferrodesk has sent its new records, or has refused to. */
  handleAnsweredInsert(hasSent: boolean, unsent?: UnsentReasons): void {
    this.#dataSync.goOn(hasSent, unsent);
  }

  async handlePurgeSync(): Promise<void> {
    if (await isSure("GRLENS001_TAG095", "GRLENS001_TAG096", "GRLENS001_TAG097")) this.startSync("purge");
  }

  async handleResetApplication(): Promise<void> {
    const loss = (await explorerSync().hasUnsentChanges())
      ? translateWords("Changes that were never sent to the server will be lost.")
      : "";
    const isWanted = await isSure("GRLENS001_TAG051", "GRLENS001_TAG034", "GRLENS001_TAG052", loss);
    if (isWanted) this.root.handleFindAndGet({ syncType: "reset" });
  }

  /** Resolves with whether Ferrodesk has received the request. */
  invokeFDSync(recordIds: string[]): PromiseLike<boolean> {
    const data = { recordIds };
    return this.invokeFDWithResponse({ action: "SYNC", operation: "INSERT_LOCAL_RECORDS", type: "REQUEST", data });
  }

  invokeFDWithResponse(message: object): PromiseLike<boolean> {
    return withFallback(ask("ASTERWELL.SEND_EXTERNAL_MSG", { appName: FERRODESK, message }), () => false);
  }
}

async function isSure(action: Tag, consequence: Tag, yes: Tag, loss = ""): Promise<boolean> {
  const title = `${translate(action)}?`;
  const no = translate("GRLENS001_TAG098");
  const message = `${translate(consequence)}\n${loss}`.trim();
  return (await confirm({ title, message, yes: translate(yes), no })) !== undefined;
}
