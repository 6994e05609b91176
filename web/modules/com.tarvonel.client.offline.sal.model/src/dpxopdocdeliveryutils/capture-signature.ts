import { DatetimeUtil } from "#lib/datetimeutils";
import { KLOR, withFallback } from "#lib/utils";
import { unwrap } from "#modules/com.tarvonel.client.data/src/impl";
import { request } from "#modules/com.tarvonel.client.mvc/src/api";
import { translateWords } from "#toolkit/core/texts";
import type { CapturedSignature, DrawnSignature, SignaturePlace } from "../dpxopdocdeliveryoperations/requests.ts";
import { Facade } from "../nativeservice.ts";
import { getConsole } from "../utils/colleagues.ts";
import { explainNoRoom } from "../utils/files/no-room.ts";
import { Data } from "../utils.ts";
import { logger } from "./logger.ts";
import { findSignatures, keepSignature, removeSignature } from "./signatures.ts";

/** How many milliseconds a device has to say whether it has a signature pad. */
const PATIENCE = 100;

/** Whether people sign in the application's own dialog, and not on a pad that the device has. */
export async function usesDialog(): Promise<boolean> {
  if (KLOR.getClient().getApplicationParameter("klor-dpx-opdoc-sig-capture") !== "html") return false;
  const check = Facade.createSignatureDeviceCheckRequest().execute({ async: false });
  const answer = withFallback(
    check.then(({ data }) => data),
    (reason) => {
      console.warn(`error${reason}`);
      return "False";
    },
  );
  const silence = new Promise<string>((resolve) => setTimeout(resolve, PATIENCE, "False"));
  return (await Promise.race([answer, silence])) === "False";
}

/** Opens the device's own signature pad. The device stores the file with the signature. */
export function captureOnDevice(place: SignaturePlace): Promise<CapturedSignature> {
  const { recordId, processId, uniqueName, imgWidth: width, imgHeight: height } = place;
  return new Promise((resolve) => {
    Facade.createSignatureCaptureRequest()
      .execute({ recordId, processId, uniqueName })
      .done(({ fileLocation }) => resolve({ uniqueName, path: fileLocation.replaceAll("\\", "/"), width, height }))
      .fail((reason) => logger().error(`Nothing was signed: ${reason}`));
  });
}

/** Opens the application's signature pad. `handler` stores what was drawn. */
export async function captureInDialog(
  place: SignaturePlace,
  handler: (drawn: DrawnSignature) => Promise<void>,
): Promise<CapturedSignature> {
  const watermark = await watermarkFor(place.recordId);
  return new Promise((callback, fail) => {
    const asked = { ...place, watermark, callback, handler };
    request(getConsole()!, "DPXOPDOCDELIVERY.CAPTURE_HTML_SIGNATURE", asked).fail(fail);
  });
}

/** Returns a text to show behind the signature, so that nobody can reuse it elsewhere. */
async function watermarkFor(recordId: string): Promise<string> {
  const record = await withFallback(Data.getRecord({ Id: recordId }), () => undefined);
  const name = unwrap(record?.["Name"]) || unwrap(record?.["CaseNumber"]);
  const now = DatetimeUtil.getCurrentDatetime(DatetimeUtil.getDisplayDatetimeFormat());
  return `${name ? `${name} ` : ""}${now}   `;
}

/** Stores what was drawn in the dialog. An empty pad removes the earlier signature, a dismissed dialog keeps it. */
export async function keepDrawn(drawn: DrawnSignature): Promise<void> {
  const { success, data, isBase64Encoded = false, uniqueName, imgWidth: width, imgHeight: height, callback } = drawn;
  if (!success) return;
  if (!data) {
    await removeSignature(drawn);
    return callback?.({ uniqueName });
  }
  try {
    callback?.({ uniqueName, path: await keepSignature(drawn, data, isBase64Encoded), width, height });
  } catch (reason) {
    logger().error(`A signature can't be stored: ${reason}`);
    const earlier = await findSignatures(drawn).catch(() => []);
    const kept = earlier.findLast((signature) => signature.uniqueName === uniqueName);
    callback?.(kept ? { ...kept, width, height } : { uniqueName });
    const noRoom = explainNoRoom(reason);
    const text = noRoom
      ? translateWords("The signature could not be saved") + noRoom
      : translateWords("The signature could not be saved. Please sign again.");
    getConsole()!.getApplicationMessageUIHandler().showMessage({ type: "ERROR", text });
  }
}
