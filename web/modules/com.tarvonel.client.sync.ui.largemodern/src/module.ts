/** The first sync on tablets and laptops. */
import { ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";
import "./reset-app-view.ts";

KLOR.Package("com.tarvonel.client.sync.ui.largemodern.impl").Class("Module", class Module extends ModuleActivator {});
