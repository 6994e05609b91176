/** The troubleshooting screens on tablets and laptops. */
import { ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";
import { addStyles } from "#toolkit/theme/styles";
import "./home-view.ts";
import troubleshooting from "./troubleshooting.css?inline";

class Module extends ModuleActivator {
  /**
   * The styles are added only on initialization, whereas the screens are registered as soon as the
   * import of `home-view.ts` runs.
   */
  override initialize(): void {
    addStyles(troubleshooting);
  }
}

KLOR.Package("com.tarvonel.client.troubleshootdelivery.ui.largemodern.impl").Class("Module", Module);
