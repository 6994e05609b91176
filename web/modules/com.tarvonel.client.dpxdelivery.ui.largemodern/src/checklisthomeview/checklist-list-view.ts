import { html, type TemplateResult } from "lit-html";
import { KLOR } from "#lib/utils";
import { TransactionView } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/transaction-view";
import { KLORList } from "#modules/com.tarvonel.client.ui.components.modern/src/data";
import { translatePageWords } from "#toolkit/core/texts";
import type { Model, Row } from "#toolkit/toolkit";
import type { ListedChecklist } from "./listed-checklists.ts";

/** A list of a record's checklists, updated after each save and each sync. */
export abstract class ChecklistListView<Entry extends object> extends TransactionView {
  /** The view's name in the log. */
  protected abstract readonly __logName: string;
  readonly #logger = KLOR.getLoggingService().getLogger("dpxdelivery.ui.checklisthomeview");
  #list!: KLORList;

  /** The rows to show, from the checklists that the engine has read. */
  protected abstract __entries(): Entry[];
  protected abstract __drawEntry(entry: Entry): TemplateResult;
  protected abstract __openEntry(entry: Entry, event: Event): void;

  override ready(): void {
    this.bind(this.deliveryEngine.getEventBus(), "DATA_LOADED", this.__showEntries, this);
    const list = ChecklistRows.create({
      ariaLabel: translatePageWords("Checklists"),
      cls: "klor-list",
      itemCls: "checklist-list-view-item",
      itemHeight: null,
      scrollToTopOnRefresh: false, // each sync refills it
      itemTpl: (row: Row) => html`<div class="checklist-cell" role="gridcell">${this.__drawEntry(row as Entry)}</div>`,
      emptyText: translatePageWords("No Checklist Process available."),
    });
    this.#list = this.add(list);
    this.#list.on("itemtap", (_list, _index, _row, { data }: Model, event: Event) =>
      this.__openEntry(data as Entry, event),
    );
  }

  protected __showEntries(): void {
    this.#list.setStore(KLOR.create("klor.store", { data: this.__entries() }));
  }

  /** Opens a checklist to be read or answered. Without `targetId`, a new one begins. */
  protected __openChecklist(
    { recordId, processId, sfProcessId }: ListedChecklist,
    targetId?: string,
    isFixed = false,
  ): void {
    this.changeConsoleApp({
      app: "dpxdelivery",
      view: "checklistedit",
      options: {
        KLOR_recordId: recordId,
        KLOR_processId: processId,
        additionalInfo: {
          dpwActionType: "CHECKLIST",
          targetId,
          sfProcessId,
          qualify: false,
          specialProcessType: isFixed ? "VIEW" : undefined,
        },
      },
    });
  }

  /** The view has no menu, so by default the console would offer to leave the application. */
  override handleHardwareBack(): boolean {
    this.cancel();
    return true;
  }

  override onShow(): void {
    this.#logger.info(`${this.__logName} showing`);
    this.deliveryEngine.blockSyncPopUp();
  }

  override onHide(): void {
    this.#logger.info(`${this.__logName} hiding`);
    this.deliveryEngine.allowSyncPopUp();
  }
}

/** Rows that may have a button of their own. Screen readers find none within the options of a usual list. */
class ChecklistRows extends KLORList {
  override initialize(): void {
    super.initialize();
    this.__bodyElement.role = "grid";
  }

  protected override get __rowRole(): string {
    return "row";
  }

  protected override __drawEmptyText(markup: string): TemplateResult {
    return html`<p class="x-empty-text" role="row"><span role="gridcell" .innerHTML=${markup}></span></p>`;
  }
}
