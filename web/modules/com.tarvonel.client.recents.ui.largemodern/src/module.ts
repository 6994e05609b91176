/** The screen of recent items on tablets and laptops. */
import { ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";

class Module extends ModuleActivator {}

KLOR.Package("com.tarvonel.client.recents.ui.largemodern.impl").Class("Module", Module);
