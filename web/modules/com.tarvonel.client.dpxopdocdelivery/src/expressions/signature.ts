import { escapeMarkup, isTrue, KLOR } from "#lib/utils";
import type { DeliveryEngineImpl } from "../engine/delivery-engine.ts";
import type { SignatureButtons } from "../engine/run-options.ts";
import { textOf } from "./values.ts";

/** Taps on a place to sign call a function of `KLOR` with this name, followed by the id of the document's root. */
export const TAP_HANDLER = "handleOutputDocSignatureButtonClick";
export const SIGNATURE_START = "klor-signature-start";
export const SIGNATURE_END = "klor-signature-end";

/** The markup of a place to sign. If the signature is mandatory, the document can't be finished without it. */
export function writeSignature(
  engine: DeliveryEngineImpl,
  uniqueName?: unknown,
  title?: unknown,
  mandatory?: unknown,
  width?: unknown,
  height?: unknown,
): string {
  const rootId = engine.getRootId();
  const handlerName = TAP_HANDLER + rootId;
  Object.assign(KLOR, { [handlerName]: (tap: UIEvent) => engine.signaturePlaces.capture(tap) });

  const name = textOf(uniqueName);
  const key = name + rootId;
  const markup = engine.__allowSignatures === true && uniqueName ? place() : "";
  if (isTrue(textOf(mandatory))) engine.__signaturesPending.addItem(key, key);
  return markup;

  function place(): string {
    const heading = typeof title === "string" && title ? title : escapeMarkup(name);
    const { handler, context } = engine.getOptions().createSignatureButtons ?? { handler: signatureButton };
    return handler.call(context, name, rootId, mandatory, height, width, handlerName, heading);
  }
}

/** A place to sign that is a button with the signature's title. */
export const signatureButton: SignatureButtons["handler"] = (name, rootId, _, height, width, handlerName, title) => {
  const id = escapeMarkup(name + rootId);
  const size = `imgHeight="${pixels(height, "186px")}" imgWidth="${pixels(width, "350px")}"`;
  const tap = `style="min-width:50px; height:40px;" signature-name="${id}" ${size} onclick="KLOR.${handlerName}(event);"`;
  return `${SIGNATURE_START}<div id="${id}"><button ${tap}>${title}</button></div>${SIGNATURE_END}`;
};

function pixels(size: unknown, otherwise: string): string {
  return typeof size === "string" && size ? `${escapeMarkup(size)}px` : otherwise;
}
