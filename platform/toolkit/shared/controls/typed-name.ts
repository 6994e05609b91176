import { translateWords } from "#toolkit/core/texts";

/** How tall the letters are on a pad of the usual height, in pixels. */
const HEIGHT = 48;
/** Where the pad's line is, as a share of its height. */
const LINE = 0.76;
/** The largest share of the pad's width for a long name. */
const WIDEST = 0.9;

/**
 * Signs with a typed name, for people who can't draw: they work without a mouse, or don't see the pad. The field for it only
 * shows while it has the focus.
 */
export class TypedName {
  readonly field = document.createElement("input");

  constructor() {
    const invitation = translateWords("Or type your name");
    Object.assign(this.field, { className: "klor-signature-name", ariaLabel: invitation, placeholder: invitation });
    this.field.autocomplete = "off";
  }

  get text(): string {
    return this.field.value.trim();
  }

  /** Writes the name above the pad's line, as large as it fits. */
  draw(context: CanvasRenderingContext2D, width: number, height: number, scale: number): void {
    const setHeight = (pixels: number) => {
      context.font = `italic ${pixels}px cursive`;
    };
    context.save();
    setHeight(HEIGHT * scale);
    const share = Math.min((width * WIDEST) / context.measureText(this.text).width, 1);
    setHeight(HEIGHT * scale * share);
    context.fillStyle = "black";
    context.textAlign = "center";
    context.fillText(this.text, width / 2, this.placeIn(height));
    context.restore();
  }

  /** How far down the name stands on a pad of this height. */
  placeIn(height: number): number {
    return height * LINE;
  }
}
