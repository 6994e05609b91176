/** Documents that a customer signs: their engine and commands. */
import { ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";
import "./commands.ts";
import "./constants.ts";
import "./engine.ts";
import "./utils.ts";

class Module extends ModuleActivator {}

KLOR.Package("com.tarvonel.client.dpxopdocdelivery.impl").Class("Module", Module);
