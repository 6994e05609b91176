/** Reads and stores who the technician is. */
import { isTrue, KLOR } from "#lib/utils";
import { sql } from "#lib/utils/sql";
import type { UserInfo } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import type { ExternalAnswer } from "../api.ts";
import { runSql } from "./device-requests.ts";
import { askServer } from "./server-requests.ts";
import { serviceDataToObject } from "./service-data.ts";
import type { SyncStep } from "./sync-step.ts";
import { writeLastingCache } from "./sync-times.ts";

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

/** Known at once if the run knows it. */
export function readUserInfo(step: SyncStep): UserInfo | Promise<UserInfo> {
  const known = step._getState("USER_INFO");
  return known ?? new Promise((resolve) => step.getSyncManager().getUserInfo(resolve));
}

/** With `isFresh`, the data come from the server, and are stored for the next start. */
export async function keepUserInfo(step: SyncStep, userInfo: UserInfo, isFresh = false): Promise<void> {
  step._setState("USER_INFO", userInfo);
  if (isFresh) await writeLastingCache(step, "USER_INFO", JSON.stringify(userInfo));
}

/** The technician's record in the service group, or nothing when the server doesn't answer. */
export async function askForTrunkInfo(step: SyncStep): Promise<TrunkInfo | undefined> {
  const data = { eventType: "SYNC", eventName: "USER_TRUNK", valueMap: [] };
  const reply = await askServer(step, { methodName: "DataSyncRequest", data, mayBeSilent: true });
  if (!reply) return undefined;
  const members = serviceDataToObject(reply)[`${KLOR.OrgNamespace}__Service_Group_Members__c`];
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
export async function isMergingFields(step: SyncStep): Promise<boolean> {
  const query = sql`SELECT value FROM MobileDeviceSettings WHERE setting_id = 'IPAD018_SET016'`;
  const [setting] = await runSql<{ value: string }>(step, query);
  return isTrue(setting?.value);
}

/** Has the explorer upload new records of its own. */
export async function uploadInExplorer(step: SyncStep, recordIds: string[]): Promise<ExternalAnswer> {
  const answer = await step.__track(
    new Promise<ExternalAnswer>((handler) => step.getSyncManager().triggerExternalRequest(recordIds, { handler })),
  );
  if (answer.error) step.__onError(`External Insert Request failed: ${recordIds.join(",")}`);
  return answer;
}
