/** The calendar's screens on tablets and laptops. */
import { ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";
import { addStyles } from "#toolkit/theme/styles";
import "./api/calendar-panel.ts";
import appointments from "./appointments.css?inline";
import "./eventview.ts";
import "./homeview/home-view.ts";
import { priorityColors } from "./homeview/priority-colors.ts";
import homeview from "./homeview.css?inline";

/**
 * The bare imports above run as soon as this module is loaded; the three style sheets wait until
 * initialize is called.
 */
class Module extends ModuleActivator {
  override initialize(): void {
    for (const css of [homeview, priorityColors, appointments]) addStyles(css);
  }
}

// Registered by name, as the class isn't exported.
KLOR.Package("com.tarvonel.client.dpxeventdelivery.ui.largemodern.impl").Class("Module", Module);
