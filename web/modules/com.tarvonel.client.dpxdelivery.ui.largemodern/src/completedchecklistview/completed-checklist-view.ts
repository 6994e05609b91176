/*
 * Lists the finished checklists of a record and opens the one that is tapped. The base class
 * drives the view and calls the overridden methods here to get, draw and open the entries. The
 * entries are read from the delivery engine, which must therefore hold the checklists before
 * `ready` runs.
 */
import { html, type TemplateResult } from "lit-html";
import { translatePageWords } from "#toolkit/core/texts";
import { define } from "#toolkit/toolkit";
import { ChecklistListView } from "../checklisthomeview/checklist-list-view.ts";
import {
  completedAmong,
  completionText,
  type ListedChecklist,
  readChecklists,
} from "../checklisthomeview/listed-checklists.ts";

/** Every finished checklist of a record, the last one first. */
export class CompletedCheckListView extends ChecklistListView<ListedChecklist> {
  protected readonly __logName = "Completed Checklist View";

  override ready(): void {
    const title = translatePageWords("Completed Checklists");
    this.setViewInfo({
      windowTitle: title,
      subTitle: "",
      backText: title,
      disableNavMenu: true,
      hideContextMenu: true,
    });
    super.ready();
    this.__showEntries(); // the list that opened this one has already loaded them
  }

  /**
   * Reads from the engine at each call and keeps no copy, so the list follows what the engine
   * holds when it is drawn.
   */
  protected override __entries(): ListedChecklist[] {
    return completedAmong(readChecklists(this.deliveryEngine));
  }

  /**
   * The template inserts the name and the description as text, so markup in them isn't
   * interpreted.
   */
  protected override __drawEntry(checklist: ListedChecklist): TemplateResult {
    const { processName, description } = checklist;
    return html`
      <div class="checklist-name">${processName}<small>${description}</small></div>
      <span>${completionText(checklist)}</span>`;
  }

  protected override __openEntry(checklist: ListedChecklist): void {
    this.__openChecklist(checklist, checklist.targetId, true);
  }
}

define(
  "com.tarvonel.client.dpxdelivery.ui.largemodern.completedchecklistview.CompletedCheckListView",
  "dpx.delivery.completedchecklistview",
  CompletedCheckListView,
);
