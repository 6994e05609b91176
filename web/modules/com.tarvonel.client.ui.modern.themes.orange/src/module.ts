import { ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";
import { wearLook } from "#toolkit/theme/look";

class Module extends ModuleActivator {
  override initialize(): void {
    wearLook();
  }
}

KLOR.Package("com.tarvonel.client.ui.modern.themes.orange.impl").Class("Module", Module);
