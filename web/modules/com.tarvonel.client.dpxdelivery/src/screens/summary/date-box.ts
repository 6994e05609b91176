/*
 * Shows the time and the day of a visit in two labels, one above the other. The texts arrive
 * already formatted, and `setValue` just distributes them.
 */
import { translatePage } from "#toolkit/core/texts";
import { KLORLabel, KLORVertPanel } from "#toolkit/shared/controls";
import type { Defaults } from "#toolkit/toolkit";
import type { VisitTime } from "./requests.ts";

declare module "#lib/utils" {
  interface Classes {
    "dpx.delivery.datebox": typeof DeliveryDateBox;
  }
}

/** When the technician is expected. The box stays empty until the time is loaded. */
export class DeliveryDateBox extends KLORVertPanel {
  static override readonly options: Defaults<DeliveryDateBox> = { ...KLORVertPanel.options, cls: "dpx-summary-date" };

  readonly #time = KLORLabel.create({ cls: "dpx-summary-time" });
  readonly #day = KLORLabel.create({ cls: "dpx-summary-day" });

  override initialize(): void {
    super.initialize();
    this.add([this.#time, this.#day]);
  }

  /**
   * Called without a visit, or with false, it shows "Not Scheduled" in place of the day. A
   * whole-day visit has an empty `time`, so just its day appears.
   */
  setValue(visit?: VisitTime | false): void {
    this.#time.setText(visit ? visit.time : "");
    this.#day.setText(visit ? visit.date : translatePage("TAG0064", "Not Scheduled"));
    this.#day.toggleCls("klor-empty-editor", !visit);
  }
}
