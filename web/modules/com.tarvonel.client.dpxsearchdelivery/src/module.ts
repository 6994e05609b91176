/** Searches on the device and on the server: their engine and commands. */
import { ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";
import "./commands.ts";
import "./engine.ts";

class Module extends ModuleActivator {}

KLOR.Package("com.tarvonel.client.dpxsearchdelivery.impl").Class("Module", Module);
