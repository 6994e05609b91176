import type { GeneralPlugin } from "#container/page/bridge-types";
import { Answer } from "#lib/utils/answer";
import { ask, reasonOf } from "./bridge.ts";

type Argument<A extends keyof GeneralPlugin> = GeneralPlugin[A]["arguments"][0];

/** Scripts don't await the outcome. Every request takes their callbacks as its last values. */
type Told = [success?: (answer: never) => unknown, failure?: (reason: never) => unknown];

/** Asks for something whose outcome not every caller waits for. */
function request<A extends keyof GeneralPlugin>(action: A, argument?: Argument<A>, [success, failure]: Told = []) {
  const answer = Answer.of(ask("KLORGeneralPlugin", action, ...((argument === undefined ? [] : [argument]) as never)));
  answer.catch(() => undefined);
  return answer.done(success as (answer: unknown) => unknown).fail(failure);
}

function plainRequest<A extends keyof GeneralPlugin>(action: A) {
  return (...told: Told) => request(action, undefined, told);
}

/** How many milliseconds a request may take if nobody says otherwise. */
export const THREE_MINUTES = 180_000;

/** A request whose caller may leave out members, or all of them, or pass null for them, as plain scripts do. */
function requestWith<A extends keyof GeneralPlugin>(action: A, defaults: Argument<A> & object) {
  return (given?: Partial<Argument<A>> | null, ...told: Told) => {
    const known = Object.entries(given ?? {}).filter(([, value]) => value !== undefined && value !== null);
    return request(action, { ...defaults, ...Object.fromEntries(known) }, told);
  };
}

const CALL = { targetURL: "", headers: [], timeout: THREE_MINUTES };

/** What the container offers besides database and files. Screens use it too, after checking that it exists. */
export const KLORPlugin = {
  getEnv: plainRequest("getEnv"),
  getAuthorizationState: (from?: Argument<"getAuthorizationState">, ...told: Told) =>
    request("getAuthorizationState", from, told),
  getLoginUrl: plainRequest("getLoginUrl"),
  showMenu: plainRequest("showMenu"),
  hideMenu: plainRequest("hideMenu"),
  signOut: plainRequest("signOut"),
  getGeolocation: plainRequest("getGeolocation"),
  sendSMS: requestWith("sendSMS", { phone: "", message: "" }),
  sendEmail: requestWith("sendEmail", { address: "", subject: "", message: "", attachmentFiles: [] }),
  shareFiles: requestWith("shareFiles", { files: [] }),
  openPhone: requestWith("openPhone", { phone: "" }),
  openMap: requestWith("openMap", { location: "", latitude: "0", longitude: "0" }),
  fileChooser: requestWith("fileChooser", { mimeType: "*/*", destPath: "" }),
  executeHttp: requestWith("executeHttp", { ...CALL, type: "GET", postData: "" }),
  executeDownload: requestWith("executeDownload", { ...CALL, fileName: "" }),
  executeUpload: requestWith("executeUpload", { ...CALL, fileName: "", sourcePath: "", parentId: "" }),
  preventAutoLock: plainRequest("preventAutoLock"),
  donotPreventAutoLock: plainRequest("donotPreventAutoLock"),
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
