/** The widgets of the explorer's screens, and their look. */
import { KLOR } from "#lib/utils";
import { followLanguage } from "#toolkit/shared/start";
import { applyLook } from "#toolkit/theme/look";
import { addStyles } from "#toolkit/theme/styles";
import { takeCaptionsAsText, viewport } from "#toolkit/toolkit";
import { UIElementsCreationHelper } from "./creation.ts";
import "./get-lookup-data.ts";
import { OnlineRequests } from "./online-requests.ts";
import found from "./searchable.css?inline";
import { ExplorerTranslationService } from "./translation-service.ts";
import { nameWidgets } from "./vocabulary.ts";

/**
 * Inherits the handling of org requests, so one activator offers both that and the widgets.
 */
class Module extends OnlineRequests {
  static instance: Module;

  constructor() {
    super();
    // Undefined until the module has been constructed, although its type doesn't say so.
    Module.instance = this;
  }

  /** The first moment at which widgets can be put on the screen. */
  override beforeInitialize(): void {
    // Settings passed to this helper are renamed before a widget is made from them: `allowBlank:
    // false` becomes `required: true`.
    KLOR.registerCreateHelper(new UIElementsCreationHelper());
    takeCaptionsAsText();
    nameWidgets();
    applyLook();
    addStyles(found);
    viewport();
    followLanguage(this);
  }
}

/**
 * The classes are registered under names in strings, so renaming a class here doesn't change the
 * name it is registered by.
 */
const impl = KLOR.Package("com.tarvonel.client.asterwell.ui.components.impl");
impl.Class("Module", Module);
impl.Class("TranslationService", ExplorerTranslationService);
impl.Class("UIElementsCreationHelper", UIElementsCreationHelper);
