/*
 * Adapts the shared conflict list to a tablet by supplying its title, its row template and what
 * happens when a conflict is opened. Opening one shows the dialog, and a stored choice refreshes
 * the list so that the row shows its new state.
 */
import { html, type TemplateResult } from "lit-html";
import {
  type DetailedConflict,
  SyncConflictView as SharedSyncConflictView,
} from "#modules/com.tarvonel.client.toolspages/src/screens";
import { translateWords } from "#toolkit/core/texts";
import { define, type Row } from "#toolkit/toolkit";
import { openConflict } from "../api/conflict-resolve-box.ts";

/** How the list shows a choice that has already been made. */
const STATES: Record<string, [text: string, state: string, sign: string]> = {
  SERVER_OVERRIDE: ["Changes will be lost", "x-state-warning", "icon-warning"],
  CLIENT_DELETE: ["Item will be deleted", "x-state-warning", "icon-warning"],
  CLIENT_OVERRIDE: ["Changes will be kept", "x-state-good", "icon-success"],
  "": ["Unresolved", "x-state-danger", "icon-sync-error"],
};

/** On a tablet, the technician decides in a dialog over the list. */
export class SyncConflictView extends SharedSyncConflictView {
  protected override readonly __listOptions = { itemTpl: drawConflict };
  protected override readonly titleOf = conflictsTitle;

  /**
   * The handler runs only after the choice has been stored; a cancelled dialog leaves the list as
   * it is.
   */
  protected override __open(conflict: DetailedConflict): void {
    openConflict(conflict, { applyHandler: () => void this.refresh() });
  }
}

export function conflictsTitle(conflictCount: number): string {
  return translateWords("Sync Conflicts ({{conflictCount}})", { conflictCount });
}

function drawConflict({ label, displayValue, override_flag }: Row): TemplateResult {
  // A missing flag becomes "-", which has no entry, so the row gets no state line. An empty string
  // must survive, as it stands for a conflict put off and shows "Unresolved"; that is why this
  // uses ?? and not ||.
  const [text, state, sign] = STATES[String(override_flag ?? "-")] ?? [];
  return html`<div class="tools-conflict-row">
    <div class="x-row-text">${label}</div>
    <div class="x-row-name">${displayValue}</div>
    ${text && html`<div class="x-state ${state}"><span class="x-sign x-sign-small ${sign}"></span>${translateWords(text)}</div>`}
  </div>`;
}

// configurations use either name
const screens = "com.tarvonel.client.toolspages.ui.largemodern";
define(`${screens}.api.SyncConflictView`, "dpx.tools.sync.conflict", SyncConflictView);
define(`${screens}.conflictlistview.SyncConflictView`, "tools.sync.conflict.list", SyncConflictView);
