/** The card of a work order on phones. */
import { ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";
import { wear } from "#toolkit/theme/wear";
import visit from "./visit.css?inline";

class Module extends ModuleActivator {
  override initialize(): void {
    wear(visit);
  }
}

KLOR.Package("com.tarvonel.client.dpxdelivery.ui.phone.summaryview.impl").Class("Module", Module);
