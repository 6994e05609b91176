/** The widgets of phone screens: those shared with tablets, and the phones' own. */
import { ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";
import { viewport } from "#toolkit/toolkit";
import "#toolkit/shared/controls";
import "#toolkit/shared/data";
import "#toolkit/shared/form";
import "#toolkit/shared/navigation";
import { followLanguage, UIElementsCreationHelper } from "#toolkit/shared/start";
import { defineShared } from "#toolkit/shared/vocabulary";
import "./controls/buttons.ts";
import "./form/date-time-picker.ts";
import "./form/fields.ts";
import "./popups.ts";

class Module extends ModuleActivator {
  static instance: Module;

  constructor() {
    super();
    Module.instance = this;
    followLanguage(this);
  }

  /** Creates the viewport, to which other modules add their screens. */
  override beforeInitialize(): void {
    KLOR.registerCreateHelper(new UIElementsCreationHelper());
    viewport();
  }
}

const widgets = "com.tarvonel.client.ui.components.touch";
defineShared(widgets);
KLOR.Package(`${widgets}.impl`).Class("Module", Module);
KLOR.Package(`${widgets}.impl`).Class("UIElementsCreationHelper", UIElementsCreationHelper);
