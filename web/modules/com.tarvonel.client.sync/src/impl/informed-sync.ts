import { KLOR } from "#lib/utils";
import { AbstractSync } from "#modules/com.tarvonel.client.dpxconsole/src/api";
import { Facade, type LoginInfo } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";
import { Cache, type UserInfo } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import type { SyncService } from "../syncservice/sync-service.ts";
import { applyDeviceLocale } from "./locale.ts";
import { readSyncSettings, readValues, type SettingValue, type SyncSetting } from "./sync-settings.ts";

export interface LastSync {
  /** The server's time of the last data sync. */
  time?: string;
  /** The technician whose data the device holds, if that is who has signed in. */
  user?: UserInfo;
}

/** A synchronizer that knows whose data the device holds, since when, and how the office wants it to sync. */
export abstract class InformedSync extends AbstractSync<SyncService> {
  protected readonly logger = KLOR.getLoggingService().getLogger("CONSOLE-SYNC-IMPL");
  #settings?: Record<SyncSetting, SettingValue>;

  async getLastSync(): Promise<LastSync> {
    const [time, user] = await Promise.all([this.getLastSyncTime(), this.getSyncUserInfo()]);
    return { time, user };
  }

  getLastSyncTime(): Promise<string | undefined> {
    return this.getCacheValue("LAST_SYNC_TIME");
  }

  async getLastSyncUser(): Promise<UserInfo | undefined> {
    const user = KLOR.toObject<UserInfo | "" | undefined>(await this.getCacheValue("USER_INFO"));
    return user || undefined;
  }

  /** The technician whose data the device holds, if that is who has signed in. */
  async getSyncUserInfo(): Promise<UserInfo | undefined> {
    const user = await this.getLastSyncUser();
    if (!user) return undefined;
    const login = await this.getLoginInfo();
    if (!login) this.logger.error("Unable to retrieve login info from native client");
    return login && this.ownedBy(login, user);
  }

  async getCacheValue(key: string): Promise<string | undefined> {
    return (await this.getCacheValues([key]))[key];
  }

  getCacheValues(keys: string[]): Promise<Record<string, string>> {
    return readValues("ClientCache", "key", keys);
  }

  async getSettingValue(id: string): Promise<string | undefined> {
    return (await this.getSettingValues([id]))[id];
  }

  getSettingValues(ids: string[]): Promise<Record<string, string>> {
    return readValues("MobileDeviceSettings", "setting_id", ids);
  }

  async getLoginInfo(): Promise<LoginInfo | undefined> {
    try {
      return (await Facade.createLoginInfoRequest().execute()).data || undefined;
    } catch {
      return undefined;
    }
  }

  /** Takes over how the device shows dates and numbers, and keeps it with the technician's data. */
  async refreshUserInfo(user: UserInfo): Promise<void> {
    try {
      if (await applyDeviceLocale(user)) await Cache.writeObjectToDBCache("USER_INFO", user);
    } catch {
      this.logger.warning("Unable to update user info during sync");
    }
  }

  async refreshSyncSettingValues(callback?: () => void): Promise<void> {
    this.#settings = await readSyncSettings();
    callback?.();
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
}

/** The office can give people another user name. A copy of the org knows them by the same ids, but it is another org. */
function isSameTechnician({ UserName, IdentityURL = "" }: LoginInfo, { UserLogin, OrgId, UserId }: UserInfo): boolean {
  return UserName === UserLogin || IdentityURL.endsWith(`/${OrgId}/${UserId}`);
}
