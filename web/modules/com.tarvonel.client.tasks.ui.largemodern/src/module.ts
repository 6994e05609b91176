/** The screen of tasks on tablets and laptops. */
import { ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";

class Module extends ModuleActivator {}

KLOR.Package("com.tarvonel.client.tasks.ui.largemodern.impl").Class("Module", Module);
