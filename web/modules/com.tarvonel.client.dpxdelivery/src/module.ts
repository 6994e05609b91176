/*
 * Importing the neighbouring files runs whatever they register, and the class then adds three
 * preference keys after initialisation, unless the client has no preferences service.
 */
import { ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";
import "./commands.ts";
import "./constants.ts";
import "./engine.ts";
import "./responders.ts";
import "./utils.ts";

class Module extends ModuleActivator {
  override afterInitialize(): void {
    const preferences = KLOR.getClient().getServiceInstance("com.tarvonel.client.preferences");
    for (const key of ["DPXD-EXT-TEXT-AREA", "DPXD-EXT-EDIT", "DPXD-LUP-WINDOW"]) preferences?.addPreferenceKey(key);
  }
}

KLOR.Package("com.tarvonel.client.dpxdelivery.impl").Class("Module", Module);
