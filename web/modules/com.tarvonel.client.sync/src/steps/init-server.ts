import { KLOR } from "#lib/utils";
import type { UserInfo } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { WITHOUT_TAG } from "#toolkit/core/texts";
import { takeCallbacks } from "../sync-step/callbacks.ts";
import { askDevice } from "../sync-step/device-requests.ts";
import { askServer, askWhoIsSignedIn } from "../sync-step/server-requests.ts";
import { serviceDataToObject } from "../sync-step/service-data.ts";
import { isTimeLogged, logContext } from "../sync-step/time-logs.ts";
import { askForTrunkInfo, keepUserInfo, readUserInfo } from "../sync-step/user-info.ts";
import { SyncStep } from "../sync-step.ts";

/** Announces the run to the server, and finds out who the technician is. */
export class SyncInitServer extends SyncStep {
  protected override readonly __description = [WITHOUT_TAG, "Initializing Sync With Server..."] as const;

  protected override async perform(): Promise<void> {
    if (!isTimeLogged(this)) {
      this.__logger.warning("Skipping init server since sync logging is not enabled.");
      return;
    }
    await this.#announceRun();
    if (this._isConfigSync()) await Promise.all([this.refreshUserInfo(), this.#noteConfigurationTime()]);
    else if (this._isDataSync()) await this.#completeUserInfo();
    // a first sync fails if the server doesn't say who the technician is: the device may remember somebody else
    if (this._isInitialSync() && !this._getState("USER_INFO")) this._fail();
  }

  /** Asks the server who the technician is. The time zone is taken from the device. */
  async refreshUserInfo(): Promise<void> {
    const userInfo = await askWhoIsSignedIn(this);
    if (!userInfo || !(await this.__getNativeTimeZoneOffset(userInfo))) return;
    const member = await askForTrunkInfo(this);
    if (member) await keepUserInfo(this, { ...userInfo, UserTechId: member.id, ...member.address }, true);
  }

  /** Returns false if the device doesn't tell. */
  async __getNativeTimeZoneOffset(userInfo: UserInfo): Promise<boolean> {
    const login = (await askDevice(this, "LoginInfo")) as LoginTimes | "" | null;
    if (!login) return false;
    userInfo["SalesForceTimezoneOffset"] = userInfo["TimezoneOffset"];
    userInfo["TimezoneOffset"] = login.TimeZoneOffSet;
    userInfo["Timezone"] = login.TimeZone;
    return true;
  }

  async #announceRun(): Promise<void> {
    const context = { key: "KLOR_LOG_CONTEXT", value: logContext(this) };
    const reply = await askServer(this, {
      methodName: "DataSyncRequest",
      mayBeSilent: true,
      data: {
        eventType: "SYNC",
        eventName: "MASTER_SYNC_LOG",
        value: this._getClientId(),
        valueMap: [{ key: "KLOR_TIME_LOG", valueMap: [context] }],
      },
    });
    const { USAGE_LOGGING_ENABLED = "never", TOOLS_SERVER_URL } = serviceDataToObject(reply);
    this._setState("USAGE_LOGGING_ENABLED", USAGE_LOGGING_ENABLED);
    if (TOOLS_SERVER_URL) this._setState("TOOLS_SERVER_URL", String(TOOLS_SERVER_URL));
  }

  /**
   * Asks when the configuration was last changed. This has to come before its download, which may lack what the office changes
   * from now on.
   */
  async #noteConfigurationTime(): Promise<void> {
    const data = { eventType: "SYNC", eventName: "SYNC_CONFIG_LMD" };
    const reply = await askServer(this, { methodName: "MetaSyncRequest", data, canFail: true });
    this._setState("CONFIGURATION_TIME", reply?.valueMap?.[0]?.value as string | undefined);
  }

  async #completeUserInfo(): Promise<void> {
    const userInfo = await readUserInfo(this);
    const member = await askForTrunkInfo(this);
    if (member) await keepUserInfo(this, { ...userInfo, UserTechId: member.id, address: member.address });
  }
}

interface LoginTimes {
  TimeZone: string;
  TimeZoneOffSet: string;
}

takeCallbacks(SyncInitServer, ["__getNativeTimeZoneOffset"]);

KLOR.Package("com.tarvonel.client.sync.api").Class("SyncInitServer", SyncInitServer);
