import type { DeliveryEngineImpl, DPXPageModel } from "#modules/com.tarvonel.client.dpxdelivery/src/engine";
import type { RecordHome } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/home";
import { SummaryCard } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/summary";
import type { Defaults } from "#toolkit/toolkit";

/** The most important facts about the visit, on a card of a work order's page. */
export class WOSummaryCard extends SummaryCard {
  static override readonly options: Defaults<WOSummaryCard> = {
    ...SummaryCard.options,
    cls: "dpx-summary",
    scrollable: "vertical",
  };

  readonly view!: RecordHome;
  readonly controller!: DeliveryEngineImpl;

  getDeliveryEngine(): DeliveryEngineImpl {
    return this.controller;
  }

  /** Also puts the order's number into the title, which would otherwise only say "Work Order". */
  override onDataUpdate(page: DPXPageModel): Promise<void> {
    const windowTitle = String(page.getReferenceValueFromPath("Name") ?? "");
    if (windowTitle) this.view.__showInfo({ windowTitle });
    return super.onDataUpdate(page);
  }
}
