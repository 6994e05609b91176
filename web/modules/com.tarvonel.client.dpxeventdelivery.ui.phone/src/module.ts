/** The calendar's screens on phones. */
import { ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";
import "./api/menu-items.ts";
import "./dayview/day-view.ts";

// Needs no code of its own: the bare imports above register the menu and the day view.
KLOR.Package("com.tarvonel.client.dpxeventdelivery.ui.phone.impl").Class(
  "Module",
  class Module extends ModuleActivator {},
);
