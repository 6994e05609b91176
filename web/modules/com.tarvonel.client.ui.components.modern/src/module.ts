/** The widgets of tablet screens. Importing a unit registers its widgets under their class names and type names. */
import { ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";
import { defineShared } from "#toolkit/shared/vocabulary";
import { viewport } from "#toolkit/toolkit";
import "./data.ts";
import "./controls.ts";
import "./form.ts";
import "./navigation.ts";
import "#toolkit/shared/popups";

class Module extends ModuleActivator {
  static instance: Module;

  constructor() {
    super();
    Module.instance = this;
  }

  /** Creates the viewport, to which other modules add their screens. */
  override beforeInitialize(): void {
    viewport();
  }
}

defineShared("com.tarvonel.client.ui.components.modern");
KLOR.Package("com.tarvonel.client.ui.components.modern.impl").Class("Module", Module);
