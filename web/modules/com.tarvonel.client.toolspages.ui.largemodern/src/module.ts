/** The tools on tablets and laptops. */
import { ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";
import { wear } from "#toolkit/theme/wear";
import "./api.ts";
import "./conflicts/conflict-detail-view.ts";
import "./conflicts/conflict-list-view.ts";
import "./home/home-view.ts";
import "./progress/reset-app-view.ts";
import "./progress/sync-progress-view.ts";
import "./sync-home/sync-home-view.ts";
import conflicts from "./conflicts.css?inline";
import progress from "./progress.css?inline";
import tools from "./tools.css?inline";

class Module extends ModuleActivator {
  override initialize(): void {
    for (const css of [tools, conflicts, progress]) wear(css);
  }
}

KLOR.Package("com.tarvonel.client.toolspages.ui.largemodern.impl").Class("Module", Module);
