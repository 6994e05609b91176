import { Event } from "#lib/api";
import type { Ask } from "#modules/com.tarvonel.client.mvc/src/api";
import type { CapturedSignature } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxopdocdeliveryoperations";
import { translateWords } from "#toolkit/core/texts";
import type { DeliveryEngineImpl } from "./delivery-engine.ts";

/** Milliseconds between the two halves of a double tap, at most. */
const DOUBLE_TAP = 500;

/** The places in a document where people sign. */
export class SignaturePlaces {
  /** The names of the places that have been signed. */
  readonly signed = new Set<string>();
  /** The time of the last tap on any of the places. */
  #tapped = Number.NEGATIVE_INFINITY;

  constructor(private readonly engine: DeliveryEngineImpl) {}

  /**
   * Lets somebody sign where the page was tapped. A double tap must not open a second pad. The browser's count alone doesn't
   * reveal one: on a busy device it may include a tap from seconds ago, such as the one that opened the document.
   */
  capture({ target, detail: taps, timeStamp }: UIEvent): void {
    const place = (target as Element).closest("[signature-name]");
    if (!place) return;
    const isRepeated = taps > 1 && timeStamp - this.#tapped < DOUBLE_TAP;
    this.#tapped = timeStamp;
    if (isRepeated) return;
    const attribute = (name: string) => place.getAttribute(name) ?? "";
    const request: Ask<"DPXOPDOCDELIVERY.CAPTURE_SIGNATURE"> = {
      handler: (signature) => this.engine.__onCaptureSignature(signature),
      processId: this.engine.getProcessId(),
      recordId: this.engine.getRecordId(),
      uniqueName: attribute("signature-name"),
      element: place,
      imgHeight: attribute("imgHeight"),
      imgWidth: attribute("imgWidth"),
    };
    this.engine.getEventBus().triggerEvent(new Event("DPXOPDOCDELIVERY.CAPTURE_SIGNATURE", this.engine, { request }));
  }

  /** Shows a signature in its place. A signature without a picture means that somebody has erased the previous one. */
  show(signature: CapturedSignature): void {
    const { uniqueName, path } = signature;
    // a template may repeat a signature, for example on a second copy
    const places = this.engine.getRoot().querySelectorAll<HTMLElement>(`#${CSS.escape(uniqueName)}`);
    if (places.length === 0) return; // the document has been left
    const fileName = path?.slice(path.lastIndexOf("/") + 1) ?? "";
    const { handler, context } = this.engine.getOptions().addReplaceCapturedSignature ?? { handler: addPicture };
    for (const place of places) {
      for (const image of place.querySelectorAll("img")) image.remove();
      handler.call(context, signature, fileName, place);
    }
    if (path) {
      this.signed.add(uniqueName);
      this.engine.__signaturesPending.removeItem(uniqueName);
    } else {
      this.signed.delete(uniqueName);
      this.engine.__signaturesPending.restoreItem(uniqueName);
    }
  }

  /** Shows the signatures from an earlier visit. */
  showAgain(signatures: readonly CapturedSignature[]): void {
    for (const signature of signatures) {
      const place = this.engine.getRoot().querySelector(`[signature-name="${CSS.escape(signature.uniqueName)}"]`);
      const [width, height] = [place?.getAttribute("imgWidth") ?? "", place?.getAttribute("imgHeight") ?? ""];
      this.show({ ...signature, width, height });
    }
  }
}

/** Shows a signature above the button that it was given by. */
export function addPicture(signature: CapturedSignature, fileName: string, place: Element): void {
  const { path, width = "", height = "" } = signature;
  if (!path) return;
  const picture = Object.assign(document.createElement("img"), { src: path, alt: translateWords("(signed)") });
  Object.assign(picture.style, { width, height, objectFit: "contain" }); // whatever room the template gives it
  picture.setAttribute("klor-data", fileName);
  place.prepend(picture);
}
