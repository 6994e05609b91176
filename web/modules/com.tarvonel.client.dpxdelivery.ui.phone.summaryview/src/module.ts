/** The card of a work order on phones. */
import { ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";
import { nameSummary } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/summary";
import { addStyles } from "#toolkit/theme/styles";
import { WOSummaryCard } from "./summary-card.ts";
import visit from "./visit.css?inline";

class Module extends ModuleActivator {
  override initialize(): void {
    // Importing this file is enough to register the card under the package's name. The style sheet
    // is added later, only when initialize runs.
    addStyles(visit);
  }
}

const module = "com.tarvonel.client.dpxdelivery.ui.phone.summaryview";
nameSummary(module, WOSummaryCard);
KLOR.Package(`${module}.impl`).Class("Module", Module);
