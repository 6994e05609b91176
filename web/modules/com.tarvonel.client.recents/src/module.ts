/** Records that were opened or created lately: engine and commands. */
import { ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";
import "./commands.ts";
import "./engine.ts";

class Module extends ModuleActivator {}

KLOR.Package("com.tarvonel.client.recents.impl").Class("Module", Module);
