/** Records and their pages on phones. */
import { ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";
import { tellOfLostWork } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/edit";
import { wear } from "#toolkit/theme/wear";
import "./api.ts";
import "./editview.ts";
import "./attachments/attachment-document-view.ts";
import "./lookup/lookup-view.ts";
import attachments from "./attachments.css?inline";
import editPage from "./edit-page.css?inline";

class Module extends ModuleActivator {
  override initialize(): void {
    wear(attachments);
    wear(editPage);
    KLOR.getClient().bind("CONSOLE_APPS_REGISTERED", () => void tellOfLostWork());
  }
}

KLOR.Package("com.tarvonel.client.dpxdelivery.ui.phone.impl").Class("Module", Module);
