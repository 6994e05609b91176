/** The search screens on tablets and laptops. */
import { ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";
import { wear } from "#toolkit/theme/wear";
import "./for-other-modules.ts";
import "./home-view.ts";
import "./results-view.ts";
import search from "./search.css?inline";
import { offerTutorialToNewcomers } from "./tutorial.ts";

class Module extends ModuleActivator {
  override initialize(): void {
    wear(search);
  }

  override afterInitialize(): void {
    offerTutorialToNewcomers();
  }
}

KLOR.Package("com.tarvonel.client.dpxsearchdelivery.ui.largemodern.impl").Class("Module", Module);
