/*
 * Gives the signature dialog on phones its row of buttons: Cancel on one side of a spacer, Clear
 * and Save on the other. Their handlers are arrow functions, so the base class's methods run on
 * this dialog whoever calls them.
 */
import { SignatureDialog } from "#modules/com.tarvonel.client.dpxopdocdelivery/src/screens";
import { translateWords } from "#toolkit/core/texts";
import { define, type Item } from "#toolkit/toolkit";

export class KLORSignatureDialog extends SignatureDialog {
  protected get __buttons(): Item[] {
    const button = (text: string, handler: () => void, cls = "") =>
      ({ xtype: "klor.button", text, handler, cls }) as Item;
    return [
      button(translateWords("Cancel"), () => this.cancel()),
      { xtype: "klor.spacer" },
      button(translateWords("Clear"), () => this.clear()),
      button(translateWords("Save"), () => this.save(), "x-main-button"),
    ];
  }
}

define(
  "com.tarvonel.client.dpxopdocdelivery.ui.phone.api.KLORSignatureDialog",
  "dpxopdoc.signature",
  KLORSignatureDialog,
);
