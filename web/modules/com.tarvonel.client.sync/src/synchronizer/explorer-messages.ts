import type { AbstractApplication, Event } from "#lib/api";
import { KLOR, withFallback } from "#lib/utils";
import { Facade } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";
import { isInstalled } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice/other-application";
import { Cache, Data } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { getTableForId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/object-maps";
import { execQuery, runAsOne } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";
import { selectFrom } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import {
  reasonsFor,
  type UnsentReasons,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/awaited-records";
import { EXPLORER } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/explorer-copies";
import type { ExternalAnswer, SyncType } from "../api.ts";
import { SENT_RECORD } from "../upload/interrupted-renaming.ts";
import { renamingInValues } from "../upload/remote-ids.ts";

const HANDLER = "takeExplorerMessage";

/** The server's ids of records, by their ids on the device. A discarded record never gets one, and has an empty text here. */
type ServerIds = Record<string, string>;

interface Message {
  action: string;
  operation?: string;
  type?: "REQUEST" | "RESPONSE";
  data?: {
    recordIds?: string[];
    insertRecordsMap?: ServerIds;
    unsent?: UnsentReasons;
    error?: { type: string; message?: string };
  };
}

interface Synchronizer {
  processExternalRequest(request: { recordIds: string[] }): void;
  handleExternalResponse(answer: ExternalAnswer): void;
}

/**
 * A laptop may run an explorer of the installed base beside the application, with a database of its own. Each of the two asks
 * the other to send new records that its own records refer to, and is told their ids.
 */
export class ExplorerMessages {
  /** The ids of records that the explorer has asked for, until it gets an answer. */
  #asked: string[] = [];

  constructor(
    private readonly synchronizer: Synchronizer,
    console: AbstractApplication,
  ) {
    console.bind("INSERT_LOCAL_RECORDS", ({ data }: Event<{ requestData: { recordIds: string[] } }>) => {
      void this.#ask(data!.requestData);
    });
    if (!KLOR.getClient().isLaptop()) return;
    console.bind("SYNC_COMPLETED", ({ data }: Event<{ syncType: SyncType }>) => {
      void this.#followSync(data!.syncType);
    });
    console.bind("SYNC_FAILED", ({ data }: Event<{ syncType: SyncType; errorMessage?: string }>) => {
      if (data!.syncType === "INSERT_LOCAL_RECORDS") this.#refuse("SYNC_FAILED", data!.errorMessage);
    });
    console.bind("SYNC_REQUEST_REJECTED", () => this.#refuse("REQUEST_REJECTED"));
    Object.assign(globalThis, { [HANDLER]: (text: string) => void this.#take(KLOR.toObject<Message>(text)) });
    withFallback(Facade.createSetExternalHandlerRequest().execute({ handler: HANDLER }), () => undefined);
  }

  /** Asks the explorer to send records of its own. If there is none, the answer comes at once. */
  async #ask(data: { recordIds: string[] }): Promise<void> {
    try {
      if (!(await isInstalled(EXPLORER))) throw new Error("There is no explorer on this device");
      await this.#send({ type: "REQUEST", data });
    } catch (error) {
      this.synchronizer.handleExternalResponse({ error: String(error) });
    }
  }

  async #take({ operation, type, data = {} }: Message): Promise<void> {
    if (operation !== "INSERT_LOCAL_RECORDS") return;
    if (type === "REQUEST" && data.recordIds) {
      this.#asked.push(...data.recordIds);
      this.synchronizer.processExternalRequest({ recordIds: data.recordIds });
    } else if (type === "RESPONSE") {
      await Data.updateExternalLocalRecords(data);
      const renaming = Object.entries(data.insertRecordsMap ?? {}).flatMap(([localId, serverId]) =>
        renamingInValues({ localId, serverId }),
      );
      if (renaming.length > 0) await withFallback(runAsOne(renaming), () => []);
      this.synchronizer.handleExternalResponse(data);
    }
  }

  async #followSync(syncType: SyncType): Promise<void> {
    const asked = [...this.#asked];
    if (asked.length === 0) return;
    const rows = await Promise.all(asked.map(async (id) => [id, await Cache.readFromDBCache(SENT_RECORD + id)]));
    const known = rows.filter(([, serverId]) => serverId);
    // a data sync may have replaced the sync for the explorer, and sent these records itself
    if (syncType !== "INSERT_LOCAL_RECORDS" && known.length < asked.length) return;
    this.#asked = this.#asked.filter((id) => !asked.includes(id));
    const unsent = asked.filter((id) => !known.some(([each]) => each === id));
    const discarded = await discardedAmong(unsent);
    const waiting = unsent.filter((id) => !discarded.includes(id));
    await this.#answer({
      insertRecordsMap: Object.fromEntries([...known, ...discarded.map((id) => [id, ""])]),
      unsent: await reasonsFor(waiting, "error_message").catch(() => ({})),
    });
  }

  #refuse(type: string, message = ""): void {
    if (this.#asked.splice(0).length > 0) void this.#answer({ error: { type, message } });
  }

  #answer(data: NonNullable<Message["data"]>): PromiseLike<unknown> {
    return withFallback(this.#send({ type: "RESPONSE", data }), () => undefined);
  }

  #send(message: Omit<Message, "action" | "operation">) {
    const externalRequest = JSON.stringify({ action: "SYNC", operation: "INSERT_LOCAL_RECORDS", ...message });
    return Facade.createSendExternalRequest().execute({ appName: EXPLORER, externalRequest });
  }
}

async function discardedAmong(ids: string[]): Promise<string[]> {
  const found = ids.map(async (Id) => {
    const table = getTableForId(Id);
    const rows =
      table && (await withFallback(execQuery({ query: selectFrom<string>(table, { Id }) }), () => undefined));
    return rows?.length === 0 ? [Id] : [];
  });
  return (await Promise.all(found)).flat();
}
