/** Days, weeks, months and a map of the technician's appointments. */
import { ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";

class Module extends ModuleActivator {}

KLOR.Package("com.tarvonel.client.ui.components.largemodern.calendar.impl").Class("Module", Module);
