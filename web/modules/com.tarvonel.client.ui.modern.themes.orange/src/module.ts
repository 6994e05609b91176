/*
 * Registers a module that applies the shared look once it is initialized, not on import.
 */
import { ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";
import { applyLook } from "#toolkit/theme/look";

class Module extends ModuleActivator {
  override initialize(): void {
    applyLook();
  }
}

KLOR.Package("com.tarvonel.client.ui.modern.themes.orange.impl").Class("Module", Module);
