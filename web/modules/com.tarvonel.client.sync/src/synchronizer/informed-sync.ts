import { Answer, KLOR, succeeds, withFallback } from "#lib/utils";
import { AbstractSync } from "#modules/com.tarvonel.client.dpxconsole/src/api";
import { Facade, type LoginInfo, NO_DELAY } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";
import { Cache, type UserInfo } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { applyDeviceLocale } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/device-locale";
import type { SyncType } from "../api.ts";
import type { SyncService } from "../sync-manager/sync-service.ts";
import { readSyncSettings, readValues, type SettingValue, type SyncSetting } from "./sync-settings.ts";

export interface LastSync {
  /** The server's time of the last data sync. */
  time?: string;
  /** The technician whose data the device holds. Undefined if somebody else has signed in. */
  user?: UserInfo;
}

/** Most callers await the answer. Others pass a callback, preceded by its `this`. It gets false if there is nothing. */
export type Asker<Result> = [context?: unknown, callback?: (answer: NonNullable<Result> | false) => void];

type Found<Keys> = Keys extends string ? string | undefined : Record<string, string>;

/**
 * The part of the synchronizer that only answers questions: whose data the device holds, when it last synced, how the office
 * wants it to sync, which run is in progress, whether there is a connection, and whether the technician may be disturbed.
 */
export abstract class InformedSync extends AbstractSync<SyncService> {
  protected readonly logger = KLOR.getLoggingService().getLogger("CONSOLE-SYNC-IMPL");
  #settings?: Record<SyncSetting, SettingValue>;
  /** The screens on which something is being edited, including those that others cover. */
  readonly #editors = new Set<unknown>();

  override getSyncManager(): SyncService {
    this.__syncManager ??= KLOR.getClient().getServiceInstance("com.tarvonel.client.syncmanager") as SyncService;
    return this.__syncManager;
  }

  getSyncType(): SyncType | undefined {
    return this.getSyncManager().getSyncType();
  }

  isSyncRunning(): boolean {
    return this.getSyncManager().getIsRunning();
  }

  isDataPurgeRunning(): boolean {
    return this.getSyncManager().isDataPurge(this.getSyncType());
  }

  isDataSyncRunning(): boolean {
    return this.getSyncManager().isDataSync(this.getSyncType());
  }

  isConfigSyncRunning(): boolean {
    return this.getSyncManager().isConfigSync(this.getSyncType());
  }

  isInitialSyncRunning(): boolean {
    return this.getSyncManager().isInitialSync(this.getSyncType());
  }

  isLocationSyncRunning(): boolean {
    return this.getSyncManager().isLocationSyncRunning();
  }

  /** Whether an edit made now belongs in the log of edits made during a sync. */
  isSuccessiveSyncEnabled(): boolean {
    return this.isSyncRunning();
  }

  async checkConnectivity(
    context?: unknown,
    callback?: (isConnected: boolean) => void,
    delay = NO_DELAY,
  ): Promise<boolean> {
    const isConnected = await succeeds(this.getSyncManager().checkConnectivity({ delay }));
    callback?.call(context, isConnected);
    return isConnected;
  }

  /**
   * Calls back with the technician who has signed in, or with false if the device doesn't hold their data, and with whether
   * there is a connection. Without a connection the user is undefined.
   */
  async getInitialUserInfoFromServer(
    context?: unknown,
    callback?: (user: UserInfo | false | undefined, isConnected: boolean) => void,
  ): Promise<void> {
    const isConnected = await this.checkConnectivity();
    const user = isConnected ? ((await this.getSyncUserInfo()) ?? false) : undefined;
    callback?.call(context, user, isConnected);
  }

  getLastSync(...asker: Asker<LastSync>): Promise<LastSync> {
    const lastSync = Promise.all([this.getLastSyncTime(), this.getSyncUserInfo()]);
    return tell(
      lastSync.then(([time, user]) => ({ time, user })),
      asker,
    );
  }

  getLastSyncTime(...asker: Asker<string>): Promise<string | undefined> {
    return this.getCacheValue("LAST_SYNC_TIME", false, ...asker);
  }

  getLastSyncUser(...asker: Asker<UserInfo>): Promise<UserInfo | undefined> {
    const user = this.getCacheValue("USER_INFO").then((text) => KLOR.toObject<UserInfo | "" | undefined>(text));
    return tell(
      user.then((found) => found || undefined),
      asker,
    );
  }

