/** What the explorer says, in the technician's language. */
import { ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";
import { relay } from "#modules/com.tarvonel.client.mvc/src/api";
import "./translation.ts";

class Module extends ModuleActivator {}

KLOR.Package("com.tarvonel.client.asterwell.utils.commands").Class(
  "GetTranslations",
  relay("ASTERWELL.GET_TRANSLATIONS"),
);
KLOR.Package("com.tarvonel.client.asterwell.utils.impl").Class("Module", Module);
