/** The tools on phones. */
import { ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";
import {
  Conflicts,
  SyncConflictDetailView,
  SyncProgressView,
} from "#modules/com.tarvonel.client.toolspages/src/screens";
import { addStyles } from "#toolkit/theme/styles";
import { define } from "#toolkit/toolkit";
import "./conflict-list-view.ts";
import "./console-app.ts";
import "./home-view.ts";
import progress from "./progress.css?inline";
import "./sync-home-view.ts";
import stakes from "../../com.tarvonel.client.toolspages/src/screens/stakes.css?inline";
import { SyncProgress } from "./sync-progress.ts";
import { SyncStatus } from "./sync-status.ts";
import tools from "./tools.css?inline";

class Module extends ModuleActivator {
  override initialize(): void {
    for (const css of [tools, stakes, progress]) addStyles(css);
  }
}

const phone = "com.tarvonel.client.toolspages.ui.phone";
KLOR.Package(`${phone}.impl`).Class("Module", Module);
define(`${phone}.api.model.conflicts`, undefined, Conflicts);
define(`${phone}.api.SyncProgress`, "tools.sync.progress", SyncProgress);
define(`${phone}.api.SyncStatus`, "tools.sync.status", SyncStatus);
define(`${phone}.conflictdetailview.SyncConflictDetailView`, "tools.sync.conflict.detail", SyncConflictDetailView);
define(`${phone}.syncprogressview.SyncProgressView`, "dpx.tools.sync.progress", SyncProgressView);