  /** The technician whose data the device holds. Undefined if somebody else has signed in. */
  getSyncUserInfo(...asker: Asker<UserInfo>): Promise<UserInfo | undefined> {
    return tell(this.#findOwner(), asker);
  }

  /** Returns the value of one key or, for several keys, an object with the values that exist. */
  getCacheValue<Keys extends string | string[]>(
    keys: Keys,
    _areMany = Array.isArray(keys),
    ...asker: Asker<Found<Keys>>
  ): Promise<Found<Keys>> {
    return tell(readFound("ClientCache", "key", keys), asker);
  }

  /** Returns the office's settings in the same way. */
  getSettingValue<Keys extends string | string[]>(
    ids: Keys,
    _areMany = Array.isArray(ids),
    ...asker: Asker<Found<Keys>>
  ): Promise<Found<Keys>> {
    return tell(readFound("MobileDeviceSettings", "setting_id", ids), asker);
  }

  getLoginInfo(...asker: Asker<LoginInfo>): Promise<LoginInfo | undefined> {
    const login = Facade.createLoginInfoRequest()
      .execute()
      .then(({ data }) => data || undefined);
    return tell(
      withFallback(login, () => undefined),
      asker,
    );
  }

  /** Stores how the device shows dates and numbers, together with the technician's data. */
  async refreshUserInfo(user: UserInfo, callback?: () => void, context?: unknown): Promise<void> {
    try {
      if (await applyDeviceLocale(user)) await Cache.writeObjectToDBCache("USER_INFO", user);
    } catch {
      this.logger.warning("Unable to update user info during sync");
    }
    callback?.call(context);
  }

  async refreshSyncSettingValues(callback?: () => void): Promise<void> {
    this.#settings = await readSyncSettings();
    callback?.call(this);
  }

  getSyncSettingValue(name: SyncSetting): SettingValue {
    return this.#settings?.[name] ?? false;
  }

  /** The technician whose data the device holds, with the device's time zone. Undefined if somebody else has signed in. */
  protected ownedBy(login: LoginInfo, owner?: UserInfo): UserInfo | undefined {
    const version = login.AppVersion || KLOR.getClient().getApplicationParameter("app-version");
    Object.assign(KLOR.getClient(), { ClientVersion: version });
    this.logger.info(`Current App Version: ${version}`);
    if (!owner || !isSameTechnician(login, owner)) return undefined;
    const reSync = ["true", "1"].includes(String(login.IsSyncOnLogin).toLowerCase());
    return { ...owner, Timezone: login.TimeZone, TimezoneOffset: login.TimeZoneOffSet, reSync };
  }

  bindPopUpEvents(): void {
    this.bind("EDITMODE_IN", ({ target }) => void this.#editors.add(target));
    this.bind("EDITMODE_OUT", ({ target }) => void this.#editors.delete(target));
    // the container fires this event before it interrupts the technician
    globalThis.addEventListener?.("interrupt", (event) => {
      if (!this.allowsPopUps) event.preventDefault();
    });
  }

  /** False while the technician edits something. */
  get allowsPopUps(): boolean {
    return this.#editors.size === 0 && !this.isTyping();
  }

  /**
   * Whether the technician is typing, perhaps in the explorer, which has a frame of its own. An empty field doesn't count: some
   * screens put the focus into their search box by themselves.
   */
  protected isTyping(): boolean {
    const focused = globalThis.document?.activeElement;
    if (focused?.matches("input, textarea")) return (focused as HTMLInputElement).value !== "";
    return focused?.matches("iframe") === true;
  }

  async #findOwner(): Promise<UserInfo | undefined> {
    const user = await this.getLastSyncUser();
    if (!user) return undefined;
    const login = await this.getLoginInfo();
    if (!login) this.logger.error("Unable to retrieve login info from native client");
    return login && this.ownedBy(login, user);
  }
}

function tell<Result>(work: PromiseLike<Result>, [context, callback]: Asker<NoInfer<Result>>): Answer<Result> {
  return Answer.of(work).done((found) => callback?.call(context, found ?? false));
}

async function readFound<Keys extends string | string[]>(
  table: "MobileDeviceSettings" | "ClientCache",
  keyColumn: "setting_id" | "key",
  keys: Keys,
): Promise<Found<Keys>> {
  const values = await readValues(table, keyColumn, [keys].flat());
  return (typeof keys === "string" ? values[keys] : values) as Found<Keys>;
}

/**
 * Compares the names, or else the ids, since the office may have changed the technician's name. Users have other names in a
 * copy of the org, so a technician who signs in there counts as somebody else.
 */
function isSameTechnician({ UserName, IdentityURL = "" }: LoginInfo, { UserLogin, OrgId, UserId }: UserInfo): boolean {
  return UserName === UserLogin || IdentityURL.endsWith(`/${OrgId}/${UserId}`);
}
