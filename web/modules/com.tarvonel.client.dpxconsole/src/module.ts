import { ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";
import "./api.ts";
import "./impl/application.ts";

class Module extends ModuleActivator {}

KLOR.Package("com.tarvonel.client.dpxconsole.impl").Class("Module", Module);
