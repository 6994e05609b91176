/** What the price of a work order is made of. */
import { ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";
import { init } from "./pricingdefinition.ts";

class Module extends ModuleActivator {
  override beforeInitialize(): void {
    init();
  }
}

KLOR.Package("com.tarvonel.client.offline.dpx.app.utils.impl").Class("Module", Module);
