import { translate } from "#modules/com.tarvonel.client.dpxconsole/src/utils";
import { SignatureDialog } from "#modules/com.tarvonel.client.dpxopdocdelivery/src/screens";
import { define, type Item } from "#toolkit/toolkit";

export class KLORSignatureDialog extends SignatureDialog {
  protected get buttons(): Item[] {
    const button = (text: string, handler: () => void, cls = "") =>
      ({ xtype: "klor.button", text, handler, cls }) as Item;
    return [
      button(translate("TODO", "Cancel"), () => this.cancel()),
      { xtype: "klor.spacer" },
      button(translate("TODO", "Clear"), () => this.clear()),
      button(translate("TODO", "Save"), () => this.save(), "x-main-button"),
    ];
  }
}

define(
  "com.tarvonel.client.dpxopdocdelivery.ui.phone.api.KLORSignatureDialog",
  "dpxopdoc.signature",
  KLORSignatureDialog,
);
