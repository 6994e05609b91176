/** The explorer's texts in the technician's language. */
import { ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";
import { relayToScreen } from "#modules/com.tarvonel.client.asterwell.offline.model/src/relay-to-screen";
import "./translation.ts";

/**
 * Adds nothing to its base class. The import of translation.ts above is there for its side effect,
 * which registers the Translation class.
 */
class Module extends ModuleActivator {}

KLOR.Package("com.tarvonel.client.asterwell.utils.commands").Class(
  "GetTranslations",
  relayToScreen("ASTERWELL.GET_TRANSLATIONS"),
);
KLOR.Package("com.tarvonel.client.asterwell.utils.impl").Class("Module", Module);
