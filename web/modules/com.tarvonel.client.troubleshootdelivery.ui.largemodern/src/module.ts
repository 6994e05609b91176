/** The troubleshooting screens on tablets and laptops. */
import { ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";
import { wear } from "#toolkit/theme/wear";
import "./home-view.ts";
import troubleshooting from "./troubleshooting.css?inline";

class Module extends ModuleActivator {
  override initialize(): void {
    wear(troubleshooting);
  }
}

KLOR.Package("com.tarvonel.client.troubleshootdelivery.ui.largemodern.impl").Class("Module", Module);
