/** Documents that a customer signs: their engine and commands. */
import { ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";

class Module extends ModuleActivator {}

KLOR.Package("com.tarvonel.client.dpxopdocdelivery.impl").Class("Module", Module);
