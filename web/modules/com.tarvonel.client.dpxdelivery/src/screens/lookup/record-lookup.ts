import { KLOR } from "#lib/utils";
import type { ViewOptions } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import { translatePageWords } from "#toolkit/core/texts";
import type { Model, Store } from "#toolkit/toolkit";
import { endReadNotice } from "#toolkit/touch/popups/notices";
import type { DPXPageLookupModel, DPXPageReferenceField, Search, SearchCallback } from "../../engine.ts";
import { TransactionView } from "../transaction-view.ts";
import { chosenRecordOf, type LookupChoice } from "./chosen-record.ts";

export type Outcome = Parameters<SearchCallback["handler"]>[0];

/** Finds the record that a field is to refer to. The view below gets the one that is chosen. */
export abstract class RecordLookup extends TransactionView {
  protected field!: DPXPageReferenceField;
  protected lookup?: DPXPageLookupModel;

  protected override updateOptions({ currentLookupField }: ViewOptions): void {
    this.field = currentLookupField as DPXPageReferenceField;
  }

  getFieldDef(): DPXPageReferenceField {
    return this.field;
  }

  getLookupModel(): DPXPageLookupModel | undefined {
    return this.lookup;
  }

  override ready(): void {
    // the page below has loaded another process
    if (this.lookup) return void this.done();
    this.lookup = this.field.getLookupModel();
    this.build();
  }

  protected abstract build(): void;

  protected createStore(): Store {
    return KLOR.create("klor.store", { sorters: [{ property: this.field.nameFieldName }] });
  }

  protected search(search: Search): void {
    endReadNotice(); // which may say that the last search failed
    const userTrunk = this.deliveryEngine.getUserTrunk();
    void this.lookup!.invoke({ ...search, userTrunk }, { handler: this.renderData, context: this });
  }

  renderData(outcome: Outcome): void {
    if (this.isDestroyed) return;
    if ("error" in outcome) {
      this.tellFailure();
      return;
    }
    this.showRows(this.lookup!.getResultData());
    if (!outcome.hasFailedOnline) return;
    KLOR.Msg.toast({ text: translatePageWords("The online search failed. These are the results on this device.") });
  }

  protected abstract showRows(rows: Record<string, unknown>[]): void;

  /** Leaves on screen what was found before. */
  protected tellFailure(): void {
    KLOR.Msg.toast({ text: translatePageWords("The search failed. Please try again.") });
  }

  protected doSelect(row: Model): void {
    this.done(this.getFormFillSafeRawData(row));
  }

  /** What the page below gets of a row. */
  getFormFillSafeRawData(row: Model): LookupChoice {
    return chosenRecordOf(row, this.field);
  }
}
