/** The search screens on phones. */
import { ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";
import "./home-view.ts";
import "./results-view.ts";

// Importing the two views above runs their define calls, which register them; nothing here refers
// to them by name.
KLOR.Package("com.tarvonel.client.dpxsearchdelivery.ui.phone.impl").Class(
  "Module",
  class Module extends ModuleActivator {},
);
