/** The tools on phones. */
import { ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";
import { SyncProgressView } from "#modules/com.tarvonel.client.toolspages/src/screens";
import { wear } from "#toolkit/theme/wear";
import { define } from "#toolkit/toolkit";
import progress from "./progress.css?inline";
import { SyncProgress } from "./sync-progress.ts";
import tools from "./tools.css?inline";

class Module extends ModuleActivator {
  override initialize(): void {
    for (const css of [tools, progress]) wear(css);
  }
}

const phone = "com.tarvonel.client.toolspages.ui.phone";
KLOR.Package(`${phone}.impl`).Class("Module", Module);
define(`${phone}.api.SyncProgress`, "tools.sync.progress", SyncProgress);
define(`${phone}.syncprogressview.SyncProgressView`, "dpx.tools.sync.progress", SyncProgressView);
