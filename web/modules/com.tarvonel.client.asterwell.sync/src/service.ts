import { EventDispatcher, News } from "#lib/api";
import { Deferred, KLOR, type Outcome, withFallback } from "#lib/utils";
import { sql } from "#lib/utils/sql";
import { type Cached, readCached } from "#modules/com.tarvonel.client.asterwell.offline.model/src/edits/own-cache";
import { explorer } from "#modules/com.tarvonel.client.asterwell.offline.model/src/explorer";
import { Http, RequestCanceled } from "#modules/com.tarvonel.client.asterwell.offline.model/src/org/http";
import type { DisplayTag } from "#modules/com.tarvonel.client.asterwell.offline.model/src/requests";
import {
  NeverFilled,
  type SyncOrder,
  type SyncService,
  type SyncState,
  type SyncStatus,
  type SyncType,
} from "#modules/com.tarvonel.client.asterwell.offline.model/src/sync-service";
import { Query, type QueryColumn } from "#modules/com.tarvonel.client.asterwell.offline.model/src/utils/query";
import { Facade, type LoginInfo } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";
import { resetAllJSCaches } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/cache/memory-cache";
import { noticesAsCodes } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/former-forms";
import type { ObjectDescribe } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/describes";
import { refillMetadataCaches } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/metadata-caches";
import { execQuery, readOrRetry, runAsOne } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";
import { selectFrom } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { UNSENT_IDS_OF_EXPLORER } from "./own-tables.ts";
import { TranslationProvider } from "./providers/translations.ts";
import { noteStored, type StoredRecords, SyncRun } from "./sync-run.ts";
import { SYNCS } from "./syncs.ts";
import { tellOfLostEdits } from "./upload/lost-edits.ts";

/** Syncs the explorer's own database, and tells the screens who is signed in and which fields the records have. */
export class Service extends EventDispatcher implements SyncService {
  totalStepCount = 0;
  __currentSyncType?: SyncType;
  #sync?: SyncRun;
  #state?: SyncState;
  readonly #waiting: SyncOrder[] = [];

