/** Reports about the laptop's syncs and errors. */
import { ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";

class Module extends ModuleActivator {}

KLOR.Package("com.tarvonel.client.usage.impl").Class("Module", Module);
