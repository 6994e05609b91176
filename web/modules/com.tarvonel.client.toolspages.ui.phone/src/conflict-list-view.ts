import { html, type TemplateResult } from "lit-html";
import {
  type DetailedConflict,
  SyncConflictView as SharedSyncConflictView,
} from "#modules/com.tarvonel.client.toolspages/src/screens";
import { translate } from "#toolkit/core/texts";
import { define, type Model, type Row } from "#toolkit/toolkit";

/** On a phone, undecided conflicts come first, and each conflict has its own screen. */
export class SyncConflictView extends SharedSyncConflictView {
  protected override readonly __listOptions = { itemTpl: drawConflict, grouped: true };
  protected override readonly __storeOptions = {
    grouper: { sortProperty: "override_flag", groupFn: (conflict: Model) => String(conflict.get("overrideGroup")) },
  };

  override ready(): void {
    super.ready();
    this.setViewInfo({ windowTitle: translate("IPAD006_TAG209", "Sync Conflicts") });
  }

  protected override __open(conflict: DetailedConflict, index: number): void {
    const total = this.__list?.getStore()?.getCount();
    this.changeView({ view: "syncconflictdetail", options: { record: { ...conflict, index: index + 1, total } } });
  }
}

function drawConflict({ label, displayValue }: Row): TemplateResult {
  return html`<div class="x-row-text">${label}</div><div class="x-row-name">${displayValue}</div>`;
}

const phone = "com.tarvonel.client.toolspages.ui.phone";
define(`${phone}.api.SyncConflictView`, "dpx.tools.sync.conflict", SyncConflictView);
define(`${phone}.conflictlistview.SyncConflictView`, "tools.sync.conflict.list", SyncConflictView);
