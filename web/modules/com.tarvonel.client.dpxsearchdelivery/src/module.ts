/** Searches on the device and on the server: their engine and commands. */
import { ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";

class Module extends ModuleActivator {}

KLOR.Package("com.tarvonel.client.dpxsearchdelivery.impl").Class("Module", Module);
