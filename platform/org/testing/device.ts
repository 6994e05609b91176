import type { Org } from "#org/org";
import type { Entry, Reply } from "#org/service/envelope";
import { signIn } from "#org/testing/visitor";

const SERVICE = "/services/apexrest/ZAVAZ/klor/MobServiceIntf";

/** A technician's device, as far as the org notices it. */
export interface Device {
  /** Sends an event of a sync run and answers what came back. A refusal is thrown with its text. */
  sync(eventName: string, valueMap?: Entry[], values?: string[]): Promise<Reply>;
  /** Fetches records. */
  fetch(object: string, ids: string[]): Promise<Record<string, unknown>[]>;
}

export async function takeDevice(org: Org, username?: string, name = "device-1"): Promise<Device> {
  const technician = await signIn(org, username);
  const client = { clientType: "ANDROID TABLET", clientInfo: ["appversion:1.0.0", `clientudid:${name}`] };
  const device: Device = {
    async sync(eventName, valueMap = [], values = []) {
      const body = { eventType: "SYNC", eventName, value: "Sync_1_1", values, valueMap, clientInfo: [client] };
      const answer = await technician.post<Reply>(`${SERVICE}/DataSyncRequest`, body);
      if (answer.status !== 200) throw new Error(JSON.stringify(answer.body));
      return answer.body;
    },
    async fetch(object, ids) {
      const { valueMap = [] } = await device.sync("TX_FETCH", [{ key: "TX_OBJECT", value: object, values: ids }]);
      return valueMap[0]!.values!.map((text) => JSON.parse(text));
    },
  };
  return device;
}

/** The ids that an answer names, by object; with "REC_IDS" those that the device shall hold. */
export function idsIn({ valueMap = [] }: Reply, list = "Fields"): Record<string, string[]> {
  const objects = valueMap.filter(({ key }) => key === "Object_Name");
  return Object.fromEntries(
    objects.map(({ value, valueMap: lists = [] }) => {
      const text = String(lists.find(({ key }) => key === list)?.value ?? "[]");
      return [value, JSON.parse(text).map(({ Id }: { Id: string }) => Id)];
    }),
  );
}
