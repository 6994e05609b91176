import { isTrue, KLOR } from "#lib/utils";
import { sql } from "#lib/utils/sql";
import type { UserInfo } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import type { ExternalAnswer } from "../api.ts";
import { StepServerChanges } from "./server-changes.ts";
import type { SyncStep } from "./sync-step.ts";

/** Where the technician starts and ends the day. */
export interface HomeAddress {
  street?: unknown;
  city?: unknown;
  state?: unknown;
  country?: unknown;
  zip?: unknown;
  latitude?: unknown;
  longitude?: unknown;
}

/** The technician's record in the service group. */
export interface TrunkInfo {
  id?: string;
  address: HomeAddress;
}

/** Reads and stores who the technician is. */
export class StepUserInfo extends StepServerChanges {
  async getUserInfo(this: SyncStep): Promise<UserInfo> {
    const known = this._getState("USER_INFO");
    return known ?? new Promise((resolve) => this.getSyncManager().getUserInfo(resolve));
  }

  /** With `isFresh`, the data come from the server, and are stored for the next start. */
  async setUserInfo(userInfo: UserInfo, isFresh = false): Promise<void> {
    this._setState("USER_INFO", userInfo);
    if (isFresh) await this._setTempCache("USER_INFO", JSON.stringify(userInfo));
  }

  /** The technician's record in the service group, or nothing when the server doesn't answer. */
  async _getUserTrunkInfo(this: SyncStep): Promise<TrunkInfo | undefined> {
    const data = { eventType: "SYNC", eventName: "USER_TRUNK", valueMap: [] };
    const reply = await this._initHTTPServiceRequest({ methodName: "DataSyncRequest", data });
    if (!reply) return undefined;
    const members = this._serviceDataToObject(reply)[`${KLOR.OrgNamespace}__Service_Group_Members__c`];
    const [member] = KLOR.toObject<Record<string, unknown>[] | undefined>(members) ?? [];
    if (!member) return { address: {} };
    const field = (name: string) => member[`${KLOR.OrgNamespace}__${name}__c`];
    const [latitude, longitude] = [field("Latitude"), field("Longitude")];
    const hasPosition = latitude !== undefined && longitude !== undefined;
    const address = {
      street: field("Street"),
      city: field("City"),
      state: field("State"),
      country: field("Country"),
      zip: field("Zip"),
      ...(hasPosition ? { latitude, longitude } : {}),
    };
    return { id: String(member["Id"]), address };
  }

  /** Whether only changed fields are sent, so that the server can tell which changes collide. */
  async getIsFieldMergeEnabled(): Promise<boolean> {
    const query = sql`SELECT value FROM MobileDeviceSettings WHERE setting_id = 'IPAD018_SET016'`;
    const [setting] = await this._query<{ value: string }>(query);
    return isTrue(setting?.value);
  }

  /** Has the explorer upload new records of its own. */
  async triggerExternalRequest(recordIds: string[]): Promise<ExternalAnswer> {
    const answer = await this._track(
      new Promise<ExternalAnswer>((handler) => this.getSyncManager().triggerExternalRequest(recordIds, { handler })),
    );
    if (answer.error) this.__onError(`External Insert Request failed: ${recordIds.join(",")}`);
    return answer;
  }
}
