/** The screen that offers new records on tablets and laptops. */
import { ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";
import { addStyles } from "#toolkit/theme/styles";
import create from "./create.css?inline";
import "./view.ts";

class Module extends ModuleActivator {
  override initialize(): void {
    addStyles(create);
  }
}

KLOR.Package("com.tarvonel.client.dpxcreatedelivery.ui.largemodern.impl").Class("Module", Module);
