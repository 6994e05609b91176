import { html, type TemplateResult } from "lit-html";
import { KLOR } from "#lib/utils";
import { syncManager, View } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import { translate } from "#modules/com.tarvonel.client.dpxconsole/src/utils";
import type { KLORList } from "#modules/com.tarvonel.client.ui.components.modern/src/data";
import { define, type Model, type Row } from "#toolkit/toolkit";
import { openConflict } from "../api/conflict-resolve-box.ts";
import { Conflicts, type DetailedConflict } from "../api/conflicts-model.ts";

/** What the list says of a choice that is already made, and how it looks. */
const STATES: Record<string, [text: string, state: string, sign: string]> = {
  SERVER_OVERRIDE: ["Changes will be lost", "x-state-warning", "icon-warning"],
  CLIENT_OVERRIDE: ["Changes will be kept", "x-state-good", "icon-success"],
  "": ["Unresolved", "x-state-danger", "icon-sync-error"],
};

/** The records whose changes the server has not taken. A tap decides about one of them. */
export class SyncConflictView extends View {
  #list?: KLORList;

  override ready(): void {
    this.setViewInfo({ backText: translate("IPAD006_TAG209", "Sync Conflicts"), hideContextMenu: true });
    this.bind(syncManager(), "SYNC_STOPPED", () => void this.getConflicts());
    this.#list = this.add<KLORList>({
      xtype: "klor.list",
      ariaLabel: translate("IPAD006_TAG209", "Sync Conflicts"),
      flex: 1,
      itemHeight: null,
      cls: "klor-list",
      itemTpl: drawConflict,
      emptyText: translate("IPAD006_TAG168", "No results found"),
    });
    this.#list.on("itemtap", (_list, _index, _row, record: Model) => this.#open(record));
    void this.getConflicts();
  }

  override onShow(): void {
    if (this.#list) void this.getConflicts();
  }

  getConflicts(): Promise<DetailedConflict[]> {
    this.blockApplication();
    return new Promise((answer) =>
      syncManager().getDetailedSyncConflicts((found) => {
        const data = found.map((row) => ({ ...row, status_label: stateOf(row.override_flag)?.[0] }));
        this.#list?.setStore(KLOR.create("klor.store", { model: Conflicts, data }));
        this.unblockApplication();
        answer(found);
      }),
    );
  }

  #open(row: Model): void {
    const record = row.getData() as unknown as DetailedConflict;
    const applyHandler = (action: string | null) => {
      // a sync that has ended meanwhile has brought new rows
      const rows = this.#list?.getStore()?.getRange() ?? [];
      const current = rows.find((each) => each.get("local_id") === record.local_id);
      current?.set({ override_flag: action, status_label: stateOf(action)?.[0] });
    };
    openConflict(record, { applyHandler });
  }
}

function stateOf(choice: unknown) {
  return STATES[String(choice ?? "-")];
}

function drawConflict({ label, displayValue, override_flag }: Row): TemplateResult {
  const [text, state, sign] = stateOf(override_flag) ?? [];
  return html`<div class="tools-conflict-row">
    <div class="x-row-text">${label}</div>
    <div class="x-row-name">${displayValue}</div>
    ${text && html`<div class="x-state ${state}"><span class="x-sign x-sign-small ${sign}"></span>${translate("TODO", text)}</div>`}
  </div>`;
}

define(
  "com.tarvonel.client.toolspages.ui.largemodern.conflictlistview.SyncConflictView",
  "tools.sync.conflict.list",
  SyncConflictView,
);
