import type { GeneralPlugin } from "#container/page/bridge-types";
import { ask, reasonOf } from "./bridge.ts";

type Argument<A extends keyof GeneralPlugin> = GeneralPlugin[A]["arguments"][0];

/** Asks for something whose outcome not every caller waits for. */
function request<A extends keyof GeneralPlugin>(action: A, argument?: Argument<A>) {
  const answer = ask("KLORGeneralPlugin", action, ...((argument === undefined ? [] : [argument]) as never));
  answer.catch(() => undefined);
  return answer;
}

/** What the container offers besides database and files. Screens use it too, after checking that it exists. */
export const KLORPlugin = {
  getEnv: () => request("getEnv"),
  getAuthorizationState: (from?: Argument<"getAuthorizationState">) => request("getAuthorizationState", from),
  getLoginUrl: () => request("getLoginUrl"),
  showMenu: () => request("showMenu"),
  hideMenu: () => request("hideMenu"),
  signOut: () => request("signOut"),
  getGeolocation: () => request("getGeolocation"),
  sendSMS: ({ phone = "", message = "" }) => request("sendSMS", { phone, message }),
  sendEmail: ({ address = "", subject = "", message = "", attachmentFiles = [] as string[] }) =>
    request("sendEmail", { address, subject, message, attachmentFiles }),
  shareFiles: ({ files = [] as string[] }) => request("shareFiles", { files }),
  openPhone: ({ phone = "" }) => request("openPhone", { phone }),
  openMap: ({ location = "", latitude = "0", longitude = "0" }) =>
    request("openMap", { location, latitude, longitude }),
  fileChooser: (wanted: Argument<"fileChooser">) => request("fileChooser", wanted),
  executeHttp: (call: Argument<"executeHttp">) => request("executeHttp", call),
  executeDownload: (call: Argument<"executeDownload">) => request("executeDownload", call),
  executeUpload: (call: Argument<"executeUpload">) => request("executeUpload", call),
  preventAutoLock: () => request("preventAutoLock"),
  donotPreventAutoLock: () => request("donotPreventAutoLock"),
  setOrientation,
};

/** Locks the screen to "landscape" or "portrait", or lets it turn ("both"). */
function setOrientation(orientation: string, success?: () => void, failure?: (reason: unknown) => void): void {
  if (typeof orientation !== "string") {
    console.error("Invalid orientation passed to setOrientation (Must be a string)");
    setTimeout(() => failure?.(orientation));
    return;
  }
  const wanted = orientation.toLowerCase();
  const turned = wanted === "both" ? ask("Orientation", "unlock") : ask("Orientation", "lock", wanted);
  turned.then(success, failure ?? ((reason) => console.warn(reasonOf(reason))));
}

/** Tells a connected wearable about new work. */
export const KLORGlassInterface = {
  notifyNewWorkOrder(
    workOrderNumber: string,
    record: Record<string, unknown>,
    onSuccess: () => void = () => {},
    onError: (reason: unknown) => void = () => {},
  ): void {
    ask("GlassInterfacePlugin", "notifyNewWorkOrder", workOrderNumber, record).then(onSuccess, onError);
  },
};
