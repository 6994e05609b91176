/** What the price of a work order is made of. */
import { ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";

class Module extends ModuleActivator {}

KLOR.Package("com.tarvonel.client.offline.dpx.app.utils.impl").Class("Module", Module);
