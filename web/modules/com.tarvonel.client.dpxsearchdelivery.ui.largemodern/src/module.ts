/** The search screens on tablets and laptops. */
import { ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";
import { addStyles } from "#toolkit/theme/styles";
import "./for-other-modules.ts";
import "./home-view.ts";
import "./results-view.ts";
import search from "./search.css?inline";
import { offerTutorialToNewcomers } from "./tutorial.ts";

/**
 * Importing results-view.ts already registers its view through define, so this class only adds the
 * styles and offers the tutorial.
 */
class Module extends ModuleActivator {
  override initialize(): void {
    // The inline import yields nothing but the CSS text, which this call puts to use.
    addStyles(search);
  }

  override afterInitialize(): void {
    offerTutorialToNewcomers();
  }
}

KLOR.Package("com.tarvonel.client.dpxsearchdelivery.ui.largemodern.impl").Class("Module", Module);
