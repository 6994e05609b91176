/** Documents and conversations about a product: engine and commands. */
import { ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";
import "./commands.ts";
import "./engine.ts";

class Module extends ModuleActivator {}

KLOR.Package("com.tarvonel.client.troubleshootdelivery.impl").Class("Module", Module);
