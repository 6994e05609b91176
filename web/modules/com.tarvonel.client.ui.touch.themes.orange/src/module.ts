/*
 * Registers a module that, once initialized, applies the shared look and then adds the styles for
 * phones.
 */
import { ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";
import { applyLook } from "#toolkit/theme/look";
import { addStyles } from "#toolkit/theme/styles";
import phone from "./phone.css?inline";

class Module extends ModuleActivator {
  override initialize(): void {
    applyLook();
    addStyles(phone);
  }
}

KLOR.Package("com.tarvonel.client.ui.touch.themes.orange.impl").Class("Module", Module);
