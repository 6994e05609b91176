/** Collects the data that the price of a work order depends on. */
import { ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";
import { init } from "./pricingdefinition.ts";

class Module extends ModuleActivator {
  override beforeInitialize(): void {
    init();
  }
}

KLOR.Package("com.tarvonel.client.offline.dpx.app.utils.impl").Class("Module", Module);
