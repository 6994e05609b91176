/** The steps that a technician can run for a record. */
import { ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";
import { relay, tellCaller } from "#modules/com.tarvonel.client.mvc/src/api";
import "./engine.ts";

/**
 * Empty, as all that the module offers is registered below by name. The command name in the relay
 * is the one that the engine requests, so the two must stay equal.
 */
class Module extends ModuleActivator {}

KLOR.Package("com.tarvonel.client.dpwdelivery.impl").Class("Module", Module);
KLOR.Package("com.tarvonel.client.dpwdelivery.commands").Class("GetWizardInfo", relay("DPWDELIVERY.GET_WIZARD_INFO"));
KLOR.Package("com.tarvonel.client.dpwdelivery.responders").Class(
  "GetWizardInfoResponder",
  tellCaller("onGetWizardInfoCompleted", "onGetWizardInfoFailed"),
);
