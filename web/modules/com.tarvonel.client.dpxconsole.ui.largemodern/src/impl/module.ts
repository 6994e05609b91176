/*
 * Passes the large console's stylesheet to the theme on initialization, and registers its
 * activator under a package name.
 */
import { ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";
import { wear } from "#toolkit/theme/wear";
import css from "../console.css?inline";

class Module extends ModuleActivator {
  override initialize(): void {
    wear(css);
  }
}

KLOR.Package("com.tarvonel.client.dpxconsole.ui.largemodern.impl").Class("Module", Module);
