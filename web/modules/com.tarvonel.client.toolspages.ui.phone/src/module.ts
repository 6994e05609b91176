/** The tools on phones. */
import { ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";
import { wear } from "#toolkit/theme/wear";
import firstSync from "./first-sync.css?inline";
import tools from "./tools.css?inline";

class Module extends ModuleActivator {
  override initialize(): void {
    for (const css of [tools, firstSync]) wear(css);
  }
}

KLOR.Package("com.tarvonel.client.toolspages.ui.phone.impl").Class("Module", Module);
