import { escapeMarkup, KLOR } from "#lib/utils";
import type { View } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import { syncManager } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import { request } from "#modules/com.tarvonel.client.mvc/src/api";
import { Cache } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/cache";
import type { DeliveryEngineImpl } from "#modules/com.tarvonel.client.toolspages/src/engine";
import {
  type LastRun,
  lastRunOf,
  type RunKind,
  tellOfExplorer,
} from "#modules/com.tarvonel.client.toolspages/src/screens";
import type { KLORNavContainer } from "#modules/com.tarvonel.client.ui.components.modern/src/navigation";
import { translate, translateWords } from "#toolkit/core/texts";
import type { Button, Panel } from "#toolkit/toolkit";

const KINDS: RunKind[] = ["DATA", "CONFIG", "PURGE"];

/**
 * Fills the texts of the tools' sections: how each sync has ended, which changes are waiting, and the application's version.
 */
export class StatusArea {
  /** The number of changes that the server has refused. */
  conflicts = 0;

  constructor(
    private readonly view: View,
    private readonly sections: KLORNavContainer,
  ) {}

  get #engine(): DeliveryEngineImpl {
    return this.view.deliveryEngine as DeliveryEngineImpl;
  }

  refresh(): void {
    const isRunning = syncManager().getIsRunning();
    for (const id of [...KINDS.map((kind) => `${kind.toLowerCase()}SyncStatus`), "srSyncStatus"]) {
      this.#write(id, translate("IPAD006_TAG163", "Loading..."));
    }
    for (const kind of KINDS) void this.#showRun(kind, isRunning);
    void this.#showQueue();
    void this.showExplorer();
  }

  /** Shows how many changes wait in a laptop's explorer, which runs in a window of its own. */
  async showExplorer(): Promise<void> {
    const text = await tellOfExplorer(this.#engine.getEventBus());
    this.#write("unsentInExplorer", text);
    this.sections.down("#unsentInExplorer")?.setHidden(!text);
  }

  /** The explorer may send at any moment what waits there. */
  followExplorer(): void {
    if (this.sections.down("#unsentInExplorer")?.isHidden() === false) void this.showExplorer();
  }

  showDataTitle(isRunning: boolean): void {
    const title = translateWords(isRunning ? "Data Sync - In Progress" : "Data Sync");
    this.sections.down<Panel>("#dataSyncTitle")?.setTitle(title);
  }

  async #showRun(kind: RunKind, isRunning: boolean): Promise<void> {
    const run = await lastRunOf(this.view.__application.getSyncImpl()!, kind);
    const name = kind.toLowerCase();
    this.#write(`${name}LastSync`, run.time);
    this.#write(`${name}SyncStatus`, run.status, run.outcome);
    if (kind !== "DATA") return;
    this.showDataTitle(isRunning);
    if (!isRunning) this.#showConflicts(run);
  }

  #showConflicts(run: LastRun): void {
    syncManager().getConflictCount((found) => {
      if (!found || this.sections.isDestroyed) return;
      this.conflicts = found.count;
      if (found.count > 0) this.#write("dataSyncStatus", conflictText(run, found.count), "failure");
      this.sections.down("#dataSyncResolveButton")?.setHidden(found.count === 0);
      this.#showNext();
      void this.showBadges();
    });
  }

  /** Highlights what conflicts wait for: the technician's decisions, and then the sync that carries these out. */
  #showNext(): void {
    syncManager().getConflicts((conflicts) => {
      const decisions = Object.values(conflicts ?? {}).map(({ override_flag }) => Boolean(override_flag));
      const isUndecided = decisions.includes(false);
      this.sections.down("#dataSyncResolveButton")?.toggleCls("x-main-button", isUndecided);
      this.sections.down("#dataSyncButton")?.toggleCls("x-main-button", decisions.length > 0 && !isUndecided);
    });
  }

  async showBadges(): Promise<void> {
    const isDue = async (key: string) => (await Cache.readFromDBCache(key)) === "true";
    const due = await Promise.all([isDue("IS_CONFIG_SYNC_DUE"), isDue("IS_DATA_PURGE_DUE")]);
    if (this.sections.isDestroyed) return;
    const links = this.sections.getHeaderPanel().getInnerItems() as Button[];
    for (const [position, count] of [this.conflicts, ...due.map(Number)].entries()) {
      links[position]?.setBadgeText(count > 0 ? String(count) : "");
    }
    this.view.__application.getRoot()?.showConflicts();
  }

  async #showQueue(): Promise<void> {
    const count = await request(this.#engine, "TOOLSPAGES.GET_OUTPUT_DOCS_COUNT", {});
    this.#write("srSyncStatus", `${count} ${translateWords("Report(s) queued")}`, count > 0 ? "failure" : undefined);
  }

  async showAbout(): Promise<void> {
    const { version, org_tag, org_type, user_name, user_login } = (await this.view.__application.getAppInfo()) ?? {};
    const texts = {
      versionLabel: version,
      serverLabel: translate(org_tag ?? "NA", org_type ?? ""),
      userLabel: user_name,
      emailLabel: user_login,
    };
    for (const [id, text] of Object.entries(texts)) this.#write(id, escapeMarkup(text ?? ""));
  }

  #write(id: string, markup: string, outcome?: LastRun["outcome"]): void {
    const label = this.sections.down(`#${id}`);
    label?.setHtml(markup);
    label?.toggleCls("tools-sync-status-success", outcome === "success");
    label?.toggleCls("tools-sync-status-conflicts", outcome === "failure");
  }
}

function conflictText({ outcome }: LastRun, conflictCount: number): string {
  const start = outcome === "offline" ? "No Connectivity" : "Incomplete";
  const text = translateWords(`${start} - {{conflictCount}} Conflict${conflictCount > 1 ? "s" : ""}`);
  return KLOR.string.substitute(text, { conflictCount });
}
