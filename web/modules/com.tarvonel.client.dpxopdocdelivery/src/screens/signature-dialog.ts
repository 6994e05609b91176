import { Deferred, KLOR, type Outcome } from "#lib/utils";
import { translateWords } from "#toolkit/core/texts";
import { KLORPanel, type Signature } from "#toolkit/shared/controls";
import type { Component, Item, PanelOptions } from "#toolkit/toolkit";

export interface SignatureDialogOptions extends PanelOptions {
  /** Shown behind the drawing. */
  watermark?: string;
}

/** The drawing in Base64; no data if the pad was left empty. */
export interface Drawing {
  data?: string;
}

const HEAD = /^data:image\/(png|jpg);base64,/;

/** The dialog in which a customer signs. It is large, because the device is held out to them, and they sign with a finger. */
export abstract class SignatureDialog extends KLORPanel<SignatureDialogOptions> {
  readonly #drawing = new Deferred<Drawing>();

  protected override __prepare(settings: SignatureDialogOptions): SignatureDialogOptions {
    return {
      cls: "dpx-opdoc-signature-dialog",
      width: "100%",
      height: "100%",
      ...settings,
      items: [
        {
          xtype: "klor.signature",
          itemId: "signaturePanel",
          cls: "dpx-opdoc-signature-pad",
          waterMarkText: settings.watermark ?? "",
        },
        { xtype: "klor.toolbar", docked: "bottom", ui: "klor-toolbar-grey", items: this.__buttons },
      ],
    };
  }

  protected abstract get __buttons(): Item[];

  protected get __pad(): Signature {
    return this.down<Signature>("#signaturePanel")!;
  }

  /**
   * Returns the drawing, unlike other components. It is rejected if the dialog closes in any other way than by `save`. A tap
   * beside the dialog doesn't close it: a hand that rests there must not discard the drawing.
   */
  override show(settings?: Pick<SignatureDialogOptions, "watermark"> | null): this & Outcome<Drawing> {
    if (settings?.watermark) this.__pad.setWaterMarkText?.(settings.watermark);
    const ariaLabel = translateWords("Customer Signature");
    const sheet = { cls: "dpx-opdoc-signature-sheet", width: "", height: "", padding: 0, ariaLabel };
    KLOR.showDialog(this as unknown as Component, sheet);
    return this.#drawing.promise() as this & Outcome<Drawing>;
  }

  save(): void {
    const data = this.__pad.getSignature()?.replace(HEAD, "");
    this.#drawing.resolve(data ? { data } : {});
    this.cancel();
  }

  clear(): void {
    this.__pad.clearSignature();
  }

  cancel(): void {
    this.parent?.destroy();
  }

  override destroy(): void {
    this.#drawing.reject();
    super.destroy();
  }
}
