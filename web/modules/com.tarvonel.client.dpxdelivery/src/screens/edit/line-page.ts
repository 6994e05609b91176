import { KLOR } from "#lib/utils";
import type { RestoreData } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import { confirmCancel } from "#modules/com.tarvonel.client.dpxconsole/src/screens/discard-question";
import { translatePageWords } from "#toolkit/core/texts";
import { type Model, offerAsOptions, type Store } from "#toolkit/toolkit";
import type { DPXPageDetail, LineRow, Validation } from "../../engine.ts";
import type { LineOptions } from "../hosts.ts";
import { TransactionView } from "../transaction-view.ts";
import { removeLine } from "./remove-line.ts";
import { shownLinesOf } from "./section-lines.ts";
import { takeAnswer } from "./take-answer.ts";
import { noteInputOver, watchTyping } from "./unsaved-work.ts";

/** Edits a line in a view of its own. Confirmed changes go to the page, which saves them with everything else. */
export abstract class LinePage extends TransactionView {
  #isRemoving = false;
  #isConfirmed = false;

  protected get __line(): LineOptions {
    return this.getOptions() as unknown as LineOptions;
  }

  get #row(): Model {
    const { detailStore, rowIndex } = this.__line;
    const lines = Array.isArray(detailStore) ? detailStore : detailStore?.getRange();
    return lines?.[rowIndex] ?? this.#shownLine ?? this.handOver.editRecordStore!;
  }

  /** The line as its section shows it on the page below. */
  get #shownLine(): Model | undefined {
    return shownLinesOf(this.sectionModel)?.store.getAt(this.__line.rowIndex);
  }

  get dataModel(): LineRow {
    return this.#row as unknown as LineRow;
  }

  /** The list that the line stands in, also with lines that are added later. */
  get lines(): Store {
    return this.#row.store!;
  }

  get rowIndex(): number {
    return this.lines.indexOf(this.#row);
  }

  get sectionModel(): DPXPageDetail {
    const { detailId } = this.__line;
    return this.deliveryEngine.getPageMetaData()!.getDetailMetaModel()!.getDetail(`details.${detailId}`)!;
  }

  get recordId(): unknown {
    return this.dataModel.data["Id"];
  }

  get allowDelete(): boolean {
    return this.sectionModel.allowDeleteLines;
  }

  /** Whether the line was just added and hasn't been confirmed. */
  get isNew(): boolean {
    return this.dataModel.data["__new"] === true;
  }

  /**
   * A new line is removed by canceling its view. A new line that was restored after a power cut can always be removed, even if
   * the office doesn't allow removing lines.
   */
  protected get __isRemovable(): boolean {
    return !this.isNew && (this.allowDelete || Boolean(this.dataModel.data["__new"]));
  }

  /** Whether the line can only be read or removed. */
  protected get __isLocked(): boolean {
    return this.sectionModel.record.isLocked;
  }

  protected get __isBusy(): boolean {
    return this.isApplicationBlocked() || this.#isRemoving;
  }

  /** Puts the editors and the buttons into the empty view. */
  protected abstract __build(): void;

  override ready(): void {
    // the view was built before, so the page below has loaded another process
    if (this.getInnerItems().length > 0) return void this.done();
    this.__followEngine();
    watchTyping(this);
    // lists and dialogs return the focus when something has been chosen in them
    this.element.addEventListener("focusin", () => this.#noteChoice(), { signal: this.__lifetime });
    this.sectionModel.setExtendedEditRowBindingContext(this.dataModel); // the line decides whether its fields can be edited
    this.__build();
    this.__showLine();
  }

  #noteChoice(): void {
    if (this.sectionModel.record.isChanged) noteInputOver(this);
  }

  /** Fills the editors from the line. */
  protected __showLine(): void {
    this.sectionModel.setExtendedEditRowBindingContext(this.dataModel);
    this.sectionModel.executeBindings();
  }

  /** Writes the changes into the line, or returns what is wrong with them. */
  protected __confirmChanges(): Validation[] {
    const { record } = this.sectionModel;
    if (record.isChanged && record.isTaken && !record.isLocked) {
      const message = translatePageWords(
        "The office has received this line meanwhile. Only the office can change it now.",
      );
      return [{ isValid: false, message }];
    }
    const errors = this.sectionModel.validateFields();
    const logger = KLOR.getLoggingService().getLogger("dpxdelivery.ui.editview");
    for (const { message } of errors) logger.error(message);
    if (errors.length > 0) return errors;
    // the change isn't in the page's records yet, so a sync must not make the page reload them
    if (record.isChanged || this.isNew) this.sectionModel.root.getDataModel().noteChange();
    this.sectionModel.extendedEditPersistBindings();
    this.#isConfirmed = true;
    return [];
  }

  async deleteRecordAndUpdate(): Promise<void> {
    if (this.isDestroyed || this.#isRemoving) return;
    this.#isRemoving = true;
    try {
      await removeLine(this.deliveryEngine, this.__line.detailId, this.dataModel.data);
      this.done();
    } catch (reason) {
      this.#isRemoving = false;
      this.deliveryEngine.notifyApplicationError({ message: String(reason) });
    }
  }

  /** Other modules remove the line by themselves. */
  onDeleteRecordsComplete(): void {
    this.done();
  }

  /** Discards the changes to the line. A line that was just added is removed. */
  override async cancel(): Promise<void> {
    if (this.#isRemoving || !(this.__isLocked || (await confirmCancel()) === "DISCARD") || this.isDestroyed) return;
    if (this.isNew) await this.deleteRecordAndUpdate();
    else this.done();
  }

  override handleHardwareBack(): boolean {
    void this.cancel();
    return true;
  }

  override restore(response?: RestoreData): void {
    if (response) takeAnswer(response, this, this.sectionModel);
    this.#noteChoice();
  }

  /** The view may live on for a while after it closes. The page must not use its editors then. */
  override done(...data: [data?: unknown]): void {
    this.#release();
    this.#showList();
    super.done(...data);
  }

  /** Updates the list, since technicians show customers the price before they save. */
  #showList(): void {
    const page = this.deliveryEngine.getPageMetaData();
    if (!page?.getDataModel().isOpen) return; // the page is being reloaded, or has closed
    const list = page.getDataModel().getBindingHash()[`details.${this.__line.detailId}`];
    if (this.#isConfirmed) list?.persistBinding(); // the grid's row has the change
    if (list?.isOpenToRecord) list.executeBinding();
    if (this.#isConfirmed) page.rules.computeAgain().catch(() => undefined); // if this fails, the save tries again
  }

  override destroy(): void {
    if (!this.isDestroyed && this.__hasOptions) this.#release();
    super.destroy();
  }

  #release(): void {
    this.sectionModel?.resetRowBindingContext();
  }
}

offerAsOptions(LinePage, "dataModel", "recordId", "isNew", "sectionModel", "allowDelete");
