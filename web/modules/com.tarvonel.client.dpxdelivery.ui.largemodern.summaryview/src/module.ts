/** The card above a work order. */
import { ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";

class Module extends ModuleActivator {}

KLOR.Package("com.tarvonel.client.dpxdelivery.ui.largemodern.summaryview.impl").Class("Module", Module);
