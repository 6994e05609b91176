/*
 * Lists a record's checklists with one row for each kind, and opens the one that is tapped. The
 * base class asks for the entries and draws them through the overridden methods. Each time they
 * are shown, the view also updates its "Show Completed" button and tells other modules through the
 * engine's event bus which checklists are finished. When a data sync stops, it notifies the engine
 * of a change and announces the refresh.
 */
import { html, nothing, type TemplateResult } from "lit-html";
import { type Event as ApplicationEvent, News } from "#lib/api";
import { escapeMarkup, KLOR } from "#lib/utils";
import { announceRefresh, syncManager } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import { translatePageWords } from "#toolkit/core/texts";
import { define, type Item } from "#toolkit/toolkit";
import { ChecklistListView } from "./checklist-list-view.ts";
import {
  type ChecklistKind,
  completedAmong,
  completionText,
  kindsAmong,
  type ListedChecklist,
  readChecklists,
} from "./listed-checklists.ts";

/** The open and completed checklists of a record, with a row for each kind. */
export class CheckListHomeView extends ChecklistListView<ChecklistKind> {
  protected readonly __logName = "CheckList Home View";

  override ready(): void {
    this.bind(syncManager(), "SYNC_STOPPED", this.#onSyncStopped, this);
    // The frame appears with "Show Completed" disabled, until __showEntries has read the
    // checklists.
    this.#showFrame(false);
    super.ready();
  }

  protected override __entries(): ChecklistKind[] {
    return kindsAmong(readChecklists(this.deliveryEngine));
  }

  protected override __showEntries(): void {
    super.__showEntries();
    // Read apart from __entries, because the kinds drawn as rows are grouped, while the button and
    // the event need the single checklists.
    const checklists = readChecklists(this.deliveryEngine);
    this.#showFrame(checklists.some(({ status }) => status === "Completed"));
    this.#tellOthers(checklists);
  }

  /** Tells other modules which checklists are finished, by the ids of their processes. */
  #tellOthers(checklists: ListedChecklist[]): void {
    // Each checklist is copied, so replacing its completion date with display text leaves the
    // listed object as it was.
    const completed = completedAmong(checklists).map((each) => ({ ...each, completionDate: completionText(each) }));
    // The Set drops repeated ids and keeps the order of first appearance.
    const processesOf = (listed: ListedChecklist[]) => [...new Set(listed.map(({ sfProcessId }) => sfProcessId))];
    const rowsOf = (process: string) => completed.filter(({ sfProcessId }) => sfProcessId === process);
    // With two finished checklists of process A and an open one of B, the first entry maps A to
    // two rows and has no key for B, while the list of unique ids holds both A and B.
    const data = {
      KLOR_processIdCompletedCheckListRecord: Object.fromEntries(
        processesOf(completed).map((process) => [process, rowsOf(process)]),
      ),
      KLOR_uniqueCheckListProcessId: processesOf(checklists),
      KLOR_backButtonText: "Checklist",
    };
    this.deliveryEngine.getEventBus().triggerEvent(new News("CHECKLISTDATA_LOADED", this, data));
  }

  #showFrame(hasCompleted: boolean): void {
    this.setViewInfo({
      windowTitle: translatePageWords("Checklists"),
      subTitle: "",
      backText: translatePageWords("Checklists"),
      disableNavMenu: true,
      hideContextMenu: true,
      rightHeader: this.getRightButton(hasCompleted),
    });
  }

  getRightButton(isEnabled: boolean): Item {
    return {
      xtype: "klor.button",
      text: translatePageWords("Show Completed"),
      disabled: !isEnabled,
      handler: () => this.changeView({ view: "completedchecklistview" }),
    };
  }

  protected override __drawEntry(kind: ChecklistKind): TemplateResult {
    const { processName, description, actionLabel } = kind.latest;
    const start = html`<button type="button" class="x-button checklist-lineup-list-item-actionlable">${actionLabel}</button>`;
    return html`
      <div class="checklist-name">${processName}<small>${description}</small></div>
      ${statesOf(kind)} ${actionLabel ? start : nothing}`;
  }

  /**
   * The action button is checked first, so it opens the checklist without a targetId even if the
   * latest one is completed. A tap elsewhere on the row opens an existing checklist by its
   * targetId.
   */
  protected override __openEntry({ latest, completed }: ChecklistKind, { target }: Event): void {
    const isNew = (target as Element).closest(".checklist-lineup-list-item-actionlable");
    if (isNew) this.__openChecklist(latest);
    else if (latest.status === "Completed") void this.#openCompleted(completed);
    else this.__openChecklist(latest, latest.targetId);
  }

  async #openCompleted(completed: ListedChecklist[]): Promise<void> {
    // A single copy opens without a question. With none, chosen is undefined and nothing opens.
    const chosen = completed.length > 1 ? await chooseCopy(completed) : completed[0];
    // The view may have been destroyed while the question was open.
    if (chosen && !this.isDestroyed) this.__openChecklist(chosen, chosen.targetId, true);
  }

  #onSyncStopped({ data }: ApplicationEvent<{ syncType?: string }>): void {
    // Other kinds of sync also end with this event, and are ignored.
    if (!syncManager().isDataSync(data?.syncType)) return;
    this.deliveryEngine.notifyDataChange({ recordId: this.deliveryEngine.getRecordId() });
    // The callback lets the announcement find out later whether this view is still the current
    // one.
    announceRefresh(translatePageWords("Refreshing View"), () => this.__isCurrent);
  }
}

/**
 * A checklist in process shows that state alone, without the number of finished copies. A
 * completed one shows only the number, such as "2 Complete". With any other status, the number
 * comes first, if there are finished copies, and then the status.
 */
function statesOf({ latest, completed }: ChecklistKind): TemplateResult[] {
  const { status, statusLabel } = latest;
  if (status === "In Process") return [mark(statusLabel, "x-state-active", "icon-progress")];
  // The space belongs to the translated text, so none is added here.
  const count = `${completed.length}${translatePageWords(" Complete")}`;
  const finished = completed.length > 0 ? [mark(count, "x-state-good", "icon-success")] : [];
  return status === "Completed" ? finished : [...finished, mark(statusLabel)];
}

function mark(text: string, look = "", icon = ""): TemplateResult {
  const picture = icon ? html`<span class="x-sign x-sign-small ${icon}"></span>` : nothing;
  return html`<span class="x-state ${look}">${picture}${text}</span>`;
}

/** Returns nothing if the technician chooses none. */
async function chooseCopy(copies: ListedChecklist[]): Promise<ListedChecklist | undefined> {
  const question = translatePageWords("There are {{completedCount}} copies of {{processName}}. Select one to view.");
  // The name is data, and is escaped before it is put into the message. All copies are of one
  // kind, so the first supplies it.
  const processName = escapeMarkup(copies[0]!.processName ?? "");
  const dates = copies.map((copy, place) => ({
    itemId: copy.targetId,
    cls: "x-choice",
    text: escapeMarkup(completionText(copy) || String(place + 1)), // the office may hide the completion date
  }));
  const answer = await KLOR.Msg.alert({
    text: KLOR.string.substitute(question, { completedCount: copies.length, processName }),
    buttons: [...dates, "CANCEL"],
  });
  // The answer is the itemId of the pressed button, here a targetId. "CANCEL" matches no copy, so
  // find returns undefined.
  return copies.find(({ targetId }) => targetId === answer);
}

define(
  "com.tarvonel.client.dpxdelivery.ui.largemodern.checklisthomeview.CheckListHomeView",
  "dpx.delivery.checklisthomeview",
  CheckListHomeView,
);
