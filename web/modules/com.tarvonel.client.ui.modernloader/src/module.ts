/*
 * Registers a module that follows the language from its construction on, and hands over the create
 * helper before initialization. Module.instance holds the module constructed last.
 */
import { ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";
import { followLanguage, UIElementsCreationHelper } from "#toolkit/shared/start";

class Module extends ModuleActivator {
  static instance: Module;

  constructor() {
    super();
    Module.instance = this;
    followLanguage(this);
  }

  override beforeInitialize(): void {
    KLOR.registerCreateHelper(new UIElementsCreationHelper());
  }
}

const impl = KLOR.Package("com.tarvonel.client.ui.modernloader.impl");
impl.Class("Module", Module);
impl.Class("UIElementsCreationHelper", UIElementsCreationHelper);
