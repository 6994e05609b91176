/** Days, weeks, months and a map of the technician's appointments. */
import { ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";
import { wear } from "#toolkit/theme/wear";
import calendar from "./calendar.css?inline";
import "./carousel.ts";
import bars from "./events/day-bars.css?inline";
import "./events/day-layout.ts";
import "./events/map-layout.ts";
import "./events/month-layout.ts";
import map from "./map/map.css?inline";

class Module extends ModuleActivator {
  override initialize(): void {
    for (const css of [calendar, bars, map]) wear(css);
  }
}

KLOR.Package("com.tarvonel.client.ui.components.largemodern.calendar.impl").Class("Module", Module);
