/** The screen that offers new records on tablets and laptops. */
import { ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";

class Module extends ModuleActivator {}

KLOR.Package("com.tarvonel.client.dpxcreatedelivery.ui.largemodern.impl").Class("Module", Module);
