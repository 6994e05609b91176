/** The console on phones. */
import { ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";
import { ConcreteConsoleApp, TransientStateService, View } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import { define } from "#toolkit/toolkit";
import "./api/root-container.ts";
import { Application } from "./impl/application.ts";

const shell = "com.tarvonel.client.dpxconsole.ui.phone";
KLOR.Package(`${shell}.impl`).Class("Module", class Module extends ModuleActivator {});
KLOR.Package(`${shell}.impl`).Class("Application", Application);
KLOR.Package(`${shell}.api`).Class("TransientStateService", TransientStateService);
KLOR.Package(`${shell}.console`).Class("ConcreteConsoleApp", ConcreteConsoleApp);
define(`${shell}.console.View`, "dpx.card", View);
