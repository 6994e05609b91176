/** The card above a work order. */
import { ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";
import { wear } from "#toolkit/theme/wear";
import "./operations.ts";
import "./summary-card.ts";
import summary from "./summary.css?inline";

class Module extends ModuleActivator {
  override initialize(): void {
    wear(summary);
  }
}

KLOR.Package("com.tarvonel.client.dpxdelivery.ui.largemodern.summaryview.impl").Class("Module", Module);
