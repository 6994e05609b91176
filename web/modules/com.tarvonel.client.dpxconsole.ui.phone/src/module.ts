/** The console on phones. */
import { ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";
import { ConcreteConsoleApp, TransientStateService, View } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import { addStyles } from "#toolkit/theme/styles";
import { define } from "#toolkit/toolkit";
import "./api/root-container.ts";
import css from "./console.css?inline";
import { Application } from "./impl/application.ts";

/**
 * The stylesheet is added on initialization, while the registrations below run as soon as the
 * module is imported.
 */
class Module extends ModuleActivator {
  override initialize(): void {
    addStyles(css);
  }
}

/**
 * All the names registered below are built from this prefix, so changing it renames every one of
 * them.
 */
const shell = "com.tarvonel.client.dpxconsole.ui.phone";
KLOR.Package(`${shell}.impl`).Class("Module", Module);
KLOR.Package(`${shell}.impl`).Class("Application", Application);
// This and the classes below come from the console's core and are registered unchanged under the
// phone's names.
KLOR.Package(`${shell}.api`).Class("TransientStateService", TransientStateService);
KLOR.Package(`${shell}.console`).Class("ConcreteConsoleApp", ConcreteConsoleApp);
// the apps of other modules derive from it by this name
KLOR.Package(`${shell}.console`)["AbstractConsoleApp"] = ConcreteConsoleApp;
define(`${shell}.console.View`, "dpx.card", View);
