import { KLOR, withFallback } from "#lib/utils";
import { AbstractSync } from "#modules/com.tarvonel.client.dpxconsole/src/api";
import { Facade, type LoginInfo } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";
import { Cache, type UserInfo } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import type { SyncService } from "../sync-manager/sync-service.ts";
import { applyDeviceLocale } from "./locale.ts";
import { readSyncSettings, readValues, type SettingValue, type SyncSetting } from "./sync-settings.ts";

export interface LastSync {
  /** The server's time of the last data sync. */
  time?: string;
  /** The technician whose data the device holds, if that is who has signed in. */
  user?: UserInfo;
}

/** Most callers await the answer. Others give a callback, and the object that it is called on: it hears false if there is nothing. */
export type Asker<Answer> = [context?: unknown, callback?: (answer: NonNullable<Answer> | false) => void];

type Found<Keys> = Keys extends string ? string | undefined : Record<string, string>;

/** A synchronizer that knows whose data the device holds, since when, and how the office wants it to sync. */
export abstract class InformedSync extends AbstractSync<SyncService> {
  protected readonly logger = KLOR.getLoggingService().getLogger("CONSOLE-SYNC-IMPL");
  #settings?: Record<SyncSetting, SettingValue>;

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

  /** The technician whose data the device holds, if that is who has signed in. */
  getSyncUserInfo(...asker: Asker<UserInfo>): Promise<UserInfo | undefined> {
    return tell(this.#findOwner(), asker);
  }

  /** Answers the value of one key, or an object with those values of several keys that there are. */
  getCacheValue<Keys extends string | string[]>(
    keys: Keys,
    _areMany = Array.isArray(keys),
    ...asker: Asker<Found<Keys>>
  ): Promise<Found<Keys>> {
    return tell(readFound("ClientCache", "key", keys), asker);
  }

  /** Answers the office's settings in the same way. */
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

  /** Notes how the device shows dates and numbers, with the technician's data. */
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

  /** The technician whose data the device holds, completed by what the device says, if that is who has signed in. */
  protected ownedBy(login: LoginInfo, owner?: UserInfo): UserInfo | undefined {
    const version = login.AppVersion || KLOR.getClient().getApplicationParameter("app-version");
    Object.assign(KLOR.getClient(), { ClientVersion: version });
    this.logger.info(`Current App Version: ${version}`);
    if (!owner || !isSameTechnician(login, owner)) return undefined;
    const reSync = ["true", "1"].includes(String(login.IsSyncOnLogin).toLowerCase());
    return { ...owner, Timezone: login.TimeZone, TimezoneOffset: login.TimeZoneOffSet, reSync };
  }

  async #findOwner(): Promise<UserInfo | undefined> {
    const user = await this.getLastSyncUser();
    if (!user) return undefined;
    const login = await this.getLoginInfo();
    if (!login) this.logger.error("Unable to retrieve login info from native client");
    return login && this.ownedBy(login, user);
  }
}

async function tell<Answer>(answer: PromiseLike<Answer>, [context, callback]: Asker<NoInfer<Answer>>): Promise<Answer> {
  const found = await answer;
  callback?.call(context, found ?? false);
  return found;
}

async function readFound<Keys extends string | string[]>(
  table: "MobileDeviceSettings" | "ClientCache",
  keyColumn: "setting_id" | "key",
  keys: Keys,
): Promise<Found<Keys>> {
  const values = await readValues(table, keyColumn, [keys].flat());
  return (typeof keys === "string" ? values[keys] : values) as Found<Keys>;
}

/** Compares names, or ids if the office has given the technician another name. The name of a copied org's user differs. */
function isSameTechnician({ UserName, IdentityURL = "" }: LoginInfo, { UserLogin, OrgId, UserId }: UserInfo): boolean {
  return UserName === UserLogin || IdentityURL.endsWith(`/${OrgId}/${UserId}`);
}
