/** Days and months with appointments, on phones. */
import { ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";
import { wear } from "#toolkit/theme/wear";
import calendar from "./calendar.css?inline";

class Module extends ModuleActivator {
  override initialize(): void {
    wear(calendar);
  }
}

KLOR.Package("com.tarvonel.client.ui.components.touch.calendar.impl").Class("Module", Module);