  /** Only one run is active at a time. Another one waits, unless both show their progress on the screen: then it is ignored. */
  start(order?: SyncOrder): void {
    if (!order || explorer().isAppEmbedded()) return;
    if (!(order.type in SYNCS)) logger().warning("Invalid sync type!");
    else if (!this.#sync) void this.#run(order);
    else if (order.isAutomatic && this.#waiting.some(({ type }) => type === "incremental")) return;
    else if (!SYNCS[order.type].steps || !SYNCS[this.#sync.type].steps) this.#waiting.push(order);
  }

  notify(status: SyncStatus): void {
    logger().info(`SYNC.STATUS: ${status.type ?? ""} ${status.msg ?? ""}`);
    this.triggerEvent(new News("SYNC.STATUS", this, status));
  }

  /** Reports the outcome once, at the moment when the next run may begin. */
  async #run(order: SyncOrder): Promise<void> {
    const { type: syncType, isAutomatic } = order;
    const { msg, steps } = SYNCS[syncType];
    const sync = new SyncRun(order);
    this.#sync = sync;
    this.#state = sync.state;
    this.__currentSyncType = syncType;
    this.totalStepCount = steps ?? this.totalStepCount;
    if (msg) this.notify({ type: "start", msg, syncType });
    let end: SyncStatus;
    try {
      await this.#perform(sync);
      end = { type: "complete", msg: "Sync completed", syncType, ...(!steps && { state: sync.state }) };
      if (syncType === "incremental") logger().info("Data synced successfully!");
      if (syncType === "insert_local_records") logger().info("Records inserted successfully!");
    } catch (error) {
      if (error instanceof RequestCanceled) logger().info("Sync was canceled!");
      else {
        const message = this.#report(error);
        if (!isAutomatic) void tellLater(message);
      }
      end = { type: "canceled", msg: "Sync canceled", syncType };
    }
    sync.isOver = true;
    this.#sync = undefined;
    this.notify({ ...end, isAutomatic });
    void tellOfLostEdits();
    this.start(this.#waiting.shift());
  }

  async #perform(sync: SyncRun): Promise<void> {
    if (!sync.isInitial && (!(await cached("LastConfigSyncTime")) || (await this.hasUserChanged()))) {
      throw new Error("This device has no data of yours yet. Please find and get machines first.");
    }
    if (!sync.isInitial) await runAsOne(noticesAsCodes("Message"));
    await SYNCS[sync.type].perform(sync);
    if (!sync.bringsConfiguration) return;
    resetAllJSCaches();
    await refillMetadataCaches(this);
  }

  #report(error: unknown): string {
    logger().error(`The sync has failed: ${error}`);
    const { message: msg = String(error) } = error as Partial<Error>;
    this.notify({ type: "error", msg });
    return msg;
  }

  /** The results so far of the running sync, or those of the last one. */
  getSyncState(): SyncState | undefined {
    return this.#state;
  }

  /** For code that writes records itself during a run. */
  updateSyncState(stored: StoredRecords): void {
    if (this.#state) noteStored(this.#state, stored);
  }

  getQueryObject(options?: { query?: string }): Query {
    return new Query(options);
  }

  getHttpObject(): Http {
    return new Http();
  }

  getAttributeArrayFromCollection<Name extends string, Value>(records: Record<Name, Value>[], name: Name): Value[] {
    return records.map((record) => record[name]);
  }

  /** The columns for an object's table. Without a describe, they are taken from the records. */
  getTableInfoFromDescribe(
    describe: string | Pick<ObjectDescribe, "name" | "fields">,
    records: object[] = [],
  ): { name: string; columns: QueryColumn[] } {
    const { name, fields = [] } = KLOR.toObject<Pick<ObjectDescribe, "name" | "fields">>(describe);
    const named = fields.length > 0 ? fields.map((field) => field.name) : Object.keys(records[0] ?? {});
    const columns = named
      .filter((column) => column !== "attributes")
      .map((column) => ({ name: column, type: "VARCHAR", ...(column === "Id" && { isUnique: true }) }));
    return { name, columns };
  }

  getUserInfo(): Outcome<Partial<LoginInfo>> {
    return withFallback(
      Facade.createLoginInfoRequest()
        .execute(undefined)
        .then(({ data }) => data),
      () => ({}),
    );
  }

  /** Whether the data belongs to another technician. False if the device doesn't say who is signed in. */
  hasUserChanged(): Outcome<boolean> {
    return withFallback(this.#isOthers(), () => false);
  }

  async #isOthers(): Promise<boolean> {
    const known = await cached("UserInfo");
    if (!known) return true;
    const [before, now] = [KLOR.toObject<Partial<LoginInfo>>(known), await this.getUserInfo()];
    return Boolean(before.UserName && now.UserName) && !isSameTechnician(before, now);
  }

  /** Whether the device has changes that the org hasn't received. True if that can't be found out. */
  async hasUnsentChanges(): Promise<boolean> {
    const unsent = await withFallback(execQuery({ query: sql`${UNSENT_IDS_OF_EXPLORER} LIMIT 1` }), () => [{}]);
    return unsent.length > 0;
  }

  /** Fails if the device was never filled. Callbacks run with `context` as `this`. */
  getLastConfigSyncDetails(context: unknown = this): Outcome<{ Key: string; Value: string }[]> {
    const answer = new Deferred<{ Key: string; Value: string }[]>();
    cached("LastConfigSyncTime").then(
      (Value) => {
        if (Value) answer.resolveWith(context, [[{ Key: "LastConfigSyncTime", Value }]]);
        else answer.rejectWith(context, [new NeverFilled()]);
      },
      (reason) => void answer.rejectWith(context, [reason]),
    );
    return answer.promise();
  }

  getSObjectInfo(objectName: string): Outcome<ObjectDescribe | undefined> {
    return this.getSObjectInfos([objectName]).then((infos) => infos?.[0]);
  }

  getSObjectInfos(objectNames: string[]): Outcome<ObjectDescribe[] | undefined> {
    const query = selectFrom("SFObjectDescribe", { object_name: objectNames });
    const read = withFallback(readOrRetry<{ object_describe: string }>({ query }), () => []);
    return read.then((rows) => (rows.length > 0 ? this.getLabelDetail(rows) : undefined));
  }

  getLabelDetail(rows: { object_describe: string }[]): ObjectDescribe[] {
    return rows.map((row) => KLOR.toObject<ObjectDescribe>(row.object_describe));
  }

  getObjectName(): Outcome<{ name: string }[] | undefined> {
    const query = sql`SELECT name FROM sqlite_master WHERE type = 'table'`;
    const read = withFallback(readOrRetry<{ name: string }>({ query }), () => []);
    return read.then((tables) => (tables.length > 0 ? tables : undefined));
  }

  /** With `reset`, the texts are first fetched from the org. Answers through the given deferred, if there is one. */
  getTranslations(reset: boolean, given?: Deferred<DisplayTag[]> | null): Outcome<DisplayTag[]> {
    const answer = given ?? new Deferred<DisplayTag[]>();
    this.#readTranslations(reset).then(
      (texts) => answer.resolve(texts),
      (reason) => answer.reject(reason),
    );
    return answer.promise();
  }

  async #readTranslations(reset: boolean): Promise<DisplayTag[]> {
    if (reset) await this.#fetchTranslations();
    // texts without a tag belong to every part of the application
    const common = sql`module_id IN ('COMMON', '')`;
    const ours = sql`tag_id LIKE 'GRLENS%' OR tag_id LIKE 'IPAD%' OR ${common}`;
    const query = sql`SELECT * FROM MobileDeviceTags WHERE value <> '' AND (${ours})`;
    return withFallback(execQuery<DisplayTag>({ query }), () => []);
  }

  /** If the org doesn't answer, the texts stay as they are. */
  async #fetchTranslations(): Promise<void> {
    const provider = new TranslationProvider(new SyncRun({ type: "config" }));
    try {
      await provider.run();
      await runAsOne(provider.cleanup());
    } catch (error) {
      this.#report(error);
    }
  }
}

function logger() {
  return KLOR.getLoggingService().getLogger();
}

async function tellLater(message: string): Promise<void> {
  await explorer().workEnds();
  explorer().showQuickMessage("error", message);
}

/**
 * The office can give a technician another user name. The identity address still ends with the same ids of org and technician.
 */
function isSameTechnician(before: Partial<LoginInfo>, now: Partial<LoginInfo>): boolean {
  const idsOf = ({ IdentityURL = "" }: Partial<LoginInfo>) => IdentityURL.split("/").slice(-2).join("/");
  return before.UserName === now.UserName || (idsOf(before) !== "" && idsOf(before) === idsOf(now));
}

/** A value that the last sync has stored. Before the first sync, even the table is missing. */
async function cached(key: keyof Cached): Promise<string | undefined> {
  const tables = await execQuery({ query: sql`SELECT name FROM sqlite_master WHERE name = 'ClientCache'` });
  return tables.length > 0 ? readCached(key) : undefined;
}

KLOR.Package("com.tarvonel.client.asterwell.sync.service.impl").Class("Service", Service);
