import { escapeMarkup, KLOR } from "#lib/utils";
import type { ViewOptions } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import type { LookupAnswer } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import { officeMistake } from "#toolkit/core/office-mistakes";
import { translatePage, translatePageWords, translateSearch } from "#toolkit/core/texts";
import { endReadNotice } from "#toolkit/shared/popups/notices";
import { type Model, type RecordView, type Store, tellFound } from "#toolkit/toolkit";
import type { DPXPageLookupModel, DPXPageReferenceField, Search } from "../../engine.ts";
import { TransactionView } from "../transaction-view.ts";
import { chosenRecordOf, type LookupChoice } from "./chosen-record.ts";

/** Lets the technician search for the record that a field should refer to. The chosen one is passed to the view below. */
export abstract class RecordLookup extends TransactionView {
  field!: DPXPageReferenceField;
  protected __lookup?: DPXPageLookupModel;

  protected override updateOptions({ currentLookupField }: ViewOptions): void {
    this.field = (currentLookupField ?? this.currentLookupField) as DPXPageReferenceField;
  }

  getFieldDef(): DPXPageReferenceField {
    return this.field;
  }

  getList(): RecordView {
    return this.down("#list")!;
  }

  getLookupModel(): DPXPageLookupModel | undefined {
    return this.__lookup;
  }

  override ready(): void {
    // the view was built before, so the page below has loaded another process
    if (this.__lookup) return void this.done();
    this.__lookup = this.field.getLookupModel();
    this.__build();
  }

  protected abstract __build(): void;

  createStore(): Store {
    return KLOR.create("klor.store", { sorters: [{ property: this.field.nameFieldName }] });
  }

  protected __search(search: Search): void {
    endReadNotice(); // it may say that the last search failed
    const userTrunk = this.deliveryEngine.getUserTrunk();
    void this.__lookup!.invoke({ ...search, userTrunk }, { handler: this.renderData, context: this });
  }

  /** Shows what the last search has found. */
  renderData(): void {
    if (this.isDestroyed) return;
    const { hasFailed, __lookupData: answer } = this.__lookup!;
    if (hasFailed || !answer) {
      this.__tellFailure();
      return;
    }
    const list = this.getList();
    list.setEmptyText(escapeMarkup(this.#reasonForNothing(answer)));
    const hint = answer.isFull ? translateSearch("TAG0020", "Refine search to narrow results") : "";
    list.setEndText(escapeMarkup(hint));
    const rows = this.__lookup!.getResultData();
    this.__showRows(rows);
    tellFound(this, rows.length);
    if (!answer.hasFailedOnline) return;
    KLOR.Msg.toast({ text: translatePageWords("The online search failed. These are the results on this device.") });
  }

  #reasonForNothing({ mistake }: LookupAnswer): string {
    if (!mistake) return translatePage("TAG0060", "No data found");
    return officeMistake("filter", `${this.field.fieldLabel}, ${mistake}`);
  }

  protected abstract __showRows(rows: Record<string, unknown>[]): void;

  /** The results of the previous search stay on screen. */
  protected __tellFailure(): void {
    KLOR.Msg.toast({ text: translatePageWords("The search failed. Please try again.") });
  }

  doSelect(row: Model): void {
    this.done(this.getFormFillSafeRawData(row));
  }

  /** The chosen record, as the page below gets it. */
  getFormFillSafeRawData(row: Model): LookupChoice {
    return chosenRecordOf(row.raw, this.field);
  }
}
