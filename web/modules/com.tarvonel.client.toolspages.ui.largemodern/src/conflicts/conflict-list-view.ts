import { KLOR } from "#lib/utils";
import { translate } from "#modules/com.tarvonel.client.dpxconsole/src/utils";
import { View } from "#modules/com.tarvonel.client.dpxconsole.ui.largemodern/src/console";
import { syncManager } from "#modules/com.tarvonel.client.dpxconsole.ui.largemodern/src/sync-manager";
import type { KLORList } from "#modules/com.tarvonel.client.ui.components.modern/src/data";
import { define, type Model } from "#toolkit/toolkit";
import { convertErrorMessageTimezone } from "../api/conflict-times.ts";
import { Conflicts, type DetailedConflict } from "../api/conflicts-model.ts";

/** What the list says of a choice that is already made. */
const STATES: Record<string, string> = {
  SERVER_OVERRIDE: "Changes will be lost",
  CLIENT_OVERRIDE: "Changes will be kept",
  "": "Unresolved",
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
      itemTpl:
        '<span class="tools-conflict-row"><b>{label}</b><br>{displayValue}<br><span class="tools-conflict-state">{status_label}</span></span>',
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
        const data = found.map((row) => ({ ...row, status_label: STATES[row.override_flag ?? "-"] }));
        this.#list?.setStore(KLOR.create("klor.store", { model: Conflicts, data }));
        this.unblockApplication();
        answer(found);
      }),
    );
  }

  #open(row: Model): void {
    const record = row.getData() as unknown as DetailedConflict;
    openConflict(record, (action) => {
      row.set({ override_flag: action, status_label: STATES[action ?? "-"] });
    });
  }
}

/** Shows why a change was not taken, and asks what becomes of it. */
export function openConflict(record: DetailedConflict, applyHandler?: (action: string | null) => void): void {
  const { error_type, error_message = "", label, nameValue } = record;
  KLOR.showDialog(
    {
      xtype: "tools.conflictresolvemsgbox",
      record,
      objectType: label,
      name: nameValue,
      syncDetails: error_type === "conflict" ? convertErrorMessageTimezone(error_message) : error_message,
      showViewInfo: true,
      applyHandler,
    },
    { cls: "tools-conflict-resolution", height: "auto", width: 520, scrollable: "vertical", layout: "default" },
  );
}

define(
  "com.tarvonel.client.toolspages.ui.largemodern.conflictlistview.SyncConflictView",
  "tools.sync.conflict.list",
  SyncConflictView,
);
