/** The tools on tablets and laptops. */
import { ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";
import {
  Conflicts,
  SyncConflictDetailView,
  SyncProgress,
  SyncProgressView,
  SyncStatusCard,
} from "#modules/com.tarvonel.client.toolspages/src/screens";
import { addStyles } from "#toolkit/theme/styles";
import { define } from "#toolkit/toolkit";
import "./api.ts";
import "./conflicts/conflict-list-view.ts";
import "./home/home-view.ts";
import "./progress/reset-app-view.ts";
import "./sync-home/sync-home-view.ts";
import stakes from "../../com.tarvonel.client.toolspages/src/screens/stakes.css?inline";
import conflicts from "./conflicts.css?inline";
import progress from "./progress.css?inline";
import tools from "./tools.css?inline";

class Module extends ModuleActivator {
  override initialize(): void {
    for (const css of [tools, conflicts, stakes, progress]) addStyles(css);
  }
}

const screens = "com.tarvonel.client.toolspages.ui.largemodern";
KLOR.Package(`${screens}.impl`).Class("Module", Module);
define(`${screens}.api.model.Conflicts`, undefined, Conflicts);
define(`${screens}.api.SyncProgress`, "tools.sync.progress", SyncProgress);
define(`${screens}.api.SyncStatusCard`, "tools.sync.status", SyncStatusCard);
define(`${screens}.conflictdetailview.SyncConflictDetailView`, "tools.sync.conflict.detail", SyncConflictDetailView);
define(`${screens}.syncprogressview.SyncProgressView`, "dpx.tools.sync.progress", SyncProgressView);
