/** The document's screen on tablets and laptops. */
import { ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";
import { wear } from "#toolkit/theme/wear";
import "./api.ts";
import "./commands.ts";
import "./operations.ts";
import "./opdocview.ts";
import documents from "./documents.css?inline";

class Module extends ModuleActivator {
  override initialize(): void {
    wear(documents);
  }
}

KLOR.Package("com.tarvonel.client.dpxopdocdelivery.ui.largemodern.impl").Class("Module", Module);
