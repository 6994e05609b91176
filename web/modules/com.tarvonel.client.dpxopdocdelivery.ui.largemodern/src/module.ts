/** The document's screen on tablets and laptops. */
import { ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";
import { registerOperations } from "#modules/com.tarvonel.client.dpxopdocdelivery/src/screens";
import { addStyles } from "#toolkit/theme/styles";
import documents from "./documents.css?inline";
import "./op-doc-view.ts";
import "./signature-dialog.ts";

const module = "com.tarvonel.client.dpxopdocdelivery.ui.largemodern";

class Module extends ModuleActivator {
  /**
   * The inline import yields the style sheet only as a string, so none of its rules apply to the
   * page until they are handed over here.
   */
  override initialize(): void {
    addStyles(documents);
  }
}

KLOR.Package(`${module}.impl`).Class("Module", Module);
registerOperations(module);
