/** The screen of recent items on tablets and laptops. */
import { ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";
import { addStyles } from "#toolkit/theme/styles";
import recents from "./recents.css?inline";
import "./recents-container.ts";

class Module extends ModuleActivator {
  override initialize(): void {
    addStyles(recents);
  }
}

KLOR.Package("com.tarvonel.client.recents.ui.largemodern.impl").Class("Module", Module);
