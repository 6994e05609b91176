/*
 * Shows a drawing surface for a signature and returns what was drawn as a picture. The "painted"
 * event builds the canvas and its pad from the element's current size, replacing the previous ones
 * along with any strokes on them. The watermark is painted straight onto the same canvas, so it is
 * part of the picture but not of the pad's stroke data. It therefore has to be drawn again
 * whenever the pad wipes the canvas.
 */
import SignaturePad from "signature_pad";
import { type ContainerOptions, define } from "#toolkit/toolkit";
import { KLORContainer } from "./panels.ts";

declare module "#lib/utils" {
  interface Classes {
    "klor.signature": typeof Signature;
  }
}

export interface SignatureOptions extends ContainerOptions {
  /** Stands faintly all over the background, and in the picture. */
  waterMarkText?: string;
}

/** Free space at each side, so that a hand can take hold of the page. */
const SIDE = 21;
const LINE = 25;

/** Where a customer signs. The pad is new each time it comes on screen. */
export class Signature extends KLORContainer<SignatureOptions> {
  static override readonly options: SignatureOptions & Record<string, unknown> = { width: "100%", height: "100%" };

  readonly waterMarkText: string = "";
  #pad?: SignaturePad;
  #canvas = document.createElement("canvas");

  protected override initialize(): void {
    super.initialize();
    this.on("painted", this.#paint, this, { own: true });
  }

  #paint(): void {
    const { offsetWidth: width, offsetHeight: height } = this.element;
    this.#pad?.off();
    // An element of 400 by 302 pixels gets a frame of 400 by 300 and a canvas of 358 by 300.
    const frame = block("klor-signature-pad", width, height - 2);
    const body = block("klor-signature-pad-body", width - 2 * SIDE, height - 2);
    this.#canvas = Object.assign(document.createElement("canvas"), { width: width - 2 * SIDE, height: height - 2 });
    this.#canvas.ariaLabel = "Signature";
    this.#canvas.role = "img";
    body.append(this.#canvas);
    frame.append(body);
    this.innerElement.replaceChildren(frame);
    this.#pad = new SignaturePad(this.#canvas);
    // Must come after the pad is created, because its constructor clears the canvas.
    this.#drawWaterMark();
  }

  #drawWaterMark(): void {
    const context = this.#canvas.getContext("2d")!;
    const { width } = context.measureText(this.waterMarkText);
    // Empty text has no width, and the inner loop below would never advance.
    if (width === 0) return;
    context.save();
    context.globalAlpha = 0.3;
    context.fillStyle = "black";
    // On a canvas of 358 by 300, text 60 wide is drawn at x = 0, 60 up to 300, in rows at y = 25,
    // 50 up to 300.
    for (let y = LINE; y <= this.#canvas.height; y += LINE) {
      for (let x = 0; x <= this.#canvas.width; x += width) context.fillText(this.waterMarkText, x, y);
    }
    context.restore();
  }

  /** A PNG picture as a data address; nothing while nobody has signed. */
  getSignature(): string | undefined {
    // The pad counts only strokes, so a watermark alone still leaves it empty.
    return this.#pad && !this.#pad.isEmpty() ? this.#pad.toDataURL() : undefined;
  }

  clearSignature(): void {
    if (!this.#pad) return;
    this.#pad.clear();
    this.#drawWaterMark();
  }

  override destroy(): void {
    this.#pad?.off();
    super.destroy();
  }
}

function block(className: string, width: number, height: number): HTMLElement {
  const element = Object.assign(document.createElement("div"), { className });
  Object.assign(element.style, { width: `${width}px`, height: `${height}px` });
  return element;
}

define("com.tarvonel.client.ui.components.modern.controls.impl.Signature", "klor.signature", Signature);
