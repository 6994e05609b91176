import { ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";
import { wearLook } from "#toolkit/theme/look";
import { wear } from "#toolkit/theme/wear";
import phone from "./phone.css?inline";

class Module extends ModuleActivator {
  override initialize(): void {
    wearLook();
    wear(phone);
  }
}

KLOR.Package("com.tarvonel.client.ui.touch.themes.orange.impl").Class("Module", Module);
