/*
 * Turns the ids of a run and what the KLOR client reports into `key:value` strings, where a
 * missing version or start time leaves nothing after the colon.
 */
import { KLOR } from "#lib/utils";

/** What every request tells the server about the device. */
export interface ClientInfo {
  clientType: string;
  clientInfo: string[];
}

interface Run {
  userId: string;
  deviceId: string;
  startTime?: string;
}

export function clientInfo({ userId, deviceId, startTime = "" }: Run): ClientInfo {
  const client = KLOR.getClient();
  const clientType = deviceType();
  const version = (client as { ClientVersion?: string }).ClientVersion || client.getApplicationParameter("app-version");
  return {
    clientType,
    clientInfo: [
      `appversion:${version ?? ""}`,
      `appname:KLOR_${clientType}`,
      `userid:${userId}`,
      `clientudid:${deviceId}`,
      `syncstarttime:${startTime}`,
    ],
  };
}

/** The server's name for this kind of device. */
export function deviceType(): string {
  // Without this parameter the type is an empty string, which is returned as it is.
  const type = String(KLOR.getClient().getApplicationParameter("client-type") ?? "").toUpperCase();
  if (type === "LAPTOP") return "QDL";
  if (type !== "MOBILE") return type;
  const device = KLOR.getClient().getApplicationParameter<{ "device-platform"?: string }>("device-info");
  // A platform "ios" ends as "IPAD", an unlisted one stays in capitals, and a missing one gives
  // "MOBILE".
  const platform = device?.["device-platform"]?.toUpperCase() || type;
  return { ANDROID: "ANDROID TABLET", IOS: "IPAD" }[platform] ?? platform;
}
