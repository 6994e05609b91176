/** The document's screen on phones. */
import { ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";
import { ConcreteConsoleApp } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import { registerOperations } from "#modules/com.tarvonel.client.dpxopdocdelivery/src/screens";
import { addStyles } from "#toolkit/theme/styles";
import documents from "./documents.css?inline";
import "./op-doc-view.ts";
import "./signature-dialog.ts";

const module = "com.tarvonel.client.dpxopdocdelivery.ui.phone";

class Module extends ModuleActivator {
  override initialize(): void {
    // The inline import gives the style sheet as a string, which has no effect until it is added
    // here.
    addStyles(documents);
  }
}

KLOR.Package(`${module}.impl`).Class("Module", Module);
// Set as a plain property of the package, unlike the class above, so the name leads to
// ConcreteConsoleApp itself.
KLOR.Package(`${module}.console`)["ConsoleAppImpl"] = ConcreteConsoleApp;
registerOperations(module);
