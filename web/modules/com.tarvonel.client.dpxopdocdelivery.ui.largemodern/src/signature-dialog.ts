/*
 * Gives the signature dialog of large devices an icon in its header that clears the drawing, and
 * Cancel and Done as two buttons of equal width. Drawing and answering stay in the base class,
 * whose clear, cancel and save the handlers call.
 */
import {
  SignatureDialog,
  type SignatureDialogOptions,
} from "#modules/com.tarvonel.client.dpxopdocdelivery/src/screens";
import { translateWords } from "#toolkit/core/texts";
import { define, type Item } from "#toolkit/toolkit";

export class KLORSignatureDialog extends SignatureDialog {
  protected override __prepare(settings: SignatureDialogOptions): SignatureDialogOptions {
    // The caller's settings are spread last, so a title of theirs replaces this one, even if its
    // value is undefined.
    return super.__prepare({ title: translateWords("Customer Signature"), ...settings });
  }

  override initialize(): void {
    super.initialize();
    this.getHeader().add({
      xtype: "klor.iconbutton",
      docked: "left",
      iconName: "icon-refresh",
      ariaLabel: translateWords("Clear"),
      tooltip: translateWords("Clear"),
      transparent: true,
      handler: () => this.clear(),
    });
  }

  protected get __buttons(): Item[] {
    const half = (itemId: string, text: string, handler: () => void, cls = "") =>
      ({ xtype: "klor.button", itemId, text, handler, cls, flex: 1 }) as Item;
    return [
      half("cancelSignature", translateWords("Cancel"), () => this.cancel()),
      half("doneSignature", translateWords("Done"), () => this.save(), "x-main-button"),
    ];
  }
}

define(
  "com.tarvonel.client.dpxopdocdelivery.ui.largemodern.api.KLORSignatureDialog",
  "dpxopdoc.signature",
  KLORSignatureDialog,
);
