/** An argument of a request, or a part of an answer. */
export interface Entry {
  key?: string;
  value?: string | number;
  values?: string[];
  valueMap?: Entry[];
  /** Requests inside a request, and their answers inside its answer. */
  lstInternal_Request?: SyncRequest[];
  lstInternal_Response?: Reply[];
}

export interface SyncRequest {
  eventType?: string;
  eventName?: string;
  /** In a sync, the device's own id of the run. */
  value?: string;
  values?: string[];
  valueMap?: Entry[];
  clientInfo?: { clientType: string; clientInfo: string[] }[];
}

export interface Reply {
  success?: boolean;
  message?: string;
  errors?: { errorMsg?: string; errorTitle?: string }[];
  values?: string[];
  valueMap?: Entry[];
}

/** The entry of that name. */
export function entryOf(entries: Entry[] | undefined, key: string): Entry | undefined {
  return entries?.find((entry) => entry.key === key);
}

export function textOf(entries: Entry[] | undefined, key: string): string | undefined {
  const value = entryOf(entries, key)?.value;
  return value === undefined ? undefined : String(value);
}

/** One of the texts by which a client describes itself: "clientudid" is the id of the device. */
export function clientInfo({ clientInfo: [client] = [] }: SyncRequest, name: string): string | undefined {
  const text = client?.clientInfo.find((each) => each.startsWith(`${name}:`));
  return text?.slice(name.length + 1) || undefined;
}
