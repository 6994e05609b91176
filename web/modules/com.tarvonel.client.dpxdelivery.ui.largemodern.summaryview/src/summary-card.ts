/*
 * Fits the shared summary card to a work order: it adds a default title and builds the problem
 * description as a text area with a link. The listener set in __createProblem leads to
 * onTextAreaTap, which opens the full text in a dialog of the surrounding TransactionView.
 */
import type { DeliveryEngineImpl } from "#modules/com.tarvonel.client.dpxdelivery/src/engine";
import { TransactionView } from "#modules/com.tarvonel.client.dpxdelivery/src/screens";
import { SummaryCard, type SummaryCardOptions } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/summary";
import { KLORTextAreaFieldExtended } from "#modules/com.tarvonel.client.ui.components.modern/src/form";
import { translatePageWords } from "#toolkit/core/texts";
import type { Field, TextFieldOptions } from "#toolkit/toolkit";

/** The card at the top of a work order's page. It shows only the beginning of a long problem description. */
export class WOSummaryCard extends SummaryCard {
  readonly delivery!: DeliveryEngineImpl;

  getDeliveryEngine(): DeliveryEngineImpl {
    return this.delivery;
  }

  protected override __prepare(settings: SummaryCardOptions): SummaryCardOptions {
    // Standing first, the title is only a default; one in the prepared settings replaces it.
    return { title: translatePageWords("Summary"), ...super.__prepare(settings) };
  }

  protected override __createProblem({ cls, ...settings }: TextFieldOptions): KLORTextAreaFieldExtended {
    return KLORTextAreaFieldExtended.create({
      ...settings,
      cls: `x-field-textarea-extended ${cls}`,
      moreLink: translatePageWords("more"),
      listeners: { onreadonlytap: (field: Field) => this.onTextAreaTap(field) },
    });
  }

  onTextAreaTap(field: Field): void {
    // The card must be inside a TransactionView by the time of a tap, and a disabled view ignores
    // the tap.
    const view = this.up(TransactionView)!;
    if (view.__disabled) return;
    view.showViewInDialog({ view: "viewtext", options: { title: field.getLabel(), text: field.getValue() } });
  }
}
