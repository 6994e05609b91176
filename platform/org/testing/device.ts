import type { Org } from "#org/org";
import { type Entry, entryOf, type Reply, type SyncRequest, textOf } from "#org/service/envelope";
import { signIn } from "#org/testing/visitor";

const SERVICE = "/services/apexrest/ZAVAZ/klor/MobServiceIntf";

/** A technician's device, as the org sees it. */
export interface Device {
  /** Sends an event of a sync run and returns the answer. If the org refuses it, throws the org's text. */
  sync(eventName: string, valueMap?: Entry[], values?: string[]): Promise<Reply>;
  /** Downloads a section of the configuration: the rows or records by table. */
  configuration(section: string): Promise<Record<string, Record<string, unknown>[]>>;
  /** Fetches records. */
  fetch(object: string, ids: string[]): Promise<Record<string, unknown>[]>;
}

export async function takeDevice(org: Pick<Org, "address">, username?: string, name = "device-1"): Promise<Device> {
  const technician = await signIn(org, username);
  const client = { clientType: "ANDROID TABLET", clientInfo: ["appversion:1.0.0", `clientudid:${name}`] };
  async function ask(method: string, body: SyncRequest): Promise<Reply> {
    const answer = await technician.post<Reply>(`${SERVICE}/${method}`, { eventType: "SYNC", ...body });
    if (answer.status !== 200) throw new Error(JSON.stringify(answer.body));
    return answer.body;
  }
  const device: Device = {
    sync(eventName, valueMap = [], values = []) {
      return ask("DataSyncRequest", { eventName, value: "Sync_1_1", values, valueMap, clientInfo: [client] });
    },
    async configuration(section) {
      const lists: Record<string, Record<string, unknown>[]> = {};
      for (let place = "0", isLast = false; !isLast; ) {
        const valueMap = [{ key: "LAST_INDEX", value: place }];
        const page = await ask("MetaSyncRequest", { eventName: "DPX_METADATA", value: section, valueMap });
        for (const kind of ["TABLES", "RECORDS"]) {
          for (const { key = "", values = [] } of entryOf(page.valueMap, kind)?.valueMap ?? []) {
            lists[key] = [...(lists[key] ?? []), ...values.map((text) => JSON.parse(text))];
          }
        }
        place = textOf(page.valueMap, "LAST_INDEX")!;
        isLast = textOf(page.valueMap, "CALL_BACK") !== "true";
      }
      return lists;
    },
    async fetch(object, ids) {
      const { valueMap = [] } = await device.sync("TX_FETCH", [{ key: "TX_OBJECT", value: object, values: ids }]);
      return valueMap[0]!.values!.map((text) => JSON.parse(text));
    },
  };
  return device;
}

/** The ids in an answer, by object; with "REC_IDS" those that belong on the device. */
export function idsIn({ valueMap = [] }: Reply, list = "Fields"): Record<string, string[]> {
  const objects = valueMap.filter(({ key }) => key === "Object_Name");
  return Object.fromEntries(
    objects.map(({ value, valueMap: lists = [] }) => {
      const text = String(lists.find(({ key }) => key === list)?.value ?? "[]");
      return [value, JSON.parse(text).map(({ Id }: { Id: string }) => Id)];
    }),
  );
}
