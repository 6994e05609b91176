/** Records and their pages on phones. */
import { ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";
import { wear } from "#toolkit/theme/wear";
import "./api.ts";
import editPage from "./edit-page.css?inline";

class Module extends ModuleActivator {
  override initialize(): void {
    wear(editPage);
  }
}

KLOR.Package("com.tarvonel.client.dpxdelivery.ui.phone.impl").Class("Module", Module);
