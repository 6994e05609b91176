/*
 * Shows a full-size pad for a signature and hands the result over as a promise. A caller shows the
 * dialog and waits for the drawing, which Done resolves and destruction otherwise rejects. Both
 * buttons end in the same closing step, so the order of settling and closing decides what the
 * caller gets.
 */
import { Deferred, KLOR, type Outcome } from "#lib/utils";
import { translate } from "#modules/com.tarvonel.client.dpxconsole/src/utils";
import { KLORPanel, type Signature } from "#modules/com.tarvonel.client.ui.components.modern/src/controls";
import { type Component, define, type Item, type PanelOptions } from "#toolkit/toolkit";

/**
 * Makes the class known to the type checker under the name with which it is registered at the end;
 * the two names must stay the same.
 */
declare module "#lib/utils" {
  interface Classes {
    "com.tarvonel.client.dpxopdocdelivery.ui.largemodern.api.KLORSignatureDialog": typeof KLORSignatureDialog;
  }
}

export interface SignatureDialogOptions extends PanelOptions {
  /** Stands behind the drawing. */
  watermark?: string;
}

/** What was drawn as Base64; nothing when the pad was left empty. */
export interface Drawing {
  data?: string;
}

/**
 * Cut off so that only the Base64 text is left: "data:image/png;base64,AAAA" becomes "AAAA".
 */
const HEAD = /^data:image\/(png|jpg);base64,/;

/** Where a customer signs. Large, because the tablet is held out to them, and they sign with a finger. */
export class KLORSignatureDialog extends KLORPanel<SignatureDialogOptions> {
  readonly #drawing = new Deferred<Drawing>();

  protected override prepare(settings: SignatureDialogOptions): SignatureDialogOptions {
    const half = (itemId: string, text: string, handler: () => void, cls = "") =>
      ({ xtype: "klor.button", itemId, text, handler, cls, flex: 1 }) as Item;
    // Callers may replace the title, size and class, because their settings come after these
    // defaults. The items come last and can't be replaced: saving and clearing look up the pad by
    // its itemId.
    return {
      cls: "dpx-opdoc-signature-dialog",
      width: "100%",
      height: "100%",
      title: translate("TODO", "Customer Signature"),
      ...settings,
      items: [
        {
          xtype: "klor.signature",
          itemId: "signaturePanel",
          cls: "dpx-opdoc-signature-pad",
          waterMarkText: settings.watermark ?? "",
        },
        {
          xtype: "klor.toolbar",
          docked: "bottom",
          ui: "klor-toolbar-grey",
          items: [
            half("cancelSignature", translate("TODO", "Cancel"), () => this.cancel()),
            half("doneSignature", translate("TODO", "Done"), () => this.save(), "x-main-button"),
          ],
        },
      ],
    };
  }

  protected override initialize(): void {
    super.initialize();
    this.getHeader().add({
      xtype: "klor.iconbutton",
      docked: "left",
      iconName: "icon-refresh",
      ariaLabel: "Clear",
      tooltip: "Clear",
      transparent: true,
      handler: () => this.clear(),
    });
  }

  get #pad(): Signature {
    return this.down<Signature>("#signaturePanel")!;
  }

  /** What was drawn. Rejected when the dialog closes in any other way than by Done. */
  get drawing(): Outcome<Drawing> {
    return this.#drawing.promise();
  }

  override show(): this {
    const settings = { cls: "dpx-opdoc-signature-sheet", width: "", height: "", padding: 0 };
    KLOR.showDialog(this as unknown as Component, settings);
    return this;
  }

  save(): void {
    // An empty pad gives no text, and then the drawing is resolved without data instead of being
    // rejected, so callers can tell Done on an empty pad from Cancel.
    const data = this.#pad.getSignature()?.replace(HEAD, "");
    // Must come before closing, which leads to destroy and its rejection; the other way round,
    // Done would look like Cancel.
    this.#drawing.resolve(data ? { data } : {});
    this.cancel();
  }

  clear(): void {
    this.#pad.clearSignature();
  }

  /**
   * Destroys the sheet that holds the dialog, and the dialog with it. Without a parent nothing
   * happens, and the drawing stays unsettled.
   */
  cancel(): void {
    this.parent?.destroy();
  }

  /**
   * Rejects here and not in cancel, so that a caller doesn't wait forever when something else
   * removes the dialog.
   */
  override destroy(): void {
    this.#drawing.reject();
    super.destroy();
  }
}

define(
  "com.tarvonel.client.dpxopdocdelivery.ui.largemodern.api.KLORSignatureDialog",
  "dpxopdoc.signature",
  KLORSignatureDialog,
);
