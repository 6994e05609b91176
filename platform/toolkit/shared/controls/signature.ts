import SignaturePad, { type PointGroup } from "signature_pad";
import { KLOR } from "#lib/utils";
import type { Accessors, ContainerOptions, Defaults } from "#toolkit/toolkit";
import { shareWidget } from "../vocabulary.ts";
import { KLORContainer } from "./panels.ts";
import { leavePenToFinger } from "./resting-hand.ts";
import { TypedName } from "./typed-name.ts";

declare module "#lib/utils" {
  interface Classes {
    "klor.signature": typeof Signature;
  }
}

export interface SignatureOptions extends ContainerOptions {
  /** Printed faintly all over the background, and in the picture, too. */
  waterMarkText?: string | null;
}

/** Free space at each side, where a finger can still scroll the page. */
const SIDE = 21;
const LINE = 25;
/**
 * Pen and watermark are designed for a pad of this height. They grow with a larger pad, whose picture is scaled down in the
 * end.
 */
const USUAL_HEIGHT = 160;
/** The height of the picture from an upright pad, as a share of its width. Reports have places of this shape for signatures. */
const STRIP = 0.5;

/** Where a customer signs. The pad is empty each time it appears. */
export interface Signature extends Accessors<Required<Pick<SignatureOptions, "waterMarkText">>> {}
export class Signature extends KLORContainer<SignatureOptions> {
  static override readonly options: Defaults<Signature> = {
    ...KLORContainer.options,
    width: "100%",
    height: "100%",
    waterMarkText: "",
  };

  #pad?: SignaturePad;
  #canvas = document.createElement("canvas");
  readonly #name = new TypedName();
  #scale = 1;
  /** The strokes before the device was turned, and the size of the pad that they were drawn on. */
  #drawn?: { strokes: PointGroup[]; width: number; height: number };

