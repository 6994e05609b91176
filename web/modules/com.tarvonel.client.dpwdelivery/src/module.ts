/** The steps that a record offers. */
import { ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";

class Module extends ModuleActivator {}

KLOR.Package("com.tarvonel.client.dpwdelivery.impl").Class("Module", Module);
