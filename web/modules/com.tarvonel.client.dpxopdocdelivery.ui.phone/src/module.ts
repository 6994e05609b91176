/** The document's screen on phones. */
import { ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";
import { wear } from "#toolkit/theme/wear";
import documents from "./documents.css?inline";

class Module extends ModuleActivator {
  override initialize(): void {
    wear(documents);
  }
}

KLOR.Package("com.tarvonel.client.dpxopdocdelivery.ui.phone.impl").Class("Module", Module);