  override initialize(): void {
    super.initialize();
    this.on("painted", this.#paint, this, { own: true });
    this.on("resize", this.#turn, this, { own: true });
    const { field } = this.#name;
    field.addEventListener("input", () => this.#redraw(this.#pad!.toData()), { signal: this.__lifetime });
    // whoever draws has no use for it
    this.element.addEventListener("pointerdown", () => field.blur(), { signal: this.__lifetime });
    this.element.append(field);
    this.element.tabIndex = -1;
    // elsewhere, the field would bring up a keyboard that covers the pad
    (KLOR.getClient().isLaptop() ? field : this.element).autofocus = true;
  }

  /** Makes a new pad when the device is turned, and draws the signature on it as large as it fits. */
  #turn(): void {
    if (!this.#pad) return;
    const strokes = this.#pad.toData();
    // starts from the original strokes, so that the signature doesn't shrink each time the device is turned
    const drawn =
      this.#drawn?.strokes.length === strokes.length
        ? this.#drawn
        : { strokes, width: this.#width, height: this.#height };
    this.#paint();
    this.#drawn = drawn;
    const { minWidth, maxWidth } = this.#pad;
    const share = Math.min(this.#width / drawn.width, this.#height / drawn.height);
    const [left, top] = [(this.#width - drawn.width * share) / 2, (this.#height - drawn.height * share) / 2];
    const fitted = drawn.strokes.map(({ points, ...pen }) => ({
      ...pen,
      minWidth,
      maxWidth,
      points: points.map((point) => ({ ...point, x: left + point.x * share, y: top + point.y * share })),
    }));
    if (fitted.length > 0) this.#pad.fromData(fitted, { clear: false });
  }

  get #width(): number {
    return Number.parseFloat(this.#canvas.style.width);
  }

  get #height(): number {
    return Number.parseFloat(this.#canvas.style.height);
  }

  #paint(): void {
    const { offsetWidth: width, offsetHeight: height } = this.element;
    this.#pad?.off();
    this.#drawn = undefined;
    const frame = block("klor-signature-pad", width, height - 2);
    const body = block("klor-signature-pad-body", width - 2 * SIDE, height - 2);
    this.#canvas = this.#createCanvas(width - 2 * SIDE, height - 2);
    body.append(this.#canvas);
    frame.append(body);
    this.innerElement.replaceChildren(frame);
    const pen = Math.max(this.#scale, 1);
    this.#pad = new SignaturePad(this.#canvas, { minWidth: 0.7 * pen, maxWidth: 2 * pen, throttle: 0, minDistance: 2 });
    leavePenToFinger(this.#pad, this.#canvas, (strokes) => this.#redraw(strokes));
    this.#drawTexts();
  }

  #redraw(strokes: PointGroup[]): void {
    this.#pad!.clear();
    this.#drawTexts();
    this.#pad!.fromData(strokes, { clear: false });
  }

  /** Gives the canvas the resolution of the screen. */
  #createCanvas(width: number, height: number): HTMLCanvasElement {
    const canvas = document.createElement("canvas");
    Object.assign(canvas, { width: width * devicePixelRatio, height: height * devicePixelRatio });
    Object.assign(canvas.style, { width: `${width}px`, height: `${height}px` });
    canvas.getContext("2d")!.scale(devicePixelRatio, devicePixelRatio);
    canvas.ariaLabel = "Signature";
    canvas.role = "img";
    this.#scale = (height > width ? width * STRIP : height) / USUAL_HEIGHT;
    return canvas;
  }

  #drawTexts(): void {
    this.#drawWaterMark();
    this.#name.draw(this.#canvas.getContext("2d")!, this.#width, this.#height, this.#scale);
  }

  #drawWaterMark(): void {
    const text = this.getWaterMarkText() ?? "";
    const context = this.#canvas.getContext("2d")!;
    const [right, bottom] = [this.#canvas.width, this.#canvas.height].map((side) => side / devicePixelRatio);
    context.save();
    const measure = (scale: number) => {
      context.font = `${10 * scale}px sans-serif`;
      return context.measureText(text).width;
    };
    // the whole text has to fit even on an upright phone, since it ends with the time of day
    const scale = Math.max(Math.min(this.#scale, right! / measure(1)), 1);
    const width = measure(scale);
    context.globalAlpha = 0.3;
    context.fillStyle = "black";
    for (let y = LINE * scale; width > 0 && y <= bottom!; y += LINE * scale) {
      for (let x = 0; x <= right!; x += width) context.fillText(text, x, y);
    }
    context.restore();
  }

  /** Returns a PNG picture as a data URL. If nobody has signed, it is undefined, and on phones null. */
  getSignature(): string | null | undefined {
    if (!this.#pad || (this.#pad.isEmpty() && !this.#name.text)) return undefined;
    return this.#height > this.#width ? this.#cutStrip() : this.#pad.toDataURL();
  }

  /** Cuts the signature out of an upright pad, since the whole pad would be tiny in a report. */
  #cutStrip(): string {
    const ys = this.#pad!.toData().flatMap(({ points }) => points.map(({ y }) => y));
    if (this.#name.text) ys.push(this.#name.placeIn(this.#height));
    const [first, last] = [Math.min(...ys) - LINE, Math.max(...ys) + LINE];
    const height = Math.min(Math.max(last - first, this.#width * STRIP), this.#height);
    const top = Math.min(Math.max((first + last - height) / 2, 0), this.#height - height);
    const strip = document.createElement("canvas");
    Object.assign(strip, { width: this.#canvas.width, height: height * devicePixelRatio });
    strip.getContext("2d")!.drawImage(this.#canvas, 0, -Math.round(top * devicePixelRatio));
    return strip.toDataURL();
  }

  clearSignature(): void {
    if (!this.#pad) return;
    this.#drawn = undefined;
    this.#name.field.value = "";
    this.#redraw([]);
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

shareWidget("controls.impl.Signature", "klor.signature", Signature);
