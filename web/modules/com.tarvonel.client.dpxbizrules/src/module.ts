import { ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";

class Module extends ModuleActivator {}

KLOR.Package("com.tarvonel.client.dpxbizrules.impl").Class("Module", Module);
