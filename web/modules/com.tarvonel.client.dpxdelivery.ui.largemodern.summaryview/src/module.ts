/** The card above a work order. */
import { ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";
import { nameSummary } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/summary";
import { addStyles } from "#toolkit/theme/styles";
import summary from "./summary.css?inline";
import { WOSummaryCard } from "./summary-card.ts";

class Module extends ModuleActivator {
  override initialize(): void {
    addStyles(summary);
  }
}

/**
 * The one name is passed on with the card and also begins the activator's package. The calls below
 * run on loading, while the styles wait for initialize.
 */
const module = "com.tarvonel.client.dpxdelivery.ui.largemodern.summaryview";
nameSummary(module, WOSummaryCard);
KLOR.Package(`${module}.impl`).Class("Module", Module);
