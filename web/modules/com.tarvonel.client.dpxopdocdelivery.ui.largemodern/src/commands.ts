/** What the document's engine has to say: package "com.tarvonel.client.dpxopdocdelivery.ui.largemodern.commands". */
import { KLOR } from "#lib/utils";
import { translate } from "#modules/com.tarvonel.client.dpxconsole/src/utils";
import type { Application } from "#modules/com.tarvonel.client.dpxconsole.ui.largemodern/src/impl/application";
import { Command } from "#modules/com.tarvonel.client.mvc/src/api";
import { OPDocView } from "./opdocview.ts";

/** Without its template a document has nothing to show: the technician is told so, and goes back. */
export class MissingTemplate extends Command<"DPXOPDOCDELIVERY.MISSING_TEMPLATE"> {
  override async executeAsync(): Promise<void> {
    const view = KLOR.getCurrentApplication<Application>()?.getCurrentView();
    await KLOR.Msg.alert({
      title: translate("DPXDELIVERY.TAG0045", "Error"),
      text: translate("DPXDELIVERY.TAG0089", "Unable to open document. Template is missing!"),
      buttons: [
        { itemId: "OK", text: translate("DPXDELIVERY.TAG0066", "OK"), ui: "klor-button-square", cls: "x-main-button" },
      ],
    });
    if (view instanceof OPDocView) view.exit();
  }
}

KLOR.Package("com.tarvonel.client.dpxopdocdelivery.ui.largemodern.commands").Class("MissingTemplate", MissingTemplate);
